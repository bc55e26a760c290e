/*
 * Resolves a name once, judges the addresses found by the policy, and hands back a lookup that
 * answers from just these. The name is judged first, then its addresses; a failure at either step
 * throws, so no PinnedHost comes into being. Whoever connects has to use its `lookup`, since
 * asking the system again could give addresses that were not judged. Each pinned lookup counts its
 * turns for itself.
 */
import dns from 'node:dns'
import { allowsAddress, checkHostname, normalizeHostname, SsrFBlockedError, type SsrFPolicy } from './policy'

export interface ResolvedAddress {
  readonly address: string
  readonly family: number
}

/** Answers all addresses of a name. */
export type LookupAll = (hostname: string) => Promise<readonly ResolvedAddress[]>

type Callback = (error: Error | null, address?: string | ResolvedAddress[], family?: number) => void
interface LookupOptions {
  readonly family?: number | 'IPv4' | 'IPv6'
  readonly all?: boolean
}
/** Called as `dns.lookup` is. */
export type Lookup = (hostname: string, options: LookupOptions | number | Callback, callback?: Callback) => void

/** A name with the addresses that were looked at, so that a second answer can't lead elsewhere. */
export interface PinnedHost {
  readonly hostname: string
  readonly addresses: readonly string[]
  readonly lookup: Lookup
}

export const lookupAll: LookupAll = (hostname) => dns.promises.lookup(hostname, { all: true })

export async function resolvePinnedHostname(
  given: string,
  { policy = {}, lookupFn = lookupAll }: { readonly policy?: SsrFPolicy; readonly lookupFn?: LookupAll } = {},
): Promise<PinnedHost> {
  const hostname = normalizeHostname(given)
  // Throws before the resolver is asked, so a refused name causes no query.
  const { isRelaxed } = checkHostname(hostname, policy)
  const found = await lookupFn(hostname).catch((error) => {
    throw new Error(`Unable to resolve hostname: ${hostname}`, { cause: error })
  })
  // A repeated address would otherwise get more turns than the others.
  const addresses = [...new Set(found.map(({ address }) => address))]
  if (!addresses.length) throw new Error(`Unable to resolve hostname: ${hostname}`)
  if (!addresses.every((address) => allowsAddress(address, policy, isRelaxed))) {
    throw new SsrFBlockedError(`Blocked: ${hostname} resolves to a private/internal/special-use IP address`)
  }
  return { hostname, addresses, lookup: createPinnedLookup({ hostname, addresses }) }
}

interface PinnedLookupOptions {
  readonly hostname: string
  readonly addresses: readonly string[]
  /** Answers for all other names. */
  readonly fallback?: Lookup
}

/** Answers only these addresses for the name, each in its turn. */
export function createPinnedLookup({ hostname, addresses, fallback = systemLookup }: PinnedLookupOptions): Lookup {
  if (!addresses.length) throw new Error(`Pinned lookup requires at least one address for ${hostname}`)
  const pinned = normalizeHostname(hostname)
  const all = addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))
  const ofFamily = (family: number) => all.filter((one) => one.family === family)
  // Where both families are present and none is asked for, only the IPv4 addresses are answered.
  const usual = ofFamily(4).length ? ofFamily(4) : all
  let turn = 0
  return (asked, optionsOrCallback, given) => {
    const callback = typeof optionsOrCallback === 'function' ? optionsOrCallback : given
    if (!callback) return
    if (normalizeHostname(asked) !== pinned) return fallback(asked, optionsOrCallback, given)
    const options = typeof optionsOrCallback === 'object' ? optionsOrCallback : {}
    const wanted = typeof optionsOrCallback === 'number' ? optionsOrCallback : familyOf(options.family)
    // Family 0 or none falls to the usual pool, and so does a family the name lacks: 6, asked of a
    // name with IPv4 addresses alone, gets those. The pool is therefore never empty, which the
    // remainder below relies on.
    const fitting = wanted === 4 || wanted === 6 ? ofFamily(wanted) : []
    const pool = fitting.length ? fitting : usual
    // A copy, so that a caller who changes the list can't change the pinned addresses. This way
    // uses up no turn.
    if (options.all) return callback(null, [...pool])
    // With two addresses, turns 0, 1 and 2 give the first, the second and the first again.
    const next = pool[turn++ % pool.length]
    callback(null, next?.address, next?.family)
  }
}

const familyOf = (family: LookupOptions['family']) => (family === 'IPv4' ? 4 : family === 'IPv6' ? 6 : family)

const systemLookup = dns.lookup as unknown as Lookup
