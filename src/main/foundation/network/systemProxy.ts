import { BlockList, isIP } from 'node:net'
import { type DesktopProxies, readDesktopProxies } from './desktopProxies'
import { bareHost, isSecure, noProxyMatches, portOf } from './envProxy'
import { PROXY_SCRIPT } from './proxyScript'

/**
 * Answers which proxy the desktop's settings name for an address, as "PROXY host:port; SOCKS5 host:port; DIRECT".
 * Throws where the settings can't be followed, so that nobody takes the direct connection for the user's choice.
 */
export type SystemProxy = (url: URL) => Promise<string>

const FRESH_MS = 10_000

export function createSystemProxy(readSettings: () => Promise<DesktopProxies> = readDesktopProxies): SystemProxy {
  let cached: { readonly settings: Promise<DesktopProxies>; readonly until: number } | undefined
  return async (url) => {
    if (!cached || cached.until < Date.now()) cached = { settings: readSettings(), until: Date.now() + FRESH_MS }
    return decide(await cached.settings, url)
  }
}

function decide({ mode, http, https, socks, ignored = [] }: DesktopProxies, url: URL): string {
  if (mode === 'script') throw new Error(PROXY_SCRIPT)
  if (mode !== 'manual' || ignored.some((entry) => isReachedBy(entry, url))) return 'DIRECT'
  const proxy = isSecure(url) ? https : http
  return [proxy && `PROXY ${proxy}`, socks && `SOCKS5 ${socks}`, 'DIRECT'].filter(Boolean).join('; ')
}

function isReachedBy(entry: string, url: URL): boolean {
  const host = bareHost(url.hostname)
  if (entry === '<local>') return !/[.:]/.test(host)
  const [network = '', bits] = entry.split('/')
  if (bits !== undefined) return isInNetwork(host, network, Number(bits))
  const name = entry.replace(/^\*\./, '.')
  if (!name.includes('*')) return noProxyMatches(name, host, portOf(url))
  const pattern = name.split('*').map((part) => part.replace(/[^\w-]/g, '\\$&'))
  return new RegExp(`^${pattern.join('.*')}$`, 'i').test(host)
}

function isInNetwork(host: string, written: string, bits: number): boolean {
  // Some settings leave out the zeros, as in "169.254/16".
  const network = /^[\d.]+$/.test(written) ? [...written.split('.'), '0', '0', '0'].slice(0, 4).join('.') : written
  if (!isIP(host) || !isIP(network)) return false
  const networks = new BlockList()
  networks.addSubnet(network, bits, isIP(network) === 6 ? 'ipv6' : 'ipv4')
  return networks.check(host, isIP(host) === 6 ? 'ipv6' : 'ipv4')
}
