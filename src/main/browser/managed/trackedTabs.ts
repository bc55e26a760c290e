import { groupBy } from '@marnu/maker-shared/groupBy'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

const SWEEP_MS = 5 * 60_000
const IDLE_MS = 60 * 60_000
const MAX_TABS_PER_SESSION = 20
/** An agent's click is heard a moment later. */
const ECHO_MS = 2_000

interface TrackedTab {
  readonly sessionId: string
  readonly targetId: string
  readonly trackedAt: number
  lastUsedAt: number
  /** What an agent does there at the moment. */
  running: number
}

interface Limits {
  readonly now: number
  /** 0: tabs may rest for ever. */
  readonly idleMs: number
  /** 0: as many as there are. */
  readonly maxTabsPerSession: number
}

/** Those that have rested for too long, then the oldest of those that are too many. */
export function selectTrackedTabsToClose<Tab extends Pick<TrackedTab, 'lastUsedAt' | 'trackedAt'>>(
  tabs: readonly Tab[],
  { now, idleMs, maxTabsPerSession }: Limits,
): readonly Tab[] {
  const oldestFirst = tabs.toSorted((a, b) => a.lastUsedAt - b.lastUsedAt || a.trackedAt - b.trackedAt)
  const isIdle = ({ lastUsedAt }: Tab) => idleMs > 0 && now - lastUsedAt >= idleMs
  const rest = oldestFirst.filter((tab) => !isIdle(tab))
  const excess = maxTabsPerSession > 0 ? Math.max(0, rest.length - maxTabsPerSession) : 0
  return [...oldestFirst.filter(isIdle), ...rest.slice(0, excess)]
}

interface TrackedTabsOptions {
  readonly close: (sessionId: string, targetId: string) => Promise<unknown>
  readonly log: Logger
  readonly now?: () => number
}

/** The tabs that agents have opened and nobody else has used. They close when they are forgotten. */
export function createTrackedTabs({ close, log, now = Date.now }: TrackedTabsOptions) {
  const tracked = new Map<string, TrackedTab>()
  let timer: NodeJS.Timeout | undefined

  async function sweep(): Promise<void> {
    const limits = { now: now(), idleMs: IDLE_MS, maxTabsPerSession: MAX_TABS_PER_SESSION }
    for (const tabs of groupBy([...tracked.values()], ({ sessionId }) => sessionId).values()) {
      const atRest = tabs.filter(({ running }) => running === 0)
      for (const { sessionId, targetId } of selectTrackedTabsToClose(atRest, limits)) {
        tracked.delete(targetId)
        await close(sessionId, targetId).catch((error) =>
          log.warn(`failed to close tracked browser tab ${targetId}: ${errorText(error)}`),
        )
      }
    }
  }
  /** The next look comes when this one is over. */
  function schedule(): void {
    if (timer || tracked.size === 0) return
    timer = setTimeout(async () => {
      await sweep()
      timer = undefined
      schedule()
    }, SWEEP_MS).unref()
  }

  return {
    sweep,
    opened(sessionId: string, targetId: string): void {
      tracked.set(targetId, { sessionId, targetId, trackedAt: now(), lastUsedAt: now(), running: 0 })
      schedule()
    },
    /** An agent does something there. */
    async whileUsed<T>(targetId: string | undefined, work: () => Promise<T>): Promise<T> {
      const tab = targetId === undefined ? undefined : tracked.get(targetId)
      if (!tab) return work()
      tab.running++
      try {
        return await work()
      } finally {
        tab.running--
        tab.lastUsedAt = now()
      }
    },
    /** Somebody has used mouse or keys there. Where no agent did, it was the user, and the tab is his. */
    touched(targetId: string): void {
      const tab = tracked.get(targetId)
      if (tab && tab.running === 0 && now() - tab.lastUsedAt > ECHO_MS) tracked.delete(targetId)
    },
    forget: (targetId: string) => void tracked.delete(targetId),
    dispose() {
      clearTimeout(timer)
      tracked.clear()
    },
  }
}
