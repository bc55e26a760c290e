import fs from 'node:fs/promises'
import path from 'node:path'
import type { HandOverFailure } from '@marnu/maker-shared/channels'
import { enqueueGitRepoWrite, GitExecError, gitExec, gitExecBytes } from '../git'
import { copyMissing, exists, joinBytes, splitNames } from './localFiles'
import { isInOperation, takeSnapshot } from './snapshot'
import type { ManagedWorktree } from './types'
import { hasEquivalentFileAtBase, PLAIN_LOOK } from './unsavedWork'

export class HandOverError extends Error {
  constructor(readonly reason: HandOverFailure) {
    super(`the worktree can't be handed over: ${reason}`)
  }
}

/**
 * Checks out the worktree's branch in the main folder and puts there what is not committed. The worktree keeps all of it,
 * without the branch; when something is in the way, the main folder is as it was.
 */
export function handOverToBase(meta: ManagedWorktree): Promise<void> {
  return enqueueGitRepoWrite(meta.baseRepo, async () => {
    const { baseRepo } = meta
    const inBase = async (...args: string[]) => (await gitExec([...PLAIN_LOOK, ...args], baseRepo)).stdout.trimEnd()
    const changes = await inBase('status', '--porcelain', '--untracked-files=no')
    if (changes || (await isInOperation(baseRepo))) throw new HandOverError('changes')
    const { headRef, head, filesTree, stagedTree } = await takeSnapshot(meta)
    if (!headRef) throw new HandOverError('no-branch')
    const untracked = await listUntracked(meta.path)
    for (const file of untracked) {
      const isFree =
        !(await exists(joinBytes(baseRepo, file))) || (await hasEquivalentFileAtBase(meta.path, baseRepo, file))
      if (!isFree) throw new HandOverError('files-in-the-way')
    }

    const before = await inBase('symbolic-ref', '--quiet', '--short', 'HEAD').catch(() => inBase('rev-parse', 'HEAD'))
    const checkout = (target: string) => inBase('checkout', '--ignore-other-worktrees', target, '--')
    await checkout(headRef.replace(/^refs\/heads\//, '')).catch(refuseWhenInTheWay)
    const copied: Buffer[] = []
    try {
      await inBase('read-tree', '-m', '-u', head, filesTree).catch(refuseWhenInTheWay)
      for (const file of untracked) if (await copyMissing(meta.path, baseRepo, file)) copied.push(file)
      await inBase('read-tree', stagedTree)
    } catch (error) {
      for (const file of copied) await fs.rm(joinBytes(baseRepo, file), { force: true })
      await inBase('read-tree', '--reset', '-u', head)
      await checkout(before)
      throw error
    }
    await inBase('update-index', '-q', '--refresh').catch(() => undefined) // it only says that there are changes
    // Two folders on one branch would undo each other's commits.
    await gitExec(['checkout', '--detach', '--quiet'], meta.path)
  })
}

async function listUntracked(worktree: string): Promise<Buffer[]> {
  const list = ['ls-files', '-z', '--others', '--exclude-standard']
  const names = splitNames((await gitExecBytes([...PLAIN_LOOK, ...list], worktree)).stdout)
  // Repositories of their own stay behind, and are saved with the worktree.
  return names.filter((name) => name.at(-1) !== path.posix.sep.charCodeAt(0))
}

function refuseWhenInTheWay(error: unknown): never {
  const isInTheWay = error instanceof GitExecError && /would be overwritten|not uptodate|would lose/.test(error.stderr)
  throw isInTheWay ? new HandOverError('files-in-the-way') : error
}
