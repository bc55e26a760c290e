import { parseOutboundProxyUrl, proxyCredentials } from '../../foundation/network'
import { BrowserError } from './errors'
import type { ProxyCredentials } from './proxyPassword'

/** How the browser gets to the web. `args` hold no password. */
export interface Route {
  readonly mode: 'direct' | 'proxied'
  readonly args: readonly string[]
  readonly credentials?: ProxyCredentials
}

const SOCKS_PASSWORD =
  'The proxy wants a password, and browsers give none to SOCKS proxies: name an http proxy, or one without a password.'

/** `proxy`: the address that the app itself would use, with its password, or null for a direct connection. */
export function routeThrough(proxy: string | null, noProxy = ''): Route {
  if (proxy === null) return { mode: 'direct', args: [] }
  const parsed = parseOutboundProxyUrl(proxy)
  if (!parsed) throw new BrowserError(400, 'The browser can not use the proxy that the system names.')
  const credentials = proxyCredentials(parsed)
  if (credentials && parsed.kind === 'socks5') throw new BrowserError(400, SOCKS_PASSWORD)
  const scheme = parsed.kind === 'socks5' ? 'socks5:' : parsed.url.protocol
  const port = parsed.url.port || (scheme === 'https:' ? '443' : scheme === 'http:' ? '80' : '1080')
  const bypass = noProxy.split(',').flatMap((entry) => bypassRules(entry.trim()))
  return {
    mode: 'proxied',
    args: [
      `--proxy-server=${scheme}//${parsed.url.hostname}:${port}`,
      ...(bypass.length ? [`--proxy-bypass-list=${bypass.join(';')}`] : []),
    ],
    ...(credentials && { credentials }),
  }
}

/** A name there stands for all below it as well. */
function bypassRules(entry: string): readonly string[] {
  if (!/^[\w.:*[\]/-]+$/.test(entry)) return []
  const name = entry.replace(/^\*?\./, '')
  return /^[\d.:[\]/]+$/.test(name) || name === '*' ? [name] : [name, `*.${name}`]
}

export const isSameRoute = (a: Route, b: Route) => JSON.stringify(a) === JSON.stringify(b)
