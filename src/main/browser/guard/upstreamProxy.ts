import { type LookupAll, matchesHostname, normalizeHostname, resolvePinnedHostname } from '../../foundation/addresses'
import { errorText } from '../../foundation/errorCode'
import { parseOutboundProxyUrl } from '../../foundation/network'

/** How a managed browser reaches the web. The address of a proxy can hold its password: log `redactBrowserProxyText` of it. */
export type BrowserProxy =
  | { readonly mode: 'direct' }
  | { readonly mode: 'proxied'; readonly server: string; readonly allowedHostnames?: readonly string[] }

const MAX_NAME = 253
const MAX_LABEL = 63
const REFUSAL_MS = 60_000
const MAX_REFUSALS = 1000

export function parseBrowserProxyServer(
  proxyServer: string | undefined,
  allowedHostnames: readonly string[] = [],
): BrowserProxy {
  const address = proxyServer?.trim() ?? ''
  if (!address || /^direct(?::\/\/)?$/i.test(address)) return { mode: 'direct' }
  const proxy = parseOutboundProxyUrl(address)
  if (!proxy) throw new Error('the proxy of the browser must have an http, https or socks5 address')
  const names = [...new Set(allowedHostnames.map(normalizeAllowedHostname))]
  return {
    mode: 'proxied',
    server: proxy.url.href.replace(/\/$/, ''),
    ...(names.length && { allowedHostnames: names }),
  }
}

/** An entry of the list of hosts that may be reached through a proxy. */
export function normalizeAllowedHostname(entry: string): string {
  const refuse = (reason: string): never => {
    throw new Error(`allowed hostnames ${reason}`)
  }
  const whole = entry.trim().toLowerCase()
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (!whole || /[\s\x00-\x1f\x7f]/.test(whole)) refuse('must be non-empty DNS names without whitespace')
  const name = whole.replace(/^\*\./, '')
  if (!name || name === 'localhost' || name.endsWith('.localhost')) refuse('must be public DNS names')
  if (name.length > MAX_NAME) refuse(`must be at most ${MAX_NAME} characters`)
  const labels = name.split('.')
  if (labels.includes('')) refuse('must not contain empty DNS labels')
  if (labels.some((label) => label.length > MAX_LABEL)) refuse(`labels must be at most ${MAX_LABEL} characters`)
  if (!labels.every((label) => /^[a-z\d](?:[a-z\d-]*[a-z\d])?$/.test(label))) {
    refuse('labels must contain only letters, digits, and non-edge hyphens')
  }
  const url = URL.parse(`https://${name}`) ?? refuse('must be valid DNS names')
  if (url.href !== `https://${name}/`) refuse('must not include a scheme, port, path, or credentials')
  if (labels.length < 2 || /^[\d.]+$/.test(name) || /\.(?:local|internal)$/.test(name)) {
    refuse('must be public DNS names, not IP or local-network targets')
  }
  return whole
}

interface Surroundings {
  readonly now?: () => number
  readonly lookupFn?: LookupAll
}

/** Says which addresses a browser may reach through its proxy, and remembers refusals for a while. */
export function createProxyAdmission({ now = Date.now, lookupFn }: Surroundings = {}) {
  const refusedUntil = new Map<string, number>()
  return async function isUrlAllowedThroughProxy(address: string, proxy: BrowserProxy): Promise<boolean> {
    const hostname = normalizeHostname(URL.parse(address)?.hostname ?? '')
    if (proxy.mode !== 'proxied') return true
    const { allowedHostnames } = proxy
    if (!hostname || (allowedHostnames && !allowedHostnames.some((name) => matchesHostname(name, hostname))))
      return false
    if ((refusedUntil.get(hostname) ?? 0) > now()) return false
    refusedUntil.delete(hostname)
    try {
      const policy = { allowRfc2544BenchmarkRange: true }
      await resolvePinnedHostname(hostname, { policy, ...(lookupFn && { lookupFn }) })
      return true
    } catch {
      const [oldest] = refusedUntil.keys()
      if (refusedUntil.size >= MAX_REFUSALS && oldest !== undefined) refusedUntil.delete(oldest)
      refusedUntil.set(hostname, now() + REFUSAL_MS)
      return false
    }
  }
}

/** Without the name and the password of a proxy. */
export function redactBrowserProxyText(told: unknown): string {
  const text = typeof told === 'string' ? told : errorText(told)
  return text.replace(/(:\/\/)[^\s/]{1,2000}@/g, '$1***@')
}
