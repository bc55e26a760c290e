import type { Clock } from '../../foundation/clock'
import { STEER_DECISION_LIMIT_MS } from '../limits'

/** Messages on their way into the running turn. None outlives that turn for long, whatever its agent says. */
export class UnreadSteers {
  readonly #clock: Clock
  readonly #giveUps = new Set<(reason: Error) => void>()

  constructor(clock: Clock) {
    this.#clock = clock
  }

  /** The agent's answer, or the end of the turn or the session. */
  untilRead(read: Promise<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#giveUps.add(reject)
      read.then(resolve, reject).finally(() => this.#giveUps.delete(reject))
    })
  }

  endWithTurn(): void {
    const late = [...this.#giveUps]
    if (!late.length) return
    this.#clock.setTimer(() => {
      for (const giveUp of late)
        giveUp(new Error('The turn ended, and the agent did not say whether it read the message'))
    }, STEER_DECISION_LIMIT_MS)
  }

  end(reason: Error): void {
    for (const giveUp of this.#giveUps) giveUp(reason)
    this.#giveUps.clear()
  }
}
