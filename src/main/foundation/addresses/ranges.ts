import ipaddr from 'ipaddr.js'

/** Of the computer's own network, or never to be asked: there cloud servers hand out their keys to whoever asks. */
export type AddressKind = 'public' | 'private' | 'unique-local' | 'benchmark' | 'key-service'

const BENCHMARK = ipaddr.parseCIDR('198.18.0.0/15')
const KEY_SERVICE_V6 = 'fd00:ec2::254'
/** Ranges whose addresses hold one of IPv4, and the byte at which it begins. */
const EMBEDDING: Readonly<Record<string, number>> = { ipv4Mapped: 12, rfc6145: 12, rfc6052: 12, '6to4': 2 }

/** Text that is no address counts as private. */
export function kindOfAddress(text: string): AddressKind {
  const address = parseAddress(text)
  if (!address) return 'private'
  const range = address.range()
  if (address instanceof ipaddr.IPv6) {
    const start = isIpv4Compatible(address) ? 12 : EMBEDDING[range]
    if (start !== undefined)
      return kindOfAddress(
        address
          .toByteArray()
          .slice(start, start + 4)
          .join('.'),
      )
    if (address.toString() === KEY_SERVICE_V6) return 'key-service'
    if (range === 'uniqueLocal') return 'unique-local'
  } else {
    if (range === 'linkLocal') return 'key-service'
    if (address.match(BENCHMARK as [ipaddr.IPv4, number])) return 'benchmark'
  }
  return range === 'unicast' || range === 'as112' || range === 'as112v6' ? 'public' : 'private'
}

export const isIpAddress = (text: string): boolean => parseAddress(text) !== undefined

function parseAddress(text: string): ipaddr.IPv4 | ipaddr.IPv6 | undefined {
  return parseEmbeddedIpv4Ipv6(text) ?? (ipaddr.isValid(text) ? ipaddr.parse(text) : undefined)
}

/** `::10.1.2.3`, an old way of writing an address of IPv4. */
const isIpv4Compatible = (address: ipaddr.IPv6) =>
  address.parts.slice(0, 6).every((part) => part === 0) && address.parts[6] !== 0

/** An address of IPv6 that ends in dotted numbers. */
export function parseEmbeddedIpv4Ipv6(text: string): ipaddr.IPv6 | undefined {
  const found = /^(.*:)(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})(%[a-z\d]+)?$/i.exec(text)
  if (!found) return undefined
  const [, prefix, a, b, c, d, zone = ''] = found
  const numbers = [a, b, c, d].map(Number)
  if (numbers.some((number) => number > 255)) return undefined
  const [first = 0, second = 0, third = 0, fourth = 0] = numbers
  const groups = [first * 256 + second, third * 256 + fourth].map((group) => group.toString(16)).join(':')
  const whole = `${prefix}${groups}${zone}`
  return ipaddr.IPv6.isValid(whole) ? ipaddr.IPv6.parse(whole) : undefined
}
