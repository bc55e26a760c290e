import { isIpAddress, kindOfAddress, type LookupAll, lookupAll, normalizeHostname } from '../../foundation/addresses'

/**
 * "open": everybody may lead there, and "proxied" as well, where nobody here knows the real address. "private": this
 * computer or its network. "never": it hands out keys of cloud servers.
 */
export type Destination = 'open' | 'proxied' | 'private' | 'never'

/** A name that always means the web. */
const ANY_SITE = 'example.com'

/** Where a web address leads, by all that its name resolves to. */
export async function destinationOf(url: string, lookupFn: LookupAll = lookupAll): Promise<Destination> {
  const hostname = normalizeHostname(hostOf(url))
  if (/(?:^|\.)localhost$/.test(hostname)) return 'private'
  // A name that only a proxy knows resolves to nothing here, and the browser finds out by itself.
  const found = isIpAddress(hostname) ? [{ address: hostname }] : await lookupFn(hostname).catch(() => [])
  const kinds = new Set(found.map(({ address }) => kindOfAddress(address)))
  if (kinds.has('key-service')) return 'never'
  if (kinds.has('private') || kinds.has('unique-local')) return 'private'
  if (!kinds.has('benchmark')) return 'open'
  // Some proxies answer for every name with an address of their own.
  const others = await lookupFn(ANY_SITE).catch(() => [])
  return others.some(({ address }) => kindOfAddress(address) === 'benchmark') ? 'proxied' : 'private'
}

/** Whether the address names its place by a number, which can't come to mean another one. */
export const isNumber = (url: string): boolean => isIpAddress(normalizeHostname(hostOf(url)))

/** Also of a page that a script has made from nothing (`blob:https://…`). */
const hostOf = (url: string): string => {
  const { origin } = new URL(url)
  return URL.parse(origin)?.hostname ?? ''
}
