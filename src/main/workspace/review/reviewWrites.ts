import type {
  FileBatchResult,
  PushConfirmation,
  PushResult,
  ReviewData,
  ReviewFileAction,
  ReviewFileTarget,
  ReviewScope,
  ReviewSnapshot,
} from '@marnu/maker-shared/channels'
import type { EncodedValue } from '@marnu/maker-shared/wire'
import type { HostText } from '../../foundation/types'
import { enqueueGitRepoWrite } from '../git'
import type { CommitChoice } from './commit'
import { type RepositoryWorker, UnansweredError } from './repositoryWorker'
import type { LeftAloneTexts } from './stageFiles'
import type { HunkRequest } from './stageHunk'

interface Changed {
  readonly data: ReviewData | EncodedValue<ReviewData> | null
}

export interface ReviewWrites {
  stageFiles(
    sessionId: string,
    seen: ReviewSnapshot,
    action: ReviewFileAction,
    targets: readonly ReviewFileTarget[],
  ): Promise<Changed & { readonly operation: FileBatchResult }>
  stageHunk(
    sessionId: string,
    seen: ReviewSnapshot,
    request: HunkRequest,
  ): Promise<Changed & { readonly operation: FileBatchResult }>
  commit(
    sessionId: string,
    seen: ReviewSnapshot,
    choice: CommitChoice,
  ): Promise<Changed & { readonly commitOid: string; readonly stdout: string; readonly stderr: string }>
  push(
    sessionId: string,
    seen: ReviewSnapshot,
    confirmForce?: PushConfirmation,
  ): Promise<PushResult & { readonly data: ReviewData | null }>
}

/** One write at a time in each repository, together with all else that the app writes there. */
export function createReviewWrites(
  resolve: (sessionId: string) => Promise<ReviewScope>,
  worker: RepositoryWorker,
  text: HostText,
): ReviewWrites {
  /**
   * Works in the queue of the repository that was shown. The review follows the agent, so the session may lead to another
   * one by now: then nothing is written.
   */
  const write = <T>(sessionId: string, seen: ReviewSnapshot, work: (scope: ReviewScope) => Promise<T>): Promise<T> =>
    new Promise((tell, reject) => {
      void enqueueGitRepoWrite(seen.repoRoot, async () => {
        try {
          tell(await work(await resolve(sessionId)))
        } catch (error) {
          reject(error)
          // Two that write at once would spoil each other's work.
          if (error instanceof UnansweredError) await error.whenOver
        }
      })
    })

  /** What was done is done: the page asks once more, and tells why nobody can say what has become of the repository. */
  const unread = () => null
  const readAgain = (sessionId: string) =>
    resolve(sessionId)
      .then((scope) => worker.askForPage('data', scope, sessionId, {}))
      .catch(unread)

  return {
    async stageFiles(sessionId, seen, action, targets) {
      const operation = await write(sessionId, seen, (scope) =>
        worker.ask('stageFiles', scope, seen, action, targets, leftAloneTexts(text)),
      )
      return { data: await readAgain(sessionId), operation }
    },
    async stageHunk(sessionId, seen, request) {
      const operation = await write(sessionId, seen, (scope) => worker.ask('stageHunk', scope, seen, request))
      return { data: await readAgain(sessionId), operation }
    },
    async commit(sessionId, seen, choice) {
      const result = await write(sessionId, seen, (scope) => worker.ask('commit', scope, seen, choice))
      return { data: await readAgain(sessionId), ...result }
    },
    async push(sessionId, seen, confirmForce) {
      const plan = await write(sessionId, seen, (scope) => worker.ask('planPush', scope, seen))
      // The network can take long, and the user's next message waits in the same queue.
      const result = await worker.ask('push', seen.repoRoot, plan, confirmForce)
      const data = await resolve(sessionId)
        .then((scope) => worker.ask('data', scope, sessionId, {}))
        .catch(unread)
      const { aheadBehind } = data?.scope ?? plan
      return result.kind === 'pushed' ? { ...result, aheadBehind, data } : { ...result, data }
    },
  }
}

const leftAloneTexts = (text: HostText): LeftAloneTexts => ({
  changed: text('rightSidebar.review.leftAlone.changed'),
  repository: text('rightSidebar.review.leftAlone.repository'),
  submodule: text('rightSidebar.review.leftAlone.submodule'),
  conflict: text('rightSidebar.review.leftAlone.conflict'),
  replaced: text('rightSidebar.review.leftAlone.replaced'),
})
