import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Readable } from '../../ui/useStore'

/** Of more than these the list shows that they work, but not what they ask. */
const MOST_WATCHED = 20

/**
 * Keeps an eye on the sessions that work on other computers, so that the list shows which of them wait for the user. Runs
 * until the answer is called.
 */
export function watchWorkElsewhere(
  elsewhere: Readable<readonly SessionRow[]>,
  watch: (sessionId: string) => () => void,
): () => void {
  const watched = new Map<string, () => void>()
  const look = () => {
    const working = elsewhere.getSnapshot().filter(isAtWork).slice(0, MOST_WATCHED)
    const ids = new Set(working.map(({ id }) => id))
    for (const [id, stop] of watched) {
      if (ids.has(id)) continue
      watched.delete(id)
      stop()
    }
    for (const id of ids) if (!watched.has(id)) watched.set(id, watch(id))
  }
  look()
  const stopLooking = elsewhere.subscribe(look)
  return () => {
    stopLooking()
    for (const stop of watched.values()) stop()
  }
}

const isAtWork = ({ turnStartedAt, turnEndedAt }: SessionRow) => (turnStartedAt ?? '') > (turnEndedAt ?? '')
