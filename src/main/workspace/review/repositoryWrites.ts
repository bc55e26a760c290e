/*
 * Runs what the user asks for against a repository and turns each failure into an error made by
 * `mapWriteError`. All but `push` go through `write`, which finds the repository, compares its
 * root with the snapshot and hands a new status to the actual work. The thread offers these
 * exports by name; one that must keep others from writing until it is over also has to stand in
 * `WRITES` of the worker.
 */
import type {
  DiscardLoss,
  FileBatchResult,
  PushConfirmation,
  ReviewFileAction,
  ReviewFileTarget,
  ReviewScope,
  ReviewSnapshot,
} from '@marnu/maker-shared/channels'
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { readDiffSummaryEntries } from './changeSummaries'
import { type CommitChoice, commitStagedChanges } from './commit'
import { type PushAnswer, type PushPlan, planPush as plan, pushBranch } from './push'
import { openRepository, type Repository, repositoryOf } from './repository'
import { type FileChange, WORKING_COMPARISONS } from './repositoryChanges'
import { readStatus, type WorkingStatus } from './repositoryStatus'
import { applyFileBatch, freshTargetFinder, type LeftAloneTexts, refusalOf } from './stageFiles'
import { applyHunkSelection, type HunkRequest } from './stageHunk'
import { mapWriteError, staleError } from './writeErrors'

// What the user does to a repository. Each write looks afresh, and stops when it isn't what he saw.

/** Answers only those targets that can be discarded. */
export const discardLoss = (
  scope: ReviewScope,
  seen: ReviewSnapshot,
  targets: readonly ReviewFileTarget[],
): Promise<DiscardLoss> =>
  write(scope, seen, async (repository, working) => {
    const find = freshTargetFinder(working, 'discard')
    const lost: { readonly target: ReviewFileTarget; readonly change: FileChange }[] = []
    for (const target of targets) {
      const change = find(target)
      // A refused target is left out of both lists: of three targets with one refused, two are
      // answered, and `files` is read for those two alone.
      if (!(await refusalOf(repository, 'discard', change))) lost.push({ target, change })
    }
    const changes = lost.map(({ change }) => change)
    const files = await readDiffSummaryEntries(repository, WORKING_COMPARISONS.unstaged, changes, {})
    return { targets: lost.map(({ target }) => target), files }
  })

export const stageFiles = (
  scope: ReviewScope,
  seen: ReviewSnapshot,
  action: ReviewFileAction,
  targets: readonly ReviewFileTarget[],
  texts: LeftAloneTexts,
): Promise<FileBatchResult> =>
  write(scope, seen, (repository, working) => applyFileBatch(repository, working, action, targets, texts))

export const stageHunk = (scope: ReviewScope, seen: ReviewSnapshot, request: HunkRequest): Promise<FileBatchResult> =>
  write(scope, seen, (repository, working) => applyHunkSelection(repository, working, request))

/**
 * The snapshot goes along as well, because `write` itself compares nothing of it but the root.
 */
export const commit = (scope: ReviewScope, seen: ReviewSnapshot, choice: CommitChoice) =>
  write(scope, seen, (repository, working) => commitStagedChanges(repository, working, seen, choice))

export const planPush = (scope: ReviewScope, seen: ReviewSnapshot): Promise<PushPlan> =>
  write(scope, seen, (repository, working) => plan(repository, working, seen))

/**
 * Works from the plan instead of a scope and a snapshot, so neither the root check nor the new
 * status of `write` takes place here.
 */
export const push = (repoRoot: string, planned: PushPlan, confirmForce?: PushConfirmation): Promise<PushAnswer> =>
  withReadableErrors(pushBranch(openRepository(repoRoot), planned, confirmForce))

function write<T>(
  scope: ReviewScope,
  seen: ReviewSnapshot,
  work: (repository: Repository, working: WorkingStatus) => Promise<T>,
): Promise<T> {
  // Being async, this turns its own throws into rejections. Thrown directly, they would leave
  // `write` before `withReadableErrors` could map them.
  const looked = async () => {
    const repository = repositoryOf(scope)
    if (!repository) throw new IpcError('PRECONDITION_FAILED', scope.disabledMessage ?? 'git review is unavailable')
    // Comes before the status, which can be long to read and would describe the wrong repository.
    if (repository.root !== seen.repoRoot) throw staleError('the session works in another repository now')
    return work(repository, await readStatus(repository, scope))
  }
  return withReadableErrors(looked())
}

const withReadableErrors = <T>(work: Promise<T>): Promise<T> =>
  work.catch((error) => Promise.reject(mapWriteError(error)))
