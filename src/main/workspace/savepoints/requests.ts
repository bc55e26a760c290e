/*
 * Answers two requests about a turn: what going back to its savepoint would do, and going back
 * itself. Both check their arguments, find the repository through the session's working folder and
 * then run as a job in the write queue of that repository. Without a repository, the preview says
 * that there is nothing, while the return fails with an error.
 */
import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { enqueueGitRepoWrite } from '../git'
import { resolveSavepointRepoRoot } from './repositoryRoot'
import { previewReturn, returnToSavepoint } from './returnToSavepoint'

export interface SavepointRequestOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Where the agent of the session works; null when that is not on this computer. */
  readonly findWorkingDir: (sessionId: string) => Promise<string | null>
  /** Whether a turn runs in the repository, and not in a worktree below it. */
  readonly isAgentAtWork: (repoRoot: string) => boolean
}

/** Lets the user give the files back what they held before a turn. */
export function serveSavepoints(options: SavepointRequestOptions): { dispose(): void } {
  const { router, captureOwner, findWorkingDir, isAgentAtWork } = options
  const channels = turnChangeChannels.savepoints

  // Undefined for an agent on another computer, and also for folders in a linked worktree or
  // outside of git.
  async function findRepository(sessionId: string): Promise<string | undefined> {
    const folder = await findWorkingDir(sessionId)
    return folder === null ? undefined : resolveSavepointRepoRoot(folder)
  }

  const stop = router.serve(channels, {
    async preview(_caller, value) {
      const turn = requireObject(value, 'turn')
      const sessionId = requireString(turn.sessionId, 'sessionId')
      const clientId = requireString(turn.clientId, 'clientId')
      const repoRoot = await findRepository(sessionId)
      if (repoRoot === undefined) return { kind: 'none', reason: 'missing' }
      return enqueueGitRepoWrite(repoRoot, () => previewReturn(repoRoot, sessionId, clientId))
    },
    async returnTo(_caller, value) {
      const order = requireObject(value, 'order')
      const sessionId = requireString(order.sessionId, 'sessionId')
      const seen = { commit: requireString(order.commit, 'commit'), seen: requireString(order.seen, 'seen') }
      // Taken before the first wait, so that the notice below belongs to the owner at the time of
      // the request.
      const owner = captureOwner()
      const repoRoot = await findRepository(sessionId)
      if (repoRoot === undefined) return throwIpcError('NOT_FOUND', 'the session has no savepoints')
      return enqueueGitRepoWrite(repoRoot, async () => {
        // Asked inside the job and not before queueing, since a turn can begin while the job waits
        // for its place.
        if (isAgentAtWork(repoRoot)) return { kind: 'refused', reason: 'busy' }
        const result = await returnToSavepoint(repoRoot, sessionId, seen)
        // Reached only once the return has come to an end; a refusal as busy or a thrown error
        // sends no notice.
        owner.push(channels.onReturned, { sessionId })
        return result
      })
    },
  })
  return { dispose: stop }
}
