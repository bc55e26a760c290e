import type { UsageReport } from '@marnu/maker-shared/channels'
import type { Ruvex } from './ruvex'

const INTERVAL_MS = 30 * 60_000
const SHARED_TIME_KEY = 'marnu.analytics.engagedAt'
const LOCK = 'marnu.analytics.engagement'

type Tag = UsageReport['tag']

export interface EngagementOptions {
  /** Nothing where it can't start. */
  readonly start: () => Ruvex | undefined
  /** Whoever is signed in. */
  readonly readUserId: () => string | null
  /** Calls whenever the window is used, until the answer is called. Who only looks at it may have come back by chance. */
  readonly watchUse: (onUse: (isAtWork: boolean) => void) => () => void
  readonly log: { info(text: string): void; warn(text: string): void; error(text: string, error: unknown): void }
  /** Missing in some browsers. */
  readonly locks: Pick<LockManager, 'request'> | undefined
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>
  readonly now: () => number
}

/** Reports that the app is in use: now and then, once for all of its windows, and only while the user allows it. */
export function createEngagement(options: EngagementOptions) {
  const { start, log, locks, storage, now } = options
  let library: Ruvex | undefined
  let isActive = false
  let lastApplied: boolean | undefined
  let nextAllowed = 0
  let nextDay = 0
  let isAsking = false
  let isForced = false
  let lastUserDay: string | undefined
  let stopWatching = () => {}

  const mayAsk = (forced: boolean) => now() >= nextAllowed || (forced && now() >= nextDay)

  function arm(): void {
    stopWatching()
    if (isActive) stopWatching = options.watchUse(requestEngagementEvent)
  }

  function sendEngagementEvent(tag: Tag): void {
    const time = now()
    nextAllowed = time + INTERVAL_MS
    nextDay = startOfNextDay(time)
    if (tag === 'app_engaged') {
      const last = readSharedTime()
      if (last !== undefined && time - last < INTERVAL_MS && dayOf(last) === dayOf(time)) {
        nextAllowed = last + INTERVAL_MS
        return
      }
      noteSharedTime(time)
    }
    library?.pvEvent({ '#tag': tag })
    log.info(`active ${tag}`)
    const today = dayOf(time)
    if (options.readUserId() === null || lastUserDay === today) return
    lastUserDay = today
    library?.userEvent(tag, today)
  }

  function readSharedTime(): number | undefined {
    try {
      const time = Number(storage.getItem(SHARED_TIME_KEY) ?? Number.NaN)
      return Number.isFinite(time) ? time : undefined
    } catch {
      return undefined // Then the event is sent.
    }
  }

  function noteSharedTime(time: number): void {
    try {
      storage.setItem(SHARED_TIME_KEY, String(time))
    } catch {
      // The other windows may report the same once more.
    }
  }

  function engage(forced: boolean): void {
    if (isActive && mayAsk(forced)) sendEngagementEvent('app_engaged')
  }

  /** `forced`: a new day counts, though the last report was a moment before midnight. */
  function requestEngagementEvent(forced: boolean): void {
    if (!mayAsk(forced) || !library || !isActive) return
    if (isAsking) {
      isForced ||= forced
      return
    }
    if (!locks) {
      engage(forced)
      arm()
      return
    }
    isAsking = true
    isForced = forced
    const settle = () => {
      isAsking = false
      isForced = false
    }
    try {
      locks
        .request(LOCK, async () => engage(isForced))
        .catch(() => {
          log.warn('the engagement lock failed; the local throttle is used')
          engage(isForced)
        })
        .finally(() => {
          settle()
          arm()
        })
    } catch {
      settle()
      log.warn('the engagement lock is unavailable; the local throttle is used')
      engage(forced)
    }
  }

  function permit(): void {
    const isFirstTime = !library
    library ??= start()
    if (!library) return
    if (!isFirstTime) library.optInTracking()
    isActive = true
    lastApplied = true
    sendEngagementEvent('app_start')
    arm()
    if (!isFirstTime) log.info('reporting re-enabled (opt-in)')
  }

  function forbid(): void {
    isActive = false
    stopWatching()
    lastApplied = false
    if (!library) {
      log.info('reporting not allowed; Ruvex stays uninitialized')
      return
    }
    library.optOutTracking()
    lastUserDay = undefined
    log.info('reporting disabled (opt-out)')
  }

  return {
    requestEngagementEvent,
    /** With the user's permission at the start, and each time it changes. */
    applyAnalyticsPermission(isAllowed: boolean): void {
      if (isAllowed === isActive && isAllowed === lastApplied && (!isAllowed || library)) return
      try {
        if (isAllowed) permit()
        else forbid()
      } catch (error) {
        log.error('apply analytics permission failed; will retry on next change', error)
      }
    },
  }
}

/** The local date. */
function dayOf(time: number): string {
  const date = new Date(time)
  const two = (value: number) => String(value).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

function startOfNextDay(time: number): number {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1).getTime()
}
