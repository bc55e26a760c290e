import type {
  DiscardLoss,
  FileBatchResult,
  HunkStageRequest,
  PushConfirmation,
  PushResult,
  ReviewData,
  ReviewFileAction,
  ReviewFileTarget,
  ReviewSnapshot,
} from '@marnu/maker-shared/channels'
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import type { HostText } from '../../foundation/types'
import { enqueueGitRepoWrite } from '../git'
import { readDiffSummaryEntries } from './changeSummaries'
import { type CommitChoice, commitStagedChanges } from './commit'
import { planPush, pushBranch } from './push'
import type { Repository } from './repository'
import { type FileChange, WORKING_COMPARISONS } from './repositoryChanges'
import { readReviewData } from './repositoryReads'
import { readStatus, type WorkingStatus } from './repositoryStatus'
import type { ResolvedScope } from './scope'
import { applyFileBatch, freshTargetFinder, refusalOf } from './stageFiles'
import { applyHunkSelection } from './stageHunk'
import { mapWriteError, staleError } from './writeErrors'

export interface ReviewWrites {
  /** Answers only those targets that can be discarded. */
  discardLoss(sessionId: string, seen: ReviewSnapshot, targets: readonly ReviewFileTarget[]): Promise<DiscardLoss>
  stageFiles(
    sessionId: string,
    seen: ReviewSnapshot,
    action: ReviewFileAction,
    targets: readonly ReviewFileTarget[],
  ): Promise<{ data: ReviewData; operation: FileBatchResult }>
  stageHunk(
    sessionId: string,
    seen: ReviewSnapshot,
    request: Omit<HunkStageRequest, 'sessionId' | 'seen'>,
  ): Promise<{ data: ReviewData; operation: FileBatchResult }>
  commit(
    sessionId: string,
    seen: ReviewSnapshot,
    choice: CommitChoice,
  ): Promise<{ data: ReviewData; commitOid: string; stdout: string; stderr: string }>
  push(
    sessionId: string,
    seen: ReviewSnapshot,
    confirmForce?: PushConfirmation,
  ): Promise<PushResult & { data: ReviewData }>
}

/** What the user does to a repository. Each write looks afresh, and stops when it isn't what he saw. */
export function createReviewWrites(
  resolve: (sessionId: string) => Promise<ResolvedScope>,
  text: HostText,
): ReviewWrites {
  async function look(sessionId: string, seen: ReviewSnapshot) {
    const { scope, repository } = await resolve(sessionId)
    if (!repository) throw new IpcError('PRECONDITION_FAILED', scope.disabledMessage ?? 'git review is unavailable')
    if (repository.root !== seen.repoRoot) throw staleError('the session works in another repository now')
    return { repository, working: await readStatus(repository, scope) }
  }

  /**
   * Works in the queue of the repository that was shown. The review follows the agent, so the session may lead to another
   * one by now: then nothing is written.
   */
  function write<T>(
    sessionId: string,
    seen: ReviewSnapshot,
    work: (repository: Repository, working: WorkingStatus) => Promise<T>,
  ): Promise<T> {
    return enqueueGitRepoWrite(seen.repoRoot, async () => {
      const { repository, working } = await look(sessionId, seen)
      return work(repository, working)
    })
  }

  /** The page shows what has become of it. */
  const readAgain = async (sessionId: string) => readReviewData(sessionId, await resolve(sessionId), {})

  const mapped =
    <Args extends unknown[], T>(work: (...args: Args) => Promise<T>) =>
    (...args: Args): Promise<T> =>
      work(...args).catch((error) => Promise.reject(mapWriteError(error)))

  return {
    discardLoss: mapped(async (sessionId, seen, targets) => {
      const { repository, working } = await look(sessionId, seen)
      const find = freshTargetFinder(working, 'discard')
      const lost: { readonly target: ReviewFileTarget; readonly change: FileChange }[] = []
      for (const target of targets) {
        const change = find(target)
        if (!(await refusalOf(repository, 'discard', change))) lost.push({ target, change })
      }
      const changes = lost.map(({ change }) => change)
      const files = await readDiffSummaryEntries(repository, WORKING_COMPARISONS.unstaged, changes, {})
      return { targets: lost.map(({ target }) => target), files }
    }),
    stageFiles: mapped(async (sessionId, seen, action, targets) => {
      const operation = await write(sessionId, seen, (repository, working) =>
        applyFileBatch(repository, working, action, targets, text),
      )
      return { data: await readAgain(sessionId), operation }
    }),
    stageHunk: mapped(async (sessionId, seen, request) => {
      const operation = await write(sessionId, seen, (repository, working) =>
        applyHunkSelection(repository, working, request),
      )
      return { data: await readAgain(sessionId), operation }
    }),
    commit: mapped(async (sessionId, seen, choice) => {
      const result = await write(sessionId, seen, (repository, working) =>
        commitStagedChanges(repository, working, seen, choice),
      )
      return { data: await readAgain(sessionId), ...result }
    }),
    push: mapped(async (sessionId, seen, confirmForce) => {
      const { repository, plan } = await write(sessionId, seen, async (repository, working) => ({
        repository,
        plan: await planPush(repository, working, seen),
      }))
      // The network can take long, and the user's next message waits in the same queue.
      const result = await pushBranch(repository, plan, confirmForce)
      const data = await readAgain(sessionId)
      return result.kind === 'pushed' ? { ...result, aheadBehind: data.scope.aheadBehind, data } : { ...result, data }
    }),
  }
}
