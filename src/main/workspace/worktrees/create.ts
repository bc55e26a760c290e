/*
 * Makes a git worktree with a new branch for a session, and takes it back when a step fails.
 * createWorktree checks the request, finds a free name, and registers the worktree as unfinished
 * before git makes anything; then, under the lock of its path, it adds the worktree, writes the
 * files, copies local ones and runs the project's hook. Only after that is the entry stored again
 * without its mark. Failure and cancelling both lead through undoCreation, which deletes the entry
 * last, so a cleanup that fails leaves a record of what remains.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { MANAGED_WORKTREE_DIR_NAMES } from '@marnu/maker-shared/managedWorktrees'
import { removeTree } from '../../foundation/removeTree'
import type { Logger } from '../../foundation/types'
import { gitExec, WITHOUT_HOOKS } from '../git'
import { assertManagedLocation, deleteBranchAt, forgetInGit } from './remove'
import { resolveCommit } from './repositories'
import { withWorktreeResourceLock } from './resourceLocks'
import type { ManagedWorktree, WorktreeNotice } from './types'
import { copyLocalFiles, exists } from './worktreeFiles'
import { freeName, getTakenNames, managedBranch, toWorktreeName } from './worktreeNames'
import type { WorktreeRegistry } from './worktreeRegistry'

/** Large projects with large files take their time. */
const CHECKOUT_TIMEOUT_MS = 30 * 60_000

export interface NewWorktree {
  readonly sessionId: string
  readonly baseRepo: string
  readonly name: string
  /** A branch, a commit, or "HEAD". */
  readonly sourceBranch: string
}

export interface CreateDeps {
  readonly registry: WorktreeRegistry
  readonly log: Logger
  /** Names that are kept for worktrees which may come back. */
  readonly reservedNames: (baseRepo: string) => Promise<readonly string[]>
  readonly onNotice: (notice: WorktreeNotice, worktree: string) => void
}

export type CreateFailure = 'no-commits' | 'unknown-branch' | 'invalid-name' | 'exists'

/**
 * Tells the caller by its kind what was wrong with the request. It is thrown before a folder or a
 * registry entry is made, so there is nothing to undo.
 */
export class CreateWorktreeError extends Error {
  constructor(
    readonly kind: CreateFailure,
    message: string,
  ) {
    super(message)
  }
}

export interface CreateProgress {
  /** Told how much of the files is written, from 0 to 100. */
  readonly onProgress?: (percent: number) => void
  readonly signal?: AbortSignal
}

/** Makes a worktree on a branch of its own. When that fails, nothing of it stays. */
export async function createWorktree(
  { registry, log, reservedNames, onNotice }: CreateDeps,
  { sessionId, baseRepo, name: wanted, sourceBranch }: NewWorktree,
  { onProgress, signal }: CreateProgress = {},
): Promise<ManagedWorktree> {
  const startCommit = await resolveCommit(baseRepo, sourceBranch)
  const present = await registry.get(sessionId)
  // Whoever has not heard the answer asks again.
  const isAskedAgain = present?.awaitsSession && present.baseRepo === baseRepo && present.startCommit === startCommit
  // A repeated request gets the worktree it already made, as long as no session has taken it and
  // the repository and start commit are the same. One that is still unfinished counts as existing
  // and is refused below.
  if (isAskedAgain && !present.isUnfinished) return present
  if (present) throw new CreateWorktreeError('exists', `session ${sessionId} has a worktree`)
  if (!startCommit) {
    // If HEAD resolves, the repository has commits and the fault lies with the name of the source.
    const hasCommits = await resolveCommit(baseRepo, 'HEAD')
    throw hasCommits
      ? new CreateWorktreeError('unknown-branch', `there is no branch ${sourceBranch}`)
      : new CreateWorktreeError('no-commits', 'nothing was ever committed in this repository')
  }
  const typed = toWorktreeName(wanted)
  if (!typed) throw new CreateWorktreeError('invalid-name', 'a worktree needs a name with letters or digits')
  const taken = await getTakenNames(baseRepo, await registry.getAll())
  // Names are compared in lower case, since "Fix" and "fix" are one folder on many file systems.
  for (const reserved of await reservedNames(baseRepo)) taken.add(reserved.toLowerCase())
  const folder = await makeManagedFolder(baseRepo)
  // Folders on disk count as taken too, even when neither the registry nor git knows them.
  for (const entry of await fs.readdir(folder)) taken.add(entry.toLowerCase())
  const name = freeName(typed, taken)
  const worktree: ManagedWorktree = {
    sessionId,
    generation: randomUUID(),
    name,
    path: path.join(folder, name),
    baseRepo,
    branch: managedBranch(name),
    startCommit,
    createdAt: new Date().toISOString(),
    awaitsSession: true,
  }
  // If the app ends during the steps below, this entry still tells where the half-made worktree
  // is.
  await registry.set({ ...worktree, isUnfinished: true })
  try {
    await withWorktreeResourceLock(worktree.path, async () => {
      // Writing the files is left to the checkout that follows, which has a longer time limit and
      // reports its progress.
      const add = ['worktree', 'add', '--no-checkout', '--no-track', '-b', worktree.branch]
      await gitExec([...add, '--', worktree.path, startCommit], baseRepo, signal ? { signal } : {})
      // Hooks are held back here because the one for checkouts runs at the end, when the local
      // files are in place.
      await gitExec([...WITHOUT_HOOKS, 'checkout', '--force', '--progress'], worktree.path, {
        programs: 'allowed',
        timeoutMs: CHECKOUT_TIMEOUT_MS,
        onReport: (text) => reportProgress(text, onProgress),
        ...(signal && { signal }),
      })
      const onLacking = () => onNotice('worktreeLacksFiles', worktree.path)
      await copyLocalFiles(baseRepo, worktree.path, { log, onLacking, ...(signal && { signal }) })
      await runCheckoutHook(worktree, log, signal)
    })
    // A failing hook is only logged, and so is one stopped by the signal. Without this check a
    // worktree cancelled during the hook would be stored as finished.
    signal?.throwIfAborted()
    await registry.set(worktree)
    return worktree
  } catch (error) {
    // undoCreation logs its own failures and does not throw, so the first error is the one that
    // gets out. After a cancel the caller sees the signal's reason instead of git's message.
    await undoCreation({ registry, log }, worktree)
    signal?.throwIfAborted()
    throw error
  }
}

/** Projects prepare their worktrees with it. As with git, the worktree is there whatever the hook says. */
async function runCheckoutHook(
  { path: worktree, startCommit }: ManagedWorktree,
  log: Logger,
  signal: AbortSignal | undefined,
): Promise<void> {
  // Git passes this hook the old commit, the new one and 1 for a checkout of a branch. Zeros stand
  // for no old commit, as many as the id is long: 40 for SHA-1, 64 for SHA-256.
  const nothing = startCommit.replace(/./g, '0')
  const hook = ['hook', 'run', '--ignore-missing', 'post-checkout', '--', nothing, startCommit, '1']
  const limits = { timeoutMs: CHECKOUT_TIMEOUT_MS, ...(signal && { signal }) }
  await gitExec(hook, worktree, { ...limits, programs: 'allowed' }).catch((error) => {
    log.info('the hook of a new worktree failed', { worktree, error })
  })
}

/** Takes away a worktree that was never finished, and its branch. */
export async function undoCreation(
  { registry, log }: Pick<CreateDeps, 'registry' | 'log'>,
  worktree: ManagedWorktree,
): Promise<void> {
  try {
    await withWorktreeResourceLock(worktree.path, async () => {
      // The location is checked before anything is deleted. The branch goes after the worktree,
      // because git does not delete a branch that is checked out.
      await assertManagedLocation(worktree)
      await removeTree(worktree.path)
      await forgetInGit(worktree)
      await deleteBranchAt(worktree, worktree.startCommit)
    })
    await registry.delete(worktree)
  } catch (error) {
    log.warn('a worktree that was never finished stays until the next start', { worktree: worktree.path, error })
  }
}

/** The folder for worktrees hides itself from git, so the project's own lists stay as they are. */
export async function makeManagedFolder(baseRepo: string): Promise<string> {
  const folder = path.join(baseRepo, MANAGED_WORKTREE_DIR_NAMES[0])
  await fs.mkdir(folder, { recursive: true })
  // mkdir is content with a link to a folder, so the check comes after it; lstat looks at the link
  // itself and not at its target.
  if ((await fs.lstat(folder)).isSymbolicLink()) throw new Error(`redirected worktree parent: ${folder}`)
  const ignore = path.join(folder, '.gitignore')
  // The pattern covers the .gitignore as well. A file that is already there is kept.
  if (!(await exists(ignore))) await fs.writeFile(ignore, '*\n')
  return folder
}

function reportProgress(text: string, onProgress: CreateProgress['onProgress']): void {
  // One piece of output can hold several updates: from "41% ... 57%" the last, 57, is passed on.
  // Text without a percentage reports nothing.
  const percent = text.match(/\d{1,3}%/g)?.at(-1)
  if (percent) onProgress?.(Number.parseInt(percent, 10))
}
