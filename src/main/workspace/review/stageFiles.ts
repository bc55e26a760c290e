import fs from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { FileBatchResult, ReviewFileAction, ReviewFileTarget } from '@marnu/maker-shared/channels'
import { errorCode } from '../../foundation/errorCode'
import { lookAtPlace } from '../savepoints/filePlaces'
import { fileAddress, RepoContainedPathError, type Repository, resolveRepoContainedRealPath } from './repository'
import { type FileChange, ownPaths } from './repositoryChanges'
import { readStatus, type WorkingStatus } from './repositoryStatus'
import { asReviewError, GitReviewStageError, staleError } from './writeErrors'

type Refusal = 'repository' | 'submodule' | 'conflict' | 'replaced'
/** Tell the user why a file was left as it is. */
export type LeftAloneTexts = Readonly<Record<Refusal | 'changed', string>>

/**
 * Does it with every file that is still what the user saw and that it can be done with. The others are reported, and the
 * first real failure ends the work.
 */
export async function applyFileBatch(
  repository: Repository,
  working: WorkingStatus,
  action: ReviewFileAction,
  targets: readonly ReviewFileTarget[],
  texts: LeftAloneTexts,
): Promise<FileBatchResult> {
  const fresh: FileChange[] = []
  const failed: { path: string; error: string; stderr?: string }[] = []
  const succeeded: string[] = []
  const find = freshTargetFinder(working, action)
  const note = (path: string, cause: unknown) => {
    const error = asReviewError(cause, GitReviewStageError)
    if (!(error instanceof GitReviewStageError)) throw error
    const said = error.kind === 'stale' ? texts.changed : error.message
    failed.push({ path, error: said, ...(error.stderr && { stderr: error.stderr }) })
  }
  for (const target of targets) {
    try {
      fresh.push(find(target))
    } catch (error) {
      note(target.path, error)
    }
  }
  if (!fresh.length) throw staleError('the files have changed')
  const wanted: FileChange[] = []
  for (const change of fresh) {
    const refusal = await refusalOf(repository, action, change)
    if (refusal) failed.push({ path: change.path, error: texts[refusal] })
    else wanted.push(change)
  }
  try {
    // All at once is as good as one by one, and quick with thousands.
    await runFileAction(repository, action, wanted)
    succeeded.push(...wanted.map(({ path }) => path))
  } catch (error) {
    if (action === 'discard') await noteWhatIsLeft(error)
    else await oneByOne()
  }
  return { action, succeeded, failed, partial: failed.length > 0 && succeeded.length > 0 }

  /** Git writes the index as a whole or not at all, so nothing has happened yet. */
  async function oneByOne(): Promise<void> {
    for (const change of wanted) {
      try {
        await runFileAction(repository, action, [change])
        succeeded.push(change.path)
      } catch (error) {
        return note(change.path, error)
      }
    }
  }

  /** Some may be discarded. Nothing is tried again: the agent may have written to those files since. */
  async function noteWhatIsLeft(error: unknown): Promise<void> {
    const { unstaged } = await readStatus(repository, working.scope)
    const left = new Set(unstaged.map(({ path }) => path))
    succeeded.push(...wanted.flatMap(({ path }) => (left.has(path) ? [] : path)))
    const first = wanted.find(({ path }) => left.has(path))
    if (first) note(first.path, error)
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

/** Without asking whether it may be done with such files. */
export async function runFileAction(
  repository: Repository,
  action: ReviewFileAction,
  changes: readonly FileChange[],
): Promise<void> {
  if (action === 'stage') return repository.writePaths(['add', '-A'], changes.flatMap(ownPaths))
  if (action === 'unstage') return repository.writePaths(['reset', '-q'], changes.flatMap(ownPaths))
  // A new file of which the index knows only the name would be emptied by a restore.
  const isNew = ({ status }: FileChange) => status === 'added' || status === 'renamed' || status === 'copied'
  const tracked = changes.filter(({ isUntracked }) => !isUntracked)
  const added = new Set(tracked.filter(isNew).map(({ path }) => path))
  const restored = tracked.flatMap(ownPaths).filter((path) => !added.has(path))
  await repository.writePaths(['restore', '--worktree', '--no-recurse-submodules'], restored)
  await repository.writePaths(['rm', '-q', '-f'], [...added])
  for (const change of changes.filter(({ isUntracked }) => isUntracked)) await removeUntracked(repository, change.path)
}

/** Why this is never done with such a file. */
export async function refusalOf(
  { root }: Repository,
  action: ReviewFileAction,
  { isUntracked, isSubmodule, hasConflict, status, path, oldPath }: FileChange,
): Promise<Refusal | null> {
  if (isUntracked && isSubmodule) return 'repository'
  if (action !== 'discard') return null
  if (isSubmodule) return 'submodule'
  if (hasConflict) return 'conflict'
  // Git would clear away what stands there now: a folder with all that it holds, though no list of changes names it.
  const returning = status === 'deleted' ? path : status === 'renamed' ? oldPath : null
  return returning !== null && (await lookAtPlace(root, returning)) === 'blocked' ? 'replaced' : null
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
