import { isWithin } from '@marnu/host-files/places'
import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Of sessions on this computer. */
export const findWorkingDir =
  ({ inputRecords }: Sessions['records']) =>
  async (sessionId: string): Promise<string | null> => {
    const session = await inputRecords.readCreateOptions(sessionId)
    return session && !session.remoteHostId ? session.workingDir : null
  }

/** Going back to a savepoint. They are made around every turn; who never returns to one needs nothing of this. */
export function serveSavepointReturn(core: Core, { captureOwner }: Data, { records, sessionHost }: Sessions): void {
  createOnDemand(core)('savepoints', turnChangeChannels.savepoints, async () => {
    const { serveSavepoints } = await import('../workspace/savepoints/requests')
    return serveSavepoints({
      router: core.router,
      captureOwner,
      findWorkingDir: findWorkingDir(records),
      isAgentAtWork: (repoRoot) =>
        sessionHost
          .listActiveSessions()
          .some((session) => session.isTurnRunning() && isInMainFolder(repoRoot, session.workDir)),
    })
  })
}

/** The worktrees that lie there have files of their own. */
const isInMainFolder = (repoRoot: string, folder: string) => isWithin(repoRoot, folder) && !managedWorktreePlace(folder)
