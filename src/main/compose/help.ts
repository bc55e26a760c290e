/*
 * Answers the help channels with a service that createHelp builds from the app's facts, its help
 * topics, a model chain and askAgent. The modules behind it are imported only when the on-demand
 * loader runs load. Each askAgent call stores a row, runs one session in a shared folder, then
 * closes that session and removes its row, in this order, whether the answer came, failed or was
 * aborted.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { helpChannels } from '@marnu/maker-shared/channels'
import type { HelpOptions } from '../help'
import type { RequestText } from '../providers'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Questions about the app. Everything for them loads with the first one. */
export function connectHelp(
  core: Core,
  { captureOwner }: Data,
  { records, sessionHost }: Sessions,
  requestText: RequestText,
): void {
  const { shell, router, accounts, texts, userDataDir } = core
  const load = async () => {
    const [{ createHelp }, { newSessionDefaults }, { createAuxiliaryModelSettings }, { askReviewer }, rows] =
      await Promise.all([
        import('../help'),
        import('../sessions/newSessionDefaults'),
        import('../providers/utilityModel/utilityModelSettings'),
        import('../workspace/reviewRuns/runReviewer'),
        import('../workspace/reviewRuns/reviewerRows'),
      ])
    // The finally block below doesn't run when the process dies, so a row can outlive its session.
    // Such rows go here, before createHelp exists and could have a new one added.
    await rows.removeLeftHelpSessions(captureOwner().db)
    const smallModels = createAuxiliaryModelSettings(accounts.ownSettingsDir)
    /** An agent without a project, in an empty folder, that can only read. Nothing of the conversation stays. */
    const askAgent: HelpOptions['askAgent'] = async (owner, agent, prompt, signal) => {
      const workingDir = path.join(userDataDir, 'help')
      // A fresh id for each question keeps two that run at once apart: they share the folder, but
      // neither the session nor the row.
      const options = { ...agent, id: randomUUID(), workingDir, permissionMode: 'ask', reviewMode: true } as const
      const { id } = options
      const close = () => sessionHost.closeSession(id)
      await fs.mkdir(workingDir, { recursive: true })
      await rows.addReviewerSession(owner.db, null, options, 'help')
      const onAbort = () => void close().catch(() => {}) // it is closed below again
      signal.addEventListener('abort', onAbort, { once: true })
      try {
        // An abort during the mkdir or the insert above came before the listener and fires no
        // event for it. This check throws instead, and does so inside the try, so that the row
        // just added is removed again.
        signal.throwIfAborted()
        return await askReviewer(sessionHost, options, prompt, () => {})
      } finally {
        signal.removeEventListener('abort', onAbort)
        await close()
        await rows.removeReviewerSession(owner.db, id)
      }
    }
    return createHelp({
      router,
      captureOwner,
      requestText,
      topicsDir: path.join(shell.paths.app, 'resources/help'),
      text: texts.t,
      facts: { version: shell.facts.version, platform: shell.facts.platform },
      listAvailableAgents: () => sessionHost.listAvailableAgents(),
      findModel: (owner, agentKind) =>
        newSessionDefaults(owner.db, { agentKind, effort: null }, records.modelsOnOffer.call()),
      readModelChain() {
        smallModels.invalidateIfChanged()
        const { value, customizedKeys } = smallModels.readState()
        // The joined names change with any model and with their order: a, b gives another key than
        // b, a.
        return { source: customizedKeys.includes('models') ? 'chosen' : 'auto', key: value.models.join('\n') }
      },
      askAgent,
    })
  }
  createOnDemand(core)('help', helpChannels, load, { ofOwner: true })
}
