import { isWithin } from '@marnu/host-files/places'
import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Going back to a savepoint. They are made around every turn; who never returns to one needs nothing of this. */
export function serveSavepointReturn(core: Core, { captureOwner }: Data, { records, sessionHost }: Sessions): void {
  createOnDemand(core)('savepoints', turnChangeChannels.savepoints, async () => {
    const { serveSavepoints } = await import('../workspace/savepoints/requests')
    return serveSavepoints({
      router: core.router,
      captureOwner,
      async findWorkingDir(sessionId) {
        const session = await records.inputRecords.readCreateOptions(sessionId)
        return session && !session.remoteHostId ? session.workingDir : null
      },
      isAgentAtWork: (repoRoot) =>
        sessionHost
          .listActiveSessions()
          .some((session) => session.isTurnRunning() && isInMainFolder(repoRoot, session.workDir)),
    })
  })
}

/** The worktrees that lie there have files of their own. */
const isInMainFolder = (repoRoot: string, folder: string) => isWithin(repoRoot, folder) && !managedWorktreePlace(folder)
