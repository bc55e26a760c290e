import type { Clock } from '../../../foundation/clock'

/** Lets others wait for something to hold that may do so after any change. */
export class Changes {
  readonly #clock: Clock
  readonly #looks = new Set<() => void>()

  constructor(clock: Clock) {
    this.#clock = clock
  }

  note(): void {
    for (const look of [...this.#looks]) look()
  }

  /** False when it did not come to it in time. */
  until(holds: () => boolean, limitMs: number): Promise<boolean> {
    if (holds()) return Promise.resolve(true)
    return new Promise((resolve) => {
      const settle = (isSo: boolean) => {
        this.#looks.delete(look)
        cancel()
        resolve(isSo)
      }
      const look = () => holds() && settle(true)
      const cancel = this.#clock.setTimer(() => settle(false), limitMs)
      this.#looks.add(look)
    })
  }
}
