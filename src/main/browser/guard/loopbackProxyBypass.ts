import { hasEnvProxy, isLoopbackHostname, noProxyMatches } from '../../foundation/network'

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']
const NAMES = ['NO_PROXY', 'no_proxy'] as const

type Environment = Record<string, string | undefined>
interface Change {
  readonly name: (typeof NAMES)[number]
  readonly before: string | undefined
  readonly applied: string
}

/**
 * Keeps requests to a browser on this computer away from the proxy of the environment while anybody drives one. There is
 * one for the process, whose variables it changes.
 */
export class LoopbackProxyBypassLease {
  #leaseCount = 0
  #snapshot: readonly Change[] = []

  constructor(private readonly env: Environment = process.env) {}

  /** The answer gives it back; nothing where it isn't needed. */
  acquire(address: string): (() => void) | undefined {
    const url = URL.parse(address)
    if (!url || !isLoopbackHostname(url.hostname) || !hasEnvProxy(this.env)) return undefined
    if (this.#leaseCount === 0) this.#apply()
    this.#leaseCount++
    let isHeld = true
    return () => {
      if (isHeld) this.release()
      isHeld = false
    }
  }

  release(): void {
    this.#leaseCount = Math.max(0, this.#leaseCount - 1)
    if (this.#leaseCount > 0) return
    for (const { name, before, applied } of this.#snapshot) {
      if (this.env[name] !== applied) continue // somebody else has changed it meanwhile
      if (before === undefined) delete this.env[name]
      else this.env[name] = before
    }
    this.#snapshot = []
  }

  #apply(): void {
    const [upper, lower] = NAMES.map((name) => this.env[name])
    const lists = [upper ?? lower ?? '', lower ?? upper ?? '']
    const covers = (list: string) => LOOPBACK.every((host) => noProxyMatches(list, host, 0))
    if (lists.every(covers)) return
    this.#snapshot = NAMES.map((name, index) => {
      const applied = [lists[index], ...LOOPBACK].filter(Boolean).join(',')
      return { name, before: this.env[name], applied }
    })
    for (const { name, applied } of this.#snapshot) this.env[name] = applied
  }
}
