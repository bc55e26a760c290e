import fs from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { FileBatchResult, ReviewFileAction, ReviewFileTarget } from '@marnu/maker-shared/channels'
import { errorCode } from '../../foundation/errorCode'
import type { FileChange } from './changes'
import {
  fileAddress,
  PATHS_FROM_INPUT,
  pathsAsInput,
  RepoContainedPathError,
  type Repository,
  resolveRepoContainedRealPath,
} from './repository'
import type { WorkingStatus } from './status'
import { asReviewError, GitReviewStageError, staleError } from './writeErrors'

/**
 * Does it with every file that is still what the user saw. The others are reported, and the first real failure ends the
 * work.
 */
export async function applyFileBatch(
  repository: Repository,
  working: WorkingStatus,
  action: ReviewFileAction,
  targets: readonly ReviewFileTarget[],
): Promise<FileBatchResult> {
  const fresh: FileChange[] = []
  const failed: { path: string; error: string; stderr?: string }[] = []
  const succeeded: string[] = []
  const find = freshTargetFinder(working, action)
  const note = (path: string, cause: unknown) => {
    const error = asReviewError(cause, GitReviewStageError)
    if (!(error instanceof GitReviewStageError)) throw error
    failed.push({ path, error: error.message, ...(error.stderr && { stderr: error.stderr }) })
  }
  for (const target of targets) {
    try {
      fresh.push(find(target))
    } catch (error) {
      note(target.path, error)
    }
  }
  if (!fresh.length) throw staleError('the files have changed')
  try {
    // All at once is as good as one by one, and quick with thousands.
    await runFileAction(repository, action, fresh)
    succeeded.push(...fresh.map(({ path }) => path))
  } catch (error) {
    if (fresh.length === 1 && fresh[0]) note(fresh[0].path, error)
    else await oneByOne()
  }
  return { action, succeeded, failed, partial: failed.length > 0 && succeeded.length > 0 }

  async function oneByOne(): Promise<void> {
    for (const change of fresh) {
      try {
        await runFileAction(repository, action, [change])
        succeeded.push(change.path)
      } catch (error) {
        return note(change.path, error)
      }
    }
  }
}

/** Finds a target among the changes. One that the user saw differently is stale. */
export function freshTargetFinder(
  { staged, unstaged }: WorkingStatus,
  action: ReviewFileAction,
): (target: ReviewFileTarget) => FileChange {
  const changes = new Map((action === 'unstage' ? staged : unstaged).map((change) => [change.path, change]))
  return ({ path, oldPath, version }) => {
    const change = changes.get(path)
    if (change && change.oldPath === oldPath && change.version === version) return change
    throw staleError(`${path} has changed`)
  }
}

export async function runFileAction(
  repository: Repository,
  action: ReviewFileAction,
  changes: readonly FileChange[],
): Promise<void> {
  for (const change of changes) assertPossible(action, change)
  const run = async (args: readonly string[], files: readonly FileChange[]) => {
    const stdin = pathsAsInput(files.flatMap(({ path, oldPath }) => (oldPath === null ? [path] : [oldPath, path])))
    if (files.length) await repository.write([...args, ...PATHS_FROM_INPUT], { stdin })
  }
  if (action === 'stage') return run(['add', '-A'], changes)
  if (action === 'unstage') return run(['reset', '-q'], changes)
  await run(
    ['restore', '--worktree', '--no-recurse-submodules'],
    changes.filter(({ isUntracked }) => !isUntracked),
  )
  for (const change of changes.filter(({ isUntracked }) => isUntracked)) await removeUntracked(repository, change.path)
}

function assertPossible(action: ReviewFileAction, { path, isUntracked, isSubmodule, hasConflict }: FileChange): void {
  const refuse = (why: string) => {
    throw new GitReviewStageError(`${path}: ${why}`)
  }
  if (isUntracked && isSubmodule) refuse('the folder holds a repository of its own')
  if (action !== 'discard') return
  if (isSubmodule) refuse('changes of a submodule are discarded in the submodule')
  if (hasConflict) refuse('a file with conflicts cannot be discarded; resolve them first')
}

/** Removes one file. A link is removed itself, never what it leads to; a folder never. */
async function removeUntracked({ root }: Repository, path: string): Promise<void> {
  const slash = path.lastIndexOf('/')
  try {
    await resolveRepoContainedRealPath(root, slash < 0 ? '.' : path.slice(0, slash))
  } catch (error) {
    if (!(error instanceof RepoContainedPathError)) throw error
    const reason =
      error.code === 'outside' ? 'refusing to discard path outside repository' : 'untracked path is missing'
    throw new GitReviewStageError(`${reason}: ${path}`)
  }
  for (let attempt = 1; ; attempt++) {
    try {
      return await fs.unlink(fileAddress(root, path))
    } catch (error) {
      const code = errorCode(error)
      if (code === 'ENOENT') return
      // Windows lets nobody remove a file that a virus scanner reads.
      if (attempt === REMOVE_ATTEMPTS || (code !== 'EBUSY' && code !== 'EPERM') || process.platform !== 'win32') {
        throw new GitReviewStageError(`${path}: ${code ?? 'could not be removed'}`)
      }
      await wait(REMOVE_PAUSE_MS)
    }
  }
}
const REMOVE_ATTEMPTS = 20
const REMOVE_PAUSE_MS = 100
