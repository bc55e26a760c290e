import { isRecord } from '@marnu/maker-shared/records'
import { isIpAddress, kindOfAddress } from './ranges'

/** Which addresses may be asked. Absent or empty: public ones, of any host. */
export interface SsrFPolicy {
  readonly dangerouslyAllowPrivateNetwork?: boolean
  /** An older name for the same. */
  readonly allowPrivateNetwork?: boolean
  /** 198.18.0.0/15, in which some proxies answer for every name. */
  readonly allowRfc2544BenchmarkRange?: boolean
  /** fc00::/7 */
  readonly allowIpv6UniqueLocalRange?: boolean
  /** Hosts that may have private addresses. */
  readonly allowedHostnames?: readonly string[]
  /** Where there is one, no other host may be asked: names, and "*.name" for all below a name. */
  readonly hostnameAllowlist?: readonly string[]
}

export class SsrFBlockedError extends Error {
  override readonly name = 'SsrFBlockedError'
}

const FLAGS = ['allowRfc2544BenchmarkRange', 'allowIpv6UniqueLocalRange'] as const
const LISTS = ['allowedHostnames', 'hostnameAllowlist'] as const

/** The policy as a browser's configuration says it. */
export function normalizeBrowserSsrFPolicy({ ssrfPolicy }: { readonly ssrfPolicy?: unknown }): SsrFPolicy {
  const given = isRecord(ssrfPolicy) ? ssrfPolicy : {}
  const spellings = [given.dangerouslyAllowPrivateNetwork, given.allowPrivateNetwork].filter(isBoolean)
  const flags = FLAGS.flatMap((name) => (isBoolean(given[name]) ? [[name, given[name]] as const] : []))
  const lists = LISTS.flatMap((name) => {
    const names = hostnamesIn(given[name])
    return names.length ? [[name, names] as const] : []
  })
  return {
    ...(spellings.length && { dangerouslyAllowPrivateNetwork: spellings.includes(true) }),
    ...Object.fromEntries([...flags, ...lists]),
  }
}

const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean'

const hostnamesIn = (value: unknown): string[] =>
  Array.isArray(value)
    ? [...new Set(value.flatMap((entry) => (typeof entry === 'string' ? normalizeHostname(entry) : [])))].filter(
        Boolean,
      )
    : []

/** Without capitals, the brackets of IPv6 and the dot that ends a full name. */
export const normalizeHostname = (hostname: string): string =>
  hostname
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.$/, '')

const allowsPrivateNetwork = (policy: SsrFPolicy): boolean =>
  policy.dangerouslyAllowPrivateNetwork === true || policy.allowPrivateNetwork === true

/** Answers whether the host may have private addresses, and throws where it may not be asked at all. */
export function checkHostname(hostname: string, policy: SsrFPolicy): { readonly isRelaxed: boolean } {
  const { hostnameAllowlist, allowedHostnames = [] } = policy
  if (hostnameAllowlist?.length && !hostnameAllowlist.some((pattern) => matchesHostname(pattern, hostname))) {
    throw new SsrFBlockedError(`Blocked hostname (not in allowlist): ${hostname}`)
  }
  const isRelaxed =
    allowsPrivateNetwork(policy) || allowedHostnames.some((name) => normalizeHostname(name) === hostname)
  if (!isRelaxed && isLocalName(hostname)) {
    throw new SsrFBlockedError(`Blocked hostname or private/internal/special-use IP address: ${hostname}`)
  }
  return { isRelaxed }
}

/** Names that only ever mean this computer or its own network. */
const isLocalName = (hostname: string): boolean =>
  !isIpAddress(hostname) && /(?:^|\.)(?:localhost|local|internal|localdomain|home\.arpa)$/.test(hostname)

/** "*.example.com" covers what lies below that name, not the name itself. */
export function matchesHostname(pattern: string, hostname: string): boolean {
  const wanted = normalizeHostname(pattern)
  return wanted.startsWith('*.') ? hostname.endsWith(wanted.slice(1)) : wanted === hostname
}

/** Whether the policy lets this address be asked. Of a relaxed host everything may but what hands out keys. */
export function allowsAddress(address: string, policy: SsrFPolicy, isRelaxed: boolean): boolean {
  const kind = kindOfAddress(address)
  if (kind === 'key-service') return false
  if (kind === 'benchmark' && policy.allowRfc2544BenchmarkRange) return true
  if (kind === 'unique-local' && policy.allowIpv6UniqueLocalRange) return true
  return isRelaxed || kind === 'public'
}
