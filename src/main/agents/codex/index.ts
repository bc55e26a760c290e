/*
 * Puts together what the rest of the app uses of Codex: an adapter for conversations, the reading
 * of the login, the programs that change it, and a way to end it all. Hosts and login need each
 * other: the login asks through the hosts, and the hosts call back into the login when it is
 * refused or has changed. What both learn about account, usage and refusals goes to the providers
 * under the id 'openai'.
 */
import { createLogger } from '../../foundation/logger'
import type { Agent, AgentDeps } from '../types'
import { createCodexAdapter } from './adapter'
import { createCodexHosts } from './appServer/hosts'
import { createFolderHooks } from './folderHooks'
import { createCodexHomes } from './homes'
import { createCodexLogin } from './login'
import type { OpenThreadDeps } from './openThread'
import { selectSubagentModels } from './subagentModels'

/** Codex: its conversations, and the user's ChatGPT login, which its program keeps. */
export function createCodexAgent(deps: AgentDeps & Pick<OpenThreadDeps, 'readSaid'>): Agent {
  const { catalog, providers, binaries, settings } = deps
  const log = createLogger('codex')
  const program = { binary: () => binaries.ensure('codex'), homes: createCodexHomes(deps.userDataDir, log), log }
  // The callbacks name `login`, which is declared only further down. That holds as long as none of
  // them is called before createCodexHosts has returned and the login exists.
  const hosts = createCodexHosts({
    ...deps,
    ...program,
    onAuthInvalidated: () => void login.noteRefused(),
    onLoginChanged: () => void login.readLogin(),
    onUsage(report) {
      providers.noteUsage('openai', report)
      // Whoever is told what is left has been let in.
      providers.reportLoginAccepted('openai')
    },
  })
  const login = createCodexLogin({
    ...deps,
    hosts,
    log,
    onAccount: (account) => providers.noteLogin('openai', account),
    // No response is at hand here, so the refusal is passed on as a 401 without headers.
    onRefused: () => providers.reportLoginRefused('openai', 'codex', { status: 401, headers: {} }),
  })
  // Reading the login belongs to the agent itself, and noteRefused stays in here for the hosts.
  // Only the rest becomes the login program of 'openai'.
  const { readLogin, noteRefused, ...loginProgram } = login
  return {
    kind: 'codex',
    adapter: createCodexAdapter({
      hosts,
      modelRoute: deps.modelProxy,
      folderTrust: deps.folderTrust,
      findFolderHooks: createFolderHooks({ ...deps, ...program }),
      reviewPermission: deps.reviewPermission,
      usedConversations: deps.usedConversations,
      rewriteDatabases: deps.rewriteDatabases,
      noteReviewed: deps.noteReviewed,
      ...(deps.readSaid && { readSaid: deps.readSaid }),
      ...(deps.connectTools && { connectTools: deps.connectTools }),
      ...(deps.openAddress && { openAddress: deps.openAddress }),
      mayUseLogin: () => providers.mayUseLogin('openai'),
      usageLimitEnd: (model) => providers.usageLimitEnd('openai', model),
      subagentModels(providerId) {
        // Read with each call, so a changed setting counts without a new agent.
        if (!settings.subagentModels.read().codexSmartSubagentRouting) return undefined
        const views = providers.listProviders()
        return selectSubagentModels(views, catalog.getModelVisibilityMirrorSnapshot(views, true), providerId)
      },
      // A thread without a provider counts as one of 'openai'.
      contextLimit: (providerId, modelId) =>
        providers.getModelContextLimit({ agent: 'codex', providerId: providerId ?? 'openai', modelId }),
      availableModels: () =>
        catalog
          .getActiveCatalog()
          .providers.flatMap(({ models }) => models.codex ?? [])
          .map(({ id, name, contextWindow }) => ({ id, name, contextWindow })),
    }),
    readLogin,
    loginPrograms: { openai: loginProgram },
    dispose() {
      void hosts.dispose()
    },
  }
}
