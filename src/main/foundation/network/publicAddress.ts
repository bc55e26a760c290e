import dns from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import { bareHost } from './envProxy'
import { ipv6Bytes } from './socks5'

/** A target that outside input may not lead us to: this computer, the local network, a cloud machine's own services. */
export class SsrFBlockedError extends Error {
  override readonly name = 'SsrFBlockedError'
}

export interface PinnedHost {
  readonly hostname: string
  readonly addresses: readonly string[]
}

export type LookupAll = (hostname: string) => Promise<readonly { readonly address: string }[]>

/**
 * Resolves a host once and tests every address. Connect to these addresses only: asked again, a resolver could answer
 * with a private one.
 */
export async function resolvePinnedHostname(
  hostname: string,
  allowPrivateNetwork = false,
  lookup: LookupAll = (host) => dns.lookup(host, { all: true }),
): Promise<PinnedHost> {
  const host = bareHost(hostname)
  const found = isIP(host) ? [{ address: host }] : await lookup(host)
  // IPv4 first: many networks announce IPv6 and don't carry it.
  const addresses = [...new Set(found.map(({ address }) => address))].sort((a, b) => isIP(a) - isIP(b))
  if (!addresses.length) throw new Error(`Unable to resolve hostname: ${host}`)
  if (!allowPrivateNetwork && !addresses.every(isPublicAddress)) {
    throw new SsrFBlockedError(`Blocked: ${host} is not a public address`)
  }
  return { hostname: host, addresses }
}

const SPECIAL_IPV4 = new BlockList()
for (const network of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]) {
  const [address = '', bits] = network.split('/')
  SPECIAL_IPV4.addSubnet(address, Number(bits), 'ipv4')
}

export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !SPECIAL_IPV4.check(address, 'ipv4')
  if (isIP(address) !== 6) return false
  const bytes = ipv6Bytes(address)
  const prefix = Buffer.from(bytes.slice(0, 12)).toString('hex')
  // IPv4 addresses in another form: mapped, and behind a translator.
  if (prefix === '00000000000000000000ffff' || prefix === '0064ff9b0000000000000000') {
    return isPublicAddress(bytes.slice(12).join('.'))
  }
  // Global unicast, less documentation addresses and the old tunnels, which can carry any IPv4 address.
  return /^[23]/.test(prefix) && !/^(2001(0[01]|0db8)|2002|3fff0)/.test(prefix)
}
