import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import * as z from 'zod'
import { requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createWorkNotes } from '../../foundation/workNotes'
import { enqueueGitRepoWrite } from '../git'
import { resolveSavepointRepoRoot } from './repositoryRoot'
import { type BegunReturn, finishReturn, previewReturn, returnToSavepoint } from './returnToSavepoint'

const begunReturn = z.object({ repoRoot: z.string(), commit: z.string(), before: z.string() })

export interface SavepointRequestOptions {
  /** Holds a file for each return that is under way, and so for those that a crash has cut off. */
  readonly returnsDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Where the agent of the session works; null when that is not on this computer. */
  readonly findWorkingDir: (sessionId: string) => Promise<string | null>
  /** Whether a turn runs in the repository, and not in a worktree below it. */
  readonly isAgentAtWork: (repoRoot: string) => boolean
}

/** Lets the user give the files back what they held before a turn. */
export async function serveSavepoints(options: SavepointRequestOptions): Promise<{ dispose(): void }> {
  const { returnsDir, router, captureOwner, findWorkingDir, isAgentAtWork } = options
  const notes = createWorkNotes(returnsDir, begunReturn, ({ repoRoot }) => repoRoot)
  await notes.finishAll(finish)
  const channels = turnChangeChannels.savepoints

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
      const owner = captureOwner()
      const repoRoot = await findRepository(sessionId)
      if (repoRoot === undefined) return throwIpcError('NOT_FOUND', 'the session has no savepoints')
      return enqueueGitRepoWrite(repoRoot, async () => {
        if (isAgentAtWork(repoRoot)) return { kind: 'refused', reason: 'busy' }
        let removeNote = async () => {}
        try {
          return await returnToSavepoint(repoRoot, sessionId, seen, async (begun) => {
            removeNote = await notes.begin(begun)
          })
        } finally {
          await removeNote()
          owner.push(channels.onReturned, { sessionId })
        }
      })
    },
  })
  return { dispose: stop }
}

/** Whatever becomes of it, the files from before are kept in a savepoint. */
const finish = (begun: BegunReturn): Promise<void> =>
  enqueueGitRepoWrite(begun.repoRoot, () => finishReturn(begun)).catch((error) =>
    createLogger('savepoints').warn('a return that was cut off could not be ended', { ...begun, error }),
  )
