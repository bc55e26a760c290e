/*
 * Gathers the reads, the previews and the writes of a review in one object, whose keys are the
 * names that the host sends to the thread. The thread looks a name up there and calls it with the
 * arguments it was sent. The types are derived from the object, so the callers need no second
 * list.
 */
import type { ReviewScope } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { ImagePreviewDataUrlCache, readImagePreview } from './imagePreviews'
import { readMarkdownPreview } from './markdownPreviews'
import type { PreviewedFile } from './previewSides'
import { repositoryOf } from './repository'
import {
  readReviewBranchCommits,
  readReviewBranchDiff,
  readReviewCommitDiff,
  readReviewData,
  readReviewFileDiff,
} from './repositoryReads'
import * as writes from './repositoryWrites'

/** All that a review does in a repository. It is done in a thread: thousands of files can have changed. */
export function createRepositoryWork() {
  const images = new ImagePreviewDataUrlCache()
  return {
    data: readReviewData,
    branchDiff: readReviewBranchDiff,
    branchCommits: readReviewBranchCommits,
    commitDiff: readReviewCommitDiff,
    fileDiff: readReviewFileDiff,
    // A missing repository is handed on as it is, while the markdown preview refuses one itself.
    imagePreview: (scope: ReviewScope, file: PreviewedFile) => readImagePreview(repositoryOf(scope), file, images),
    markdownPreview(scope: ReviewScope, file: PreviewedFile) {
      const repository = repositoryOf(scope)
      if (repository) return readMarkdownPreview(repository, file)
      return throwIpcError('PRECONDITION_FAILED', scope.disabledMessage ?? 'git review is unavailable')
    },
    ...writes,
  }
}

export type RepositoryWork = ReturnType<typeof createRepositoryWork>
/**
 * Through the spread, each function that repositoryWrites exports is a name too.
 */
export type WorkName = keyof RepositoryWork
export type WorkAnswer<Name extends WorkName> = Awaited<ReturnType<RepositoryWork[Name]>>
