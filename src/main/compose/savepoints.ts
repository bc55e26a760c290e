/*
 * Finds the folder and words the label of a change for a session, and sets up the return to a
 * savepoint. The part that does the returning loads with the first request on its channels, or
 * once the app is ready if the folder of returns still holds something. It uses the folder lookup
 * above it and asks the running sessions whether an agent is at work.
 */
import fs from 'node:fs'
import path from 'node:path'
import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { isInCheckout } from '../foundation/checkouts'
import type { RequestText } from '../providers'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Of sessions on this computer. */
export const findWorkingDir =
  ({ inputRecords }: Sessions['records']) =>
  async (sessionId: string): Promise<string | null> => {
    const session = await inputRecords.readCreateOptions(sessionId)
    // A session that is gone and one that runs on a remote host both give null, so a path of
    // another machine is not taken for a local one.
    return session && !session.remoteHostId ? session.workingDir : null
  }

/** What a savepoint says of its change: written by a model that knows the session's code already. */
export const describeChange =
  ({ inputRecords }: Sessions['records'], requestText: RequestText) =>
  async (prompt: string, { sessionId, signal }: { sessionId: string; signal: AbortSignal }): Promise<string> => {
    const session = await inputRecords.readCreateOptions(sessionId)
    if (!session) return ''
    const { agentKind, providerId = null, model } = session
    const answer = await requestText({
      purpose: 'change label',
      system: 'You describe changes of files.',
      prompt,
      maxTokens: 60,
      session: { agentKind, providerId, model },
      signal,
    })
    // No session and an answer that is not ok both end in an empty text; a rejected request still
    // throws.
    return answer.ok ? answer.text : ''
  }

/** Going back to a savepoint. They are made around every turn; who never returns to one needs nothing of this. */
export function serveSavepointReturn(core: Core, { captureOwner }: Data, { records, sessionHost }: Sessions): void {
  const returnsDir = path.join(core.userDataDir, 'savepoint-returns')
  const savepoints = createOnDemand(core)('savepoints', turnChangeChannels.savepoints, async () => {
    const { serveSavepoints } = await import('../workspace/savepoints/savepointRequests')
    return serveSavepoints({
      returnsDir,
      router: core.router,
      captureOwner,
      findWorkingDir: findWorkingDir(records),
      // Every active session counts, not just the one that returns, because several can work in
      // the same checkout and share its files.
      isAgentAtWork: (repoRoot) =>
        sessionHost
          .listActiveSessions()
          .some((session) => session.isTurnRunning() && isInCheckout(repoRoot, session.workDir)),
    })
  })
  core.readySteps.add('interrupted returns', async () => {
    // The folder is checked first, as reading a missing one would throw. Loading is all that is
    // done here.
    if (fs.existsSync(returnsDir) && fs.readdirSync(returnsDir).length > 0) await savepoints()
  })
}
