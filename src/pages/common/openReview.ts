import { Store } from '../ui/Store'

/** What the review panel shows the changes of. */
export type ReviewSource =
  | { readonly kind: 'working-tree' }
  /** Without ids the last turn that changed anything. */
  | { readonly kind: 'turns'; readonly changeSetIds: readonly string[] }
  /** What the branch has committed since it left its base; null stands for the base that git suggests. */
  | { readonly kind: 'branch'; readonly baseRef: string | null }
  /** Null: the newest commit of the branch. */
  | { readonly kind: 'commit'; readonly commitOid: string | null }

export interface ReviewRequest {
  readonly sessionId: string
  readonly source: ReviewSource
  /** The file to go to. */
  readonly path: string | null
}

class ReviewRequestStore extends Store<ReviewRequest | null> {
  readonly ask = (request: ReviewRequest): void => this.replace(request)
  /** Whoever has followed a request takes it away, so that it counts once. */
  readonly take = (request: ReviewRequest): void => {
    if (this.getSnapshot() === request) this.replace(null)
  }
}

/** The frame shows the panel when there is a request; the panel follows it. */
export const reviewRequests = new ReviewRequestStore(null)

/** Shows these changes of a session in the review panel. */
export function openReview(sessionId: string, source: ReviewSource, path: string | null = null): void {
  reviewRequests.ask({ sessionId, source, path })
}
