import type { TurnDelivery, TurnEnd } from '@marnu/slack-hook-protocol/tasks'
import { HOOK_FEATURE_DELIVERY_ACKS } from '@marnu/slack-hook-protocol/values'
import { type Clock, systemClock } from '../../foundation/clock'
import type { Logger } from '../../foundation/types'
import type { RelayConnection } from './connection'

const MAX_PENDING_TURN_ENDS = 200
const TURN_DELIVERY_ACK_TIMEOUT_MS = 15_000
const TURN_DELIVERY_ACK_MAX_DELAY_MS = 2 * 60_000
/** Nobody in the chat waits for it any more. */
const DELIVERY_HORIZON_MS = 24 * 60 * 60_000

interface Pending {
  readonly end: TurnEnd
  readonly completedAt: number
  attempts: number
  cancelTimer: () => void
}

interface TurnEndsDeps {
  readonly connection: () => Pick<RelayConnection, 'send' | 'has'> | undefined
  /** The relay has it, or nobody will: the task is over. */
  readonly onOver: (requestId: string) => void
  readonly log: Logger
  readonly clock?: Clock
}

/** Tells the relay how turns ended, the same again until it has heard. */
export function createTurnEnds({ connection, onOver, log, clock = systemClock }: TurnEndsDeps) {
  const pending = new Map<string, Pending>()

  function forget(requestId: string): boolean {
    pending.get(requestId)?.cancelTimer()
    return pending.delete(requestId)
  }

  function send(requestId: string): void {
    const entry = pending.get(requestId)
    if (!entry) return
    entry.cancelTimer()
    if (clock.now() - entry.completedAt > DELIVERY_HORIZON_MS) {
      log.warn('the relay never heard how a turn ended', { requestId })
      forget(requestId)
      return void onOver(requestId)
    }
    const relay = connection()
    // It goes with the next connection.
    if (!relay?.send('turn.end', entry.end)) return
    if (!relay.has(HOOK_FEATURE_DELIVERY_ACKS)) {
      forget(requestId)
      return void onOver(requestId)
    }
    const delay = TURN_DELIVERY_ACK_TIMEOUT_MS * 2 ** Math.min(3, entry.attempts++)
    entry.cancelTimer = clock.setTimer(() => send(requestId), Math.min(delay, TURN_DELIVERY_ACK_MAX_DELAY_MS))
  }

  return {
    deliver(end: TurnEnd): void {
      const { requestId } = end
      forget(requestId)
      pending.set(requestId, { end, completedAt: clock.now(), attempts: 0, cancelTimer: () => {} })
      const [oldest] = pending.keys()
      if (pending.size > MAX_PENDING_TURN_ENDS && oldest !== undefined) {
        log.warn('too many ends of turns wait for the relay', { requestId: oldest })
        forget(oldest)
      }
      send(requestId)
    },
    /** Connected, for the first time or again: all that waits goes out, the oldest first. */
    sendAll(): void {
      for (const requestId of [...pending.keys()]) send(requestId)
    },
    note({ requestId, state, attempt, error }: TurnDelivery): void {
      if (state === 'failed') log.warn('the relay could not post an answer', { requestId, attempt, code: error?.code })
      else log.debug('the relay has an answer', { requestId, state, attempt })
      // Also "retrying": the relay goes on by itself.
      if (forget(requestId)) onOver(requestId)
    },
    dispose(): void {
      for (const { cancelTimer } of pending.values()) cancelTimer()
      pending.clear()
    },
  }
}
