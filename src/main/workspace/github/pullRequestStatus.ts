/*
 * Puts together the status of one pull request from two requests that run side by side: one for
 * the pull request itself, one or more GraphQL pages for its review threads and checks. Only the
 * first is essential, and its failure reaches the caller. The answers are untyped, so `at`,
 * `isRecord` and `textOf` pick out each value and missing ones get a neutral default.
 */
import type { PullRequestStatus } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { PullRequestRef } from '../pullRequests'
import type { GithubClient } from './githubClient'
import { MAX_THREAD_PAGES } from './limits'

/**
 * `after` is null for the first page and the end cursor of the previous page from then on. The
 * checks of the last commit come along with each page.
 */
const REVIEW_QUERY = `query ReviewState($owner: String!, $repo: String!, $number: Int!, $after: String) {
  repository(owner: $owner, name: $repo) {
    pullRequest(number: $number) {
      reviewThreads(first: 100, after: $after) { nodes { isResolved } pageInfo { hasNextPage endCursor } }
      commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }
    }
  }
}`

/**
 * A state that isn't listed here, or none at all, ends as null in `readReview`.
 */
const CHECKS = {
  SUCCESS: 'passed',
  FAILURE: 'failed',
  ERROR: 'failed',
  PENDING: 'running',
  EXPECTED: 'running',
} as const satisfies Record<string, PullRequestStatus['checks']>

/** The state of a pull request. What is said of its review is left out when GitHub doesn't tell it. */
export async function fetchPrRemote(
  client: GithubClient,
  ref: Pick<PullRequestRef, 'owner' | 'repo' | 'prNumber'>,
  logger: Pick<Logger, 'debug'>,
): Promise<PullRequestStatus> {
  // Encoded one by one, so that a character such as a slash in a name can't change the path.
  const place = `/repos/${encodeURIComponent(ref.owner)}/${encodeURIComponent(ref.repo)}/pulls/${ref.prNumber}`
  const [found, review] = await Promise.all([
    client.get(place),
    readReview(client, ref).catch((error) => {
      logger.debug('unresolved threads query failed (degrade to null)', { error: errorText(error) })
      return { unresolved_count: null, checks: null }
    }),
  ])
  // An answer that is no record yields empty texts and false flags rather than an exception.
  const pull = isRecord(found) ? found : {}
  return {
    state: textOf(pull.state) ?? '',
    draft: pull.draft === true,
    merged: pull.merged === true,
    merged_at: textOf(pull.merged_at) ?? null,
    title: textOf(pull.title) ?? '',
    html_url: textOf(pull.html_url) ?? '',
    branch: (isRecord(pull.head) && textOf(pull.head.ref)) || '',
    ...review,
  }
}

async function readReview(
  client: GithubClient,
  { owner, repo, prNumber }: Pick<PullRequestRef, 'owner' | 'repo' | 'prNumber'>,
): Promise<Pick<PullRequestStatus, 'unresolved_count' | 'checks'>> {
  let unresolved = 0
  let after: unknown = null
  let pull: unknown
  // 250 threads take three pages. At ten pages of 100 the count stops, so threads after the first
  // 1000 are not in it.
  for (let page = 0; page < MAX_THREAD_PAGES; page++) {
    const data = await client.graphql(REVIEW_QUERY, { owner, repo, number: prNumber, after })
    pull = at(data, 'repository', 'pullRequest')
    const threads = at(pull, 'reviewThreads', 'nodes')
    // Throws because a missing list would otherwise pass for zero unresolved threads; the caller
    // turns the error into nulls.
    if (!Array.isArray(threads)) throw new Error('GitHub named no review threads')
    unresolved += threads.filter((thread) => isRecord(thread) && thread.isResolved === false).length
    if (at(pull, 'reviewThreads', 'pageInfo', 'hasNextPage') !== true) break
    after = at(pull, 'reviewThreads', 'pageInfo', 'endCursor')
  }
  // Read from the last page fetched. Without commits or checks the way ends early and gives
  // undefined.
  const state = at(pull, 'commits', 'nodes', 0, 'commit', 'statusCheckRollup', 'state')
  return { unresolved_count: unresolved, checks: CHECKS[state as keyof typeof CHECKS] ?? null }
}

/** What lies on this way into an answer, as far as it goes there. */
function at(value: unknown, ...way: readonly (string | number)[]): unknown {
  // Once a step finds nothing, the remaining steps keep undefined: index 0 of an empty `nodes`
  // list leads to undefined for `commit` and all after it.
  return way.reduce<unknown>(
    (found, step) => (Array.isArray(found) ? found[Number(step)] : isRecord(found) ? found[String(step)] : undefined),
    value,
  )
}
