/*
 * Keeps the spending totals of the sessions that are in sight and hands them to components through
 * a hook. Following a session for the first time, or a change reported for one in sight, puts its
 * id in a set; a single timer then empties that set and reads the totals in batches, grouped by
 * the bridge of each session. Answers are merged into the state, from which the hook picks one
 * session's total.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import { useEffect } from 'react'
import { type SpendingTotal, totalOf } from '../common/money'
import { bridgeOf, listenToSessions, type SessionBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { onOwnerChange } from './appSession'

const log = createPageLogger('renderer/session-spending')
const NOTHING = totalOf([])
const MOST_AT_ONCE = 500

/** What sessions have used until now. Many rows come into sight at once, and ask together. */
class SessionSpendingStore extends Store<Readonly<Record<string, SpendingTotal>>> {
  readonly #inSight = new Map<string, number>()
  /** Those whose total is not known, or not any more. */
  readonly #wanted = new Set<string>()
  #isListening = false
  #isPlanned = false

  constructor() {
    super({})
  }

  /** Follows the total of a session until the answer is called. */
  readonly follow = (sessionId: string): (() => void) => {
    this.#listen()
    const before = this.#inSight.get(sessionId) ?? 0
    this.#inSight.set(sessionId, before + 1)
    // Only the first follower asks. A session that comes back into sight is asked for again even
    // if a total is stored, because changes were ignored while nobody followed it.
    if (!before) this.#want(sessionId)
    return () => {
      const others = (this.#inSight.get(sessionId) ?? 1) - 1
      if (others > 0) this.#inSight.set(sessionId, others)
      else this.#inSight.delete(sessionId)
    }
  }

  readonly forget = (): void => {
    this.#wanted.clear()
    this.replace({})
  }

  #listen(): void {
    if (this.#isListening) return
    this.#isListening = true
    listenToSessions(({ spending }) =>
      spending.onChanged(({ sessionId }) => {
        if (sessionId && this.#inSight.has(sessionId)) this.#want(sessionId)
      }),
    )
  }

  #want(sessionId: string): void {
    this.#wanted.add(sessionId)
    if (this.#isPlanned) return
    this.#isPlanned = true
    setTimeout(() => {
      // Cleared before the reading starts, so that a change reported during a read plans another
      // round.
      this.#isPlanned = false
      // A session may have left the sight again before the timer fires. Of those that remain, 1200
      // on one bridge would go out as 500, 500 and 200.
      const wanted = [...this.#wanted].filter((id) => this.#inSight.has(id))
      this.#wanted.clear()
      for (const [bridge, ids] of groupBy(wanted, bridgeOf)) {
        for (let from = 0; from < ids.length; from += MOST_AT_ONCE) {
          void this.#read(bridge, ids.slice(from, from + MOST_AT_ONCE))
        }
      }
    })
  }

  async #read({ spending }: SessionBridge, ids: readonly string[]): Promise<void> {
    try {
      const sums = groupBy(await spending.readSessions(ids), ({ sessionId }) => sessionId)
      // Goes by the ids that were asked for, not by the answer, so a session without records gets
      // an empty total in place of an older one.
      const totals = ids.map((id) => [id, totalOf(sums.get(id) ?? [])] as const)
      // The state is taken after the await, so batches that finished in the meantime keep their
      // totals.
      this.replace({ ...this.getSnapshot(), ...Object.fromEntries(totals) })
    } catch (failure) {
      log.warn('what sessions have used could not be read', String(failure))
    }
  }
}

const sessionSpending = new SessionSpendingStore()

onOwnerChange(sessionSpending.forget)

/** Nothing for a session that has used nothing, or that nobody has read yet. */
export function useSessionSpending(sessionId: string): SpendingTotal {
  useEffect(() => (sessionId ? sessionSpending.follow(sessionId) : undefined), [sessionId])
  return useStore(sessionSpending, (totals) => totals[sessionId] ?? NOTHING)
}
