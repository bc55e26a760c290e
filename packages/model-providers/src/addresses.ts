// Addresses of providers: what may be stored, joined and reached without a key.

export function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

/** Whether a host is this domain or lies below it. */
export function hostMatches(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`)
}

/** An http or https address without user name or password. */
export function parseProviderUrl(text: string): URL | null {
  const url = parseUrl(text)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null
}

/** Looks at the host as it was typed: the parser would turn "127.1" into a loopback address. */
export function isLoopbackProviderUrl(text: string | undefined): boolean {
  const url = text ? parseProviderUrl(text) : null
  const typed = /^https?:\/\/(\[[^\]]*\]|[^:/?#\\]*)/i.exec(text?.trim() ?? '')?.[1]?.toLowerCase()
  if (!url || !typed) return false
  return isLoopbackHost(typed) && isLoopbackHost(url.hostname)
}

/** Nobody on the way reads or changes what goes there: it is encrypted, or stays on this computer. */
export const isSafeUrl = (address: string): boolean =>
  parseProviderUrl(address)?.protocol === 'https:' || isLoopbackProviderUrl(address)

function isLoopbackHost(host: string): boolean {
  if (host === 'localhost' || host === '[::1]') return true
  const parts = host.split('.')
  return (
    parts.length === 4 && parts[0] === '127' && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)
  )
}

export function isProviderRequestPath(path: unknown): path is string {
  if (typeof path !== 'string' || path.length > 2048 || !/^\/(?!\/)/.test(path)) return false
  if (!/^[A-Za-z0-9\-._~%!$&'()*+,;=:@/?]*$/.test(path) || /%(?![0-9a-f]{2})/i.test(path)) return false
  const [pathname = ''] = path.split('?')
  if (/%2f|%5c/i.test(pathname)) return false
  return !pathname.split('/').some((segment) => /^\.{1,2}$/.test(segment.replace(/%2e/gi, '.')))
}

export function appendProviderRequestPath(baseUrl: string, path: string): string {
  if (!isProviderRequestPath(path)) throw new Error('invalid provider request path')
  const base = parseProviderUrl(baseUrl)
  if (!base) throw new Error('invalid provider base URL')
  const queryAt = path.indexOf('?')
  const pathname = queryAt < 0 ? path : path.slice(0, queryAt)
  const query = queryAt < 0 ? '' : path.slice(queryAt + 1)
  const queries = [base.search.slice(1), query].filter(Boolean).join('&')
  return `${base.origin}${withoutTrailingSlashes(base.pathname)}${pathname}${queries ? `?${queries}` : ''}`
}

export function withoutTrailingSlashes(text: string): string {
  let end = text.length
  while (text[end - 1] === '/') end--
  return text.slice(0, end)
}

/** Two spellings of one base address give the same text. */
export function normalizedUpstream(address: string): string {
  const url = parseUrl(address)
  return url ? `${url.origin}${withoutTrailingSlashes(url.pathname)}${url.search}` : withoutTrailingSlashes(address)
}
