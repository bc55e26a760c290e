import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Readable } from '../../ui/useStore'

interface MissedEndsOptions {
  /** Those that changed last come first. */
  readonly list: Readable<{ readonly rows: readonly SessionRow[]; readonly isLoaded: boolean }>
  /** The end of the latest turn that a page has seen, as ISO text. It outlives the page. */
  readonly seenUntil: Readable<string> & { set(time: string): void }
  readonly onMissed: (sessionId: string) => void
}

/**
 * Reports the sessions whose turns have ended while no page was there: at night, say, with the window closed. Runs until the
 * answer is called.
 */
export function reportMissedEnds({ list, seenUntil, onMissed }: MissedEndsOptions): () => void {
  let isFirstLook = true
  const look = () => {
    const { rows, isLoaded } = list.getSnapshot()
    if (!isLoaded) return
    const known = seenUntil.getSnapshot()
    let latest = known
    for (const { id, updatedAt, turnEndedAt } of rows) {
      // The end of a turn changes its session: nothing newer follows.
      if (updatedAt <= known) break
      if (!turnEndedAt || turnEndedAt <= known) continue
      if (turnEndedAt > latest) latest = turnEndedAt
      // To a new user nothing is news.
      if (isFirstLook && known) onMissed(id)
    }
    isFirstLook = false
    if (latest !== known) seenUntil.set(latest)
  }
  look()
  return list.subscribe(look)
}
