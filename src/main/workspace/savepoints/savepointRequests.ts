import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { turnChangeChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { enqueueGitRepoWrite } from '../git'
import { resolveSavepointRepoRoot } from './repositoryRoot'
import { finishReturn, previewReturn, returnToSavepoint } from './returnToSavepoint'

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
  await finishReturns(returnsDir)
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
        let file: string | undefined
        try {
          return await returnToSavepoint(repoRoot, sessionId, seen, async (begun) => {
            file = path.join(returnsDir, `${begun.before}.json`)
            await fs.mkdir(returnsDir, { recursive: true })
            await replaceFileDurably(file, JSON.stringify(begun))
          })
        } finally {
          // Also when it has failed: the next start would do it again, over what the user has done since.
          if (file) await fs.rm(file, { force: true })
          owner.push(channels.onReturned, { sessionId })
        }
      })
    },
  })
  return { dispose: stop }
}

/** Whatever becomes of it, the files from before are kept in a savepoint. */
async function finishReturns(returnsDir: string): Promise<void> {
  for (const name of await fs.readdir(returnsDir).catch(() => [])) {
    const file = path.join(returnsDir, name)
    const begun = begunReturn.safeParse(parseJson(await fs.readFile(file, 'utf8'))).data
    // The repository may lie on a disk that is not there just now.
    if (begun && !existsSync(begun.repoRoot)) continue
    try {
      if (begun) await enqueueGitRepoWrite(begun.repoRoot, () => finishReturn(begun))
    } catch (error) {
      createLogger('savepoints').warn('a return that was cut off could not be ended', { ...begun, error })
    }
    await fs.rm(file, { force: true })
  }
}
