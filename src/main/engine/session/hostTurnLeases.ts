/** Host-owned work on the current turn. The session is not retired while any is left. */
export class HostTurnLeases {
  readonly #leases = new Map<Promise<void>, readonly string[]>()
  readonly #onReleased: () => void

  constructor(onReleased: () => void) {
    this.#onReleased = onReleased
  }

  get size(): number {
    return this.#leases.size
  }

  /** `unsafeModes`: permission modes that must not begin while this work lasts. The answer ends the lease. */
  take(unsafeModes: readonly string[] = []): () => void {
    let settle = () => {}
    const lease = new Promise<void>((resolve) => {
      settle = resolve
    })
    this.#leases.set(lease, unsafeModes)
    return () => {
      if (!this.#leases.delete(lease)) return
      settle()
      this.#onReleased()
    }
  }

  forbids(mode: string): boolean {
    return [...this.#leases.values()].some((unsafeModes) => unsafeModes.includes(mode))
  }

  /** Also waits for leases that are taken meanwhile. */
  async allReleased(): Promise<void> {
    while (this.#leases.size) await Promise.all(this.#leases.keys())
  }
}
