import fs from 'node:fs/promises'
import path from 'node:path'
import { joinBytes } from '@marnu/host-files/bytePaths'
import type { HandOverFailure } from '@marnu/maker-shared/channels'
import { enqueueGitRepoWrite, GitExecError, gitExec, gitExecBytes, WITHOUT_HOOKS } from '../git'
import { toBytes } from './archive/archivedTree'
import { type CarriedFiles, chooseCarriedFiles } from './carriedFiles'
import type { HandOver, ManagedWorktree } from './types'
import { listChangedFiles, undoHandOver } from './undoHandOver'
import { hasEquivalentFileAtBase, PLAIN_LOOK } from './unsavedWork'
import { copyMissing, exists, splitNames } from './worktreeFiles'
import type { WorktreeRegistry } from './worktreeRegistry'
import { isInOperation, takeSnapshot, unlessRefused } from './worktreeSnapshot'

export class HandOverError extends Error {
  constructor(readonly reason: HandOverFailure) {
    super(`the worktree can't be handed over: ${reason}`)
  }
}

/**
 * Checks out the worktree's branch in the main folder, puts there what is not committed, and moves the session. The
 * worktree keeps all of it, without the branch. When something is in the way, the main folder is as it was. Until the
 * caller takes the note off the registry, the next start of the app finishes or undoes the whole.
 */
export function handOverToBase(
  registry: WorktreeRegistry,
  meta: ManagedWorktree,
  sessionId: string,
  moveSession: () => Promise<void>,
): Promise<HandOver> {
  return enqueueGitRepoWrite(meta.baseRepo, async () => {
    const { handOver, carried, untracked } = await plan(meta, sessionId)
    await registry.set({ ...meta, handOver })
    try {
      await carryOut(meta, handOver, carried, untracked)
      await moveSession()
    } catch (error) {
      await undoHandOver(meta, handOver)
      await registry.set(meta)
      throw error
    }
    return handOver
  })
}

async function plan(meta: ManagedWorktree, sessionId: string) {
  const { baseRepo } = meta
  const inBase = async (...args: string[]) => (await gitExec([...PLAIN_LOOK, ...args], baseRepo)).stdout.trimEnd()
  const changes = await inBase('status', '--porcelain', '--untracked-files=no')
  if (changes || (await isInOperation(baseRepo))) throw new HandOverError('changes')
  const { headRef, head, commit, stagedTree } = await takeSnapshot(meta)
  if (!headRef || !head) throw new HandOverError('no-branch')
  const others = await listUntracked(meta.path)
  const repositories = others.filter(isRepository)
  const untracked = others.filter((name) => !isRepository(name))
  for (const file of untracked) {
    const isFree =
      !(await exists(joinBytes(baseRepo, file))) || (await hasEquivalentFileAtBase(meta.path, baseRepo, file))
    if (!isFree) throw new HandOverError('files-in-the-way')
  }
  const base = {
    baseRef: (await inBase('symbolic-ref', '--quiet', 'HEAD').catch(unlessRefused)) || null,
    baseHead: await inBase('rev-parse', 'HEAD'),
  }
  await refuseFilesInTheWay(baseRepo, base.baseHead, commit)
  const written = new Set(await listChangedFiles(baseRepo, base.baseHead, commit))
  const carried = await chooseCarriedFiles(meta, (file) => written.has(file))
  const added: string[] = []
  for (const file of [...untracked.map((name) => name.toString('latin1')), ...carried.ignored]) {
    if (!(await exists(joinBytes(baseRepo, toBytes(file))))) added.push(file)
  }
  const handOver: HandOver = {
    sessionId,
    ...base,
    headRef,
    head,
    commit,
    stagedTree,
    added,
    leftBehind: [...carried.leftBehind, ...repositories.map((name) => name.toString('latin1'))],
  }
  return { handOver, carried, untracked }
}

/** Git knows nothing of these files, so they are the user's, even where the branch has the same. */
async function refuseFilesInTheWay(baseRepo: string, baseHead: string, commit: string): Promise<void> {
  const added = await listChangedFiles(baseRepo, baseHead, commit, '--diff-filter=A')
  const removed = await listChangedFiles(baseRepo, baseHead, commit, '--diff-filter=D')
  // Where letter case doesn't count, a renamed file stands in its own way.
  const isRemoved = new Set(removed.map((file) => file.toLowerCase()))
  for (const file of added) {
    const found = isRemoved.has(file.toLowerCase())
      ? undefined
      : await fs.lstat(joinBytes(baseRepo, toBytes(file))).catch(() => undefined)
    if (found && !found.isDirectory()) throw new HandOverError('files-in-the-way')
  }
}

async function carryOut(
  { path: worktree, baseRepo }: ManagedWorktree,
  { commit, headRef, stagedTree }: HandOver,
  { ignored, converted }: CarriedFiles,
  untracked: readonly Buffer[],
): Promise<void> {
  // Files behind a converter that may not run are copied below.
  const inBase = (...args: string[]) =>
    gitExec([...PLAIN_LOOK, ...WITHOUT_HOOKS, ...args], baseRepo, { programs: 'allowed' })
  // One step to the files as they lie in the worktree: git looks first whether anything is in the way of any of them.
  await inBase('checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit).catch(refuseWhenInTheWay)
  for (const file of converted) {
    const [source, target] = [worktree, baseRepo].map((folder) => joinBytes(folder, toBytes(file)))
    if (source && target) await fs.copyFile(source, target)
  }
  for (const file of [...untracked, ...ignored.map(toBytes)]) await copyMissing(worktree, baseRepo, file)
  await inBase('symbolic-ref', 'HEAD', headRef)
  await inBase('read-tree', stagedTree)
  await inBase('update-index', '-q', '--refresh').catch(() => undefined) // it only says that there are changes
  // Two folders on one branch would undo each other's commits.
  await gitExec([...WITHOUT_HOOKS, 'checkout', '--detach', '--quiet'], worktree)
}

async function listUntracked(worktree: string): Promise<Buffer[]> {
  const list = ['ls-files', '-z', '--others', '--exclude-standard']
  return splitNames((await gitExecBytes([...PLAIN_LOOK, ...list], worktree)).stdout)
}

/** Git ends the name of a folder with a slash when it is a repository of its own. */
const isRepository = (name: Buffer) => name.at(-1) === path.posix.sep.charCodeAt(0)

function refuseWhenInTheWay(error: unknown): never {
  const isInTheWay = error instanceof GitExecError && /would be overwritten|not uptodate|would lose/.test(error.stderr)
  throw isInTheWay ? new HandOverError('files-in-the-way') : error
}
