import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import * as z from 'zod'
import { GitExecError, gitExec, WITHOUT_HOOKS } from '../git'
import type { ManagedWorktree } from './types'
import { PLAIN_LOOK } from './unsavedWork'
import { exists } from './worktreeFiles'

/** The state of a worktree as git's own objects keep it. */
export const worktreeSnapshot = z.object({
  /** Holds the trees and every commit that only this worktree remembered. */
  commit: z.string(),
  /** Null while nothing was committed on a new branch. */
  head: z.string().nullable(),
  /** The full name of the branch that was checked out; null for none. */
  headRef: z.string().nullable(),
  /** What was staged. */
  stagedTree: z.string(),
  /** The tracked files as they lay in the folder. */
  filesTree: z.string(),
})
export type WorktreeSnapshot = z.infer<typeof worktreeSnapshot>

const MAX_REMEMBERED_COMMITS = 500
/** The files go right afterwards, so git may not leave its own to the system's memory. */
const ON_DISK = ['-c', 'core.fsync=all']
export const snapshotRef = ({ generation }: Pick<ManagedWorktree, 'generation'>) => `refs/marnu/worktrees/${generation}`
const AUTHOR = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Marnu'],
    [`GIT_${role}_EMAIL`, 'marnu@localhost'],
  ]),
)

/**
 * Keeps the state under a ref of the app until `forgetSnapshot`. The worktree itself is not touched. When its folder is
 * gone, git's own notes on it still tell what was staged.
 */
export async function takeSnapshot(
  worktree: Pick<ManagedWorktree, 'path' | 'baseRepo' | 'name' | 'generation'>,
  notes?: string,
  /** With the commits that were thrown away. */
  { isForGood = true } = {},
): Promise<WorktreeSnapshot> {
  const cwd = notes ? worktree.baseRepo : worktree.path
  const env: Record<string, string> = { GIT_OPTIONAL_LOCKS: '0', ...(notes && { GIT_DIR: notes }) }
  const run = async (args: readonly string[], extraEnv: Record<string, string> = {}) =>
    (
      await gitExec([...PLAIN_LOOK, ...WITHOUT_HOOKS, ...ON_DISK, ...args], cwd, { extraEnv: { ...env, ...extraEnv } })
    ).stdout.trim()
  const head = (await run(['rev-parse', '--verify', '--quiet', 'HEAD^{commit}']).catch(unlessRefused)) || null
  const heads = head ? [head] : []
  const headRef = await run(['symbolic-ref', '--quiet', 'HEAD']).catch(unlessRefused)
  const index = await run(['rev-parse', '--path-format=absolute', '--git-path', 'index'])
  const { stagedTree, filesTree } = await withIndexCopy(index, async (GIT_INDEX_FILE) => {
    const stagedTree = await run(['write-tree'], { GIT_INDEX_FILE })
    if (notes) return { stagedTree, filesTree: stagedTree }
    await run(['add', '--update', ':/'], { GIT_INDEX_FILE })
    return { stagedTree, filesTree: await run(['write-tree'], { GIT_INDEX_FILE }) }
  })
  const commitTree = (tree: string, parents: readonly string[], message: string) =>
    run(['commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent]), '-m', message], AUTHOR)
  const staged = await commitTree(stagedTree, heads, `Staged in ${worktree.name}`)
  const parents = [...heads, staged, ...(head && isForGood ? await findRememberedCommits(run) : [])]
  const commit = await commitTree(filesTree, parents, `Files of ${worktree.name}`)
  await run(['update-ref', snapshotRef(worktree), commit])
  return { commit, head, headRef: headRef || null, stagedTree, filesTree }
}

export async function forgetSnapshot(worktree: Pick<ManagedWorktree, 'baseRepo' | 'generation'>): Promise<void> {
  await gitExec(['update-ref', '-d', snapshotRef(worktree)], worktree.baseRepo)
}

/** Files of git that tell of a merge, a rebase or the like that waits for the user, or that he has locked the worktree. */
const OPEN_OPERATIONS = [
  'locked',
  'MERGE_HEAD',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
  'BISECT_LOG',
  'rebase-merge',
  'rebase-apply',
  'sequencer',
]

export async function isInOperation(worktree: string): Promise<boolean> {
  const gitDir = (await gitExec(['rev-parse', '--absolute-git-dir'], worktree)).stdout.trimEnd()
  const found = await Promise.all(OPEN_OPERATIONS.map((name) => exists(path.join(gitDir, name))))
  return found.some(Boolean)
}

/** Commits that were made here and thrown away later: once the worktree is gone, nothing else names them. */
async function findRememberedCommits(run: (args: readonly string[]) => Promise<string>): Promise<string[]> {
  const log = await run(['log', '--walk-reflogs', '--format=%H', `--max-count=${MAX_REMEMBERED_COMMITS}`, 'HEAD', '--'])
  const remembered = new Set(log.split('\n').filter(Boolean))
  if (!remembered.size) return []
  const unnamed = await run(['rev-list', ...remembered, '--not', '--all'])
  return unnamed.split('\n').filter((commit) => remembered.has(commit))
}

async function withIndexCopy<T>(index: string, work: (copy: string) => Promise<T>): Promise<T> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-worktree-index-'))
  try {
    const copy = path.join(folder, 'index')
    await fs.copyFile(index, copy)
    // By its time git tells which files it has to look at once more.
    const { atime, mtime } = await fs.stat(index)
    await fs.utimes(copy, atime, mtime)
    return await work(copy)
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
  }
}

/** For a command that says no by its exit code. */
export function unlessRefused(error: unknown): string {
  if (error instanceof GitExecError && error.exitCode !== undefined) return ''
  throw error
}
