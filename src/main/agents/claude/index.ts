/*
 * Wires Claude Code into the program by turning the shared dependencies into the callbacks that
 * the adapter, the login and the sign-in program ask for. One login object serves all three, so a
 * status learned by one is remembered for the others. What it learns goes on to the providers as
 * account details. Settings and catalog are read inside callbacks, so a change counts from the
 * next call without a new agent. Requests about folder trust are served from creation until
 * `dispose`.
 */
import path from 'node:path'
import type { AgentResourceSettings, SubscriptionAccount } from '@marnu/maker-shared/channels'
import { createLogger } from '../../foundation/logger'
import { serveFolderTrust } from '../shared/folderTrust'
import type { Agent, AgentDeps } from '../types'
import { createClaudeAdapter } from './adapter'
import { claudeEnvironment } from './environment'
import { type ClaudeLoginStatus, createClaudeLogin } from './login'
import { claudeLoginProgram } from './loginProgram'
import { createSubagentModelResolver } from './subagentModel'

/** Claude Code: its conversations, the user's login with it, and its settings. */
export function createClaudeAgent(deps: AgentDeps): Agent {
  const { router, settings, catalog, providers, binaries } = deps
  const environment = async () => claudeEnvironment(await deps.environment())
  const login = createClaudeLogin({
    // As long as no path is known, the login answers "logged out" without starting a process.
    binaryPath: () => binaries.getStatus('claude-code').binaryPath,
    environment,
    log: createLogger('claude-login'),
    mayUse: () => providers.mayUseLogin('anthropic'),
    // Runs after each answer that could be parsed, even while `mayUse` is false. A failed query
    // doesn't get here, so the account noted before stays.
    onStatus: (status) => providers.noteLogin('anthropic', accountOf(status)),
  })
  const resolveSubagentModel = createSubagentModelResolver({
    savedModel: () => settings.subagentModels.read().claudeCode,
    catalog: catalog.getActiveCatalog,
    disabled: catalog.disableOverrides.read,
  })
  const removeTrustRequests = serveFolderTrust(router, deps.folderTrust)
  return {
    kind: 'claude-code',
    adapter: createClaudeAdapter({
      binary: () => binaries.ensure('claude-code'),
      modelRoute: deps.modelProxy,
      // The limit is spread last, so it wins over a variable of the same name from the
      // environment. At 0 it adds nothing.
      environment: async () => ({ ...(await environment()), ...commandLimit(settings.agentResources.read()) }),
      networkEnvironment: deps.networkEnvironment,
      login,
      subscription: {
        noteUsage: (report) => providers.noteUsage('anthropic', report),
        // The callback brings no response along, so the report gets a fixed 401 without headers.
        onRefused: () => providers.reportLoginRefused('anthropic', 'claude-code', { status: 401, headers: {} }),
        onAccepted: () => providers.reportLoginAccepted('anthropic'),
      },
      registerProcess: deps.registerProcess,
      openHost: deps.openHost,
      folderTrust: deps.folderTrust,
      reviewPermission: deps.reviewPermission,
      noteReviewed: deps.noteReviewed,
      takenBack: deps.takenBack,
      ...(deps.connectTools && { connectTools: deps.connectTools }),
      findSkills: deps.findSkills,
      text: deps.text,
      ...(deps.openAddress && { openAddress: deps.openAddress }),
      transcriptsFile: path.join(deps.userDataDir, 'claude-code-records.txt'),
      usedConversations: deps.usedConversations,
      emptyFolder: path.join(deps.userDataDir, 'claude-code-no-project'),
      reviewAccess: ({ workingDir, extraDirs = [], writableDirs = [] }) =>
        deps.reviewReadAccess([workingDir, ...extraDirs, ...writableDirs]),
      availableModels: () => listModels(catalog),
      // No provider means "anthropic" here, whereas `contextWindow` passes the null on and gets
      // the smallest window known.
      contextLimit: (providerId, modelId) =>
        providers.getModelContextLimit({ agent: 'claude-code', providerId: providerId ?? 'anthropic', modelId }),
      contextWindow: (providerId, modelId) => findWindow(catalog, providerId, modelId),
      subagentModel: (providerId, usesOwnLogin) =>
        resolveSubagentModel(providerId ?? '', usesOwnLogin ? 'oauth-bearer' : 'none'),
      autoCompactPct: () => settings.claudeCodeCompaction.read().claudeCodeAutoCompactPct,
    }),
    // Not forced, so the answer can be up to a minute old. "Unknown" has to be told from "logged
    // out", because a query that failed says nothing about the login.
    async readLogin() {
      const status = await login.refreshClaudeCliLoginStatus()
      if (status.loggedIn) return 'logged-in'
      return status.isUnknown ? 'unknown' : 'logged-out'
    },
    loginPrograms: {
      anthropic: claudeLoginProgram({ ...deps, environment }, () => login.refreshClaudeCliLoginStatus(true)),
    },
    dispose() {
      removeTrustRequests()
    },
  }
}

/** Claude Code's own limit for tools that run side by side. */
const commandLimit = ({ maxConcurrentCommands: limit }: AgentResourceSettings): Record<string, string> =>
  limit > 0 ? { CLAUDE_CODE_MAX_TOOL_USE_CONCURRENCY: String(limit) } : {}

/**
 * Null stands for no login. A login without email and plan gives an empty object instead, so the
 * two stay distinct.
 */
function accountOf(status: ClaudeLoginStatus): SubscriptionAccount | null {
  if (!status.loggedIn) return null
  const { email, subscriptionType: plan } = status
  return { ...(email ? { email } : {}), ...(plan ? { plan } : {}) }
}

/**
 * Flattened over the providers, so the same id can occur several times, with different windows.
 */
const listModels = (catalog: AgentDeps['catalog']) =>
  catalog
    .getActiveCatalog()
    .providers.flatMap(({ models }) => models['claude-code'] ?? [])
    .map(({ id, name, contextWindow }) => ({ id, name, contextWindow }))

/** The same model can have another window at another provider. Where none is named, the smallest is safe. */
function findWindow(catalog: AgentDeps['catalog'], providerId: string | null, modelId: string): number | undefined {
  if (providerId) return catalog.getCatalogModelContextWindow(providerId, 'claude-code', modelId)
  // Other models, and those without a window, become empty lists and vanish. Windows of 200000 and
  // 1000000 for one id give 200000. With none left, `Math.min()` would return Infinity, hence the
  // check below.
  const windows = listModels(catalog).flatMap(({ id, contextWindow }) => (id === modelId && contextWindow) || [])
  return windows.length ? Math.min(...windows) : undefined
}
