const IPC_THROTTLE_MS = 200

/** Makes a percentage that only rises, and that isn't sent too often. */
export class ProgressNormalizer {
  readonly #send: (percent: number) => void
  readonly #now: () => number
  #sent = 0
  #sentAt = 0

  constructor(send: (percent: number) => void, now: () => number = Date.now) {
    this.#send = send
    this.#now = now
  }

  handle(percent: number): void {
    const value = Math.min(100, Math.max(0, Math.round(percent)))
    if (value <= this.#sent || (value < 100 && this.#now() - this.#sentAt < IPC_THROTTLE_MS)) return
    this.#sent = value
    this.#sentAt = this.#now()
    this.#send(value)
  }
}
