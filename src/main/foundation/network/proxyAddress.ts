/** A proxy that we can speak to. The address may hold credentials: show `redactProxy` of it. */
export interface OutboundProxy {
  readonly kind: 'http' | 'socks5'
  readonly url: URL
}

const KINDS: Readonly<Record<string, OutboundProxy['kind']>> = {
  'http:': 'http',
  'https:': 'http',
  'socks5:': 'socks5',
  'socks5h:': 'socks5',
  'socks:': 'socks5',
}

/** Proxy variables often hold just "host:port". Null for a kind of proxy that we can't use. */
export function parseOutboundProxyUrl(text: string): OutboundProxy | null {
  const address = text.trim()
  const full = /^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `http://${address}`
  if (!URL.canParse(full)) return null
  const url = new URL(full)
  const kind = KINDS[url.protocol]
  return kind && url.hostname ? { kind, url } : null
}

/** Fit for logs: kind, host and port. */
export function redactProxy(text: string): string {
  const proxy = parseOutboundProxyUrl(text)
  return proxy ? `${proxy.url.protocol}//${proxy.url.host}` : 'unsupported'
}

export function proxyCredentials({ url }: OutboundProxy): { username: string; password: string } | undefined {
  if (!url.username && !url.password) return undefined
  return { username: decode(url.username), password: decode(url.password) }
}

/** People write a plain "%" into a password, too. */
function decode(text: string): string {
  return text.replace(/(%[0-9a-f]{2})+/gi, (codes) => {
    try {
      return decodeURIComponent(codes)
    } catch {
      return codes
    }
  })
}

/** The value of a proxy-authorization header. */
export function basicProxyAuthorization(proxy: OutboundProxy): string | undefined {
  const credentials = proxyCredentials(proxy)
  if (!credentials) return undefined
  return `Basic ${Buffer.from(`${credentials.username}:${credentials.password}`).toString('base64')}`
}

export interface ProxyDecision {
  /** The proxy's address, or null for a direct connection. */
  readonly url: string | null
  /** True when entries were passed over that we can't use. */
  readonly skippedUnsupported: boolean
}

/** Reads a list like "PROXY host:port; SOCKS5 host:port; DIRECT". */
export function parseChromiumProxyResult(text: string): ProxyDecision {
  let socks: string | null = null
  let skippedUnsupported = false
  for (const entry of text.split(';')) {
    const [, type = '', host = ''] = entry.trim().match(/^(\S+)\s*(.*)$/s) ?? []
    const kind = type.toUpperCase()
    if (kind === 'DIRECT') break
    if (!host) continue
    if (kind === 'PROXY') return { url: `http://${host}`, skippedUnsupported }
    if (kind === 'SOCKS5') socks ??= `socks5://${host}`
    else skippedUnsupported = true
  }
  return { url: socks, skippedUnsupported }
}
