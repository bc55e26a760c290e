import type { PullRequestStatus, SessionPullRequest } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'

interface PullRequestState {
  /** Those that each session names, the last named first. */
  readonly bySession: Readonly<Record<string, readonly SessionPullRequest[]>>
  /** By address; null for what GitHub doesn't tell. */
  readonly statuses: Readonly<Record<string, PullRequestStatus | null>>
}

const log = createPageLogger('pull-requests')
/** The window shows its sessions first. */
const FIRST_READ_MS = 1500
const REFRESH_MS = 60_000
const MOST_AT_ONCE = 50

/** The pull requests of the sessions, and the state of those that are in sight. */
class PullRequestStore extends Store<PullRequestState> {
  readonly #bridge: Pick<typeof hostBridge, 'pullRequests'>
  readonly #inSight = new Map<string, number>()
  #isPlanned = false

  constructor(bridge: Pick<typeof hostBridge, 'pullRequests'>) {
    super({ bySession: {}, statuses: {} })
    this.#bridge = bridge
    bridge.pullRequests.onChanged(() => void this.#readList())
    setTimeout(() => void this.#readList(), FIRST_READ_MS)
    setInterval(() => document.hidden || this.refresh(), REFRESH_MS)
    window.addEventListener('focus', this.refresh)
  }

  /** Follows the state of a pull request until the answer is called. */
  readonly follow = (url: string): (() => void) => {
    this.#inSight.set(url, (this.#inSight.get(url) ?? 0) + 1)
    if (this.getSnapshot().statuses[url] === undefined) this.refresh()
    return () => {
      const others = (this.#inSight.get(url) ?? 1) - 1
      if (others > 0) this.#inSight.set(url, others)
      else this.#inSight.delete(url)
    }
  }

  /** Another login sees other ones. */
  readonly readAnew = (): void => {
    this.replace({ ...this.getSnapshot(), statuses: {} })
    this.refresh()
  }

  /** Many rows come into sight at once, and ask together. */
  readonly refresh = (): void => {
    if (this.#isPlanned || this.#inSight.size === 0) return
    this.#isPlanned = true
    setTimeout(() => {
      this.#isPlanned = false
      void this.#readStatuses()
    })
  }

  async #readList(): Promise<void> {
    try {
      const all = await this.#bridge.pullRequests.list()
      const before = this.getSnapshot()
      // Only the rows of sessions that name other ones now are drawn again.
      const bySession = Object.fromEntries(
        [...groupBy(all, ({ sessionId }) => sessionId)].map(([sessionId, found]) => {
          const known = before.bySession[sessionId]
          return [sessionId, JSON.stringify(known) === JSON.stringify(found) ? (known ?? found) : found]
        }),
      )
      this.replace({ ...before, bySession })
    } catch (failure) {
      log.warn('the pull requests of the sessions could not be read', failure)
    }
  }

  async #readStatuses(): Promise<void> {
    const urls = [...this.#inSight.keys()]
    try {
      for (let from = 0; from < urls.length; from += MOST_AT_ONCE) {
        const found = await this.#bridge.pullRequests.statuses(urls.slice(from, from + MOST_AT_ONCE))
        const before = this.getSnapshot()
        this.replace({ ...before, statuses: { ...before.statuses, ...found } })
      }
    } catch (failure) {
      log.warn('the state of pull requests could not be read', failure)
    }
  }
}

export const pullRequests = new PullRequestStore(hostBridge)
