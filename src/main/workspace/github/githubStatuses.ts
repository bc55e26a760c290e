import type { PullRequestStatus } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { PullRequestRef } from '../pullRequests'
import { mapLimited } from '../review/mapLimited'
import { GithubApiError, type GithubClient } from './githubClient'
import { CHECKED_STATUS_KEPT_MS, CLOSED_STATUS_KEPT_MS, OPEN_STATUS_KEPT_MS, REQUESTS_AT_ONCE } from './limits'
import { fetchPrRemote } from './pullRequestStatus'

interface Kept {
  readonly status: Promise<PullRequestStatus | null>
  until: number
}

export interface StatusesOptions {
  /** Null while nobody is logged in. */
  readonly client: () => Promise<GithubClient | null>
  /** GitHub knows the token no more. */
  readonly onRefused: () => void
  readonly logger: Logger
}

/** The states of pull requests, each asked for at most once in a while, however many windows show it. */
export function createStatuses({ client: findClient, onRefused, logger }: StatusesOptions) {
  const kept = new Map<string, Kept>()

  async function read(client: GithubClient, ref: PullRequestRef): Promise<PullRequestStatus | null> {
    try {
      return await fetchPrRemote(client, ref, logger)
    } catch (error) {
      // One that the user may not see, or that is gone, has no state.
      if (error instanceof GithubApiError && error.status === 401) onRefused()
      logger.info('the state of a pull request is unknown', { url: ref.url, error: errorText(error) })
      return null
    }
  }

  function find(client: GithubClient, ref: PullRequestRef): Promise<PullRequestStatus | null> {
    const present = kept.get(ref.url)
    if (present && present.until > Date.now()) return present.status
    const entry: Kept = { status: read(client, ref), until: Number.POSITIVE_INFINITY }
    kept.set(ref.url, entry)
    void entry.status.then((status) => {
      entry.until = Date.now() + keptFor(status)
    })
    return entry.status
  }

  return {
    async of(refs: readonly PullRequestRef[]): Promise<Readonly<Record<string, PullRequestStatus | null>>> {
      const client = refs.length > 0 ? await findClient() : null
      const found = await mapLimited(refs, REQUESTS_AT_ONCE, async (ref) => {
        return [ref.url, client && (await find(client, ref))] as const
      })
      return Object.fromEntries(found)
    },
    /** Another login may see other ones. */
    forget: () => kept.clear(),
  }
}

/** One that is over seldom changes; checks that run have an end soon. */
function keptFor(status: PullRequestStatus | null): number {
  if (status?.state === 'closed') return CLOSED_STATUS_KEPT_MS
  return status?.checks === 'running' ? CHECKED_STATUS_KEPT_MS : OPEN_STATUS_KEPT_MS
}
