/*
 * Picks a proxy for an address from environment variables. The resolver works from narrow to wide:
 * an unparsable or loopback address gets null, then a matching no-proxy entry does, then the
 * variable for the scheme is tried before the one for all schemes. Variables are read at each
 * call, so a later change to the same object takes effect.
 */
import { isIP } from 'node:net'

const ENV_NO_PROXY_KEYS = ['no_proxy', 'NO_PROXY']
const ENV_HTTPS_KEYS = ['https_proxy', 'HTTPS_PROXY']
const ENV_HTTP_KEYS = ['http_proxy', 'HTTP_PROXY']
const ENV_ALL_KEYS = ['all_proxy', 'ALL_PROXY']

export type Environment = Readonly<Record<string, string | undefined>>

/** Gives the proxy that the environment names for an address, or null. */
export function createEnvOutboundProxyResolver(env: Environment = process.env): (url: string) => string | null {
  return (address) => {
    if (!URL.canParse(address)) return null
    const url = new URL(address)
    if (isLoopbackHostname(url.hostname)) return null
    const secure = isSecure(url)
    const noProxy = firstValue(env, ENV_NO_PROXY_KEYS)
    if (noProxy && noProxyMatches(noProxy, url.hostname, portOf(url))) return null
    return firstValue(env, secure ? ENV_HTTPS_KEYS : ENV_HTTP_KEYS) ?? firstValue(env, ENV_ALL_KEYS) ?? null
  }
}

/** True when the environment says anything about proxies; the system's settings then don't count. */
export function hasEnvProxy(env: Environment): boolean {
  return firstValue(env, [...ENV_HTTPS_KEYS, ...ENV_HTTP_KEYS, ...ENV_ALL_KEYS]) !== undefined
}

export function noProxyMatches(list: string, hostname: string, port: number): boolean {
  const host = bareHost(hostname)
  return list.split(',').some((part) => {
    const entry = part.trim().toLowerCase()
    if (entry === '*') return true
    const bracketed = entry.match(/^\[([^\]]*)\](?::(\d+))?$/)
    if (entry.startsWith('[') && !bracketed) return false
    // "[::1]:8080" gives the name "::1" and port 8080. A bare "::1" fits neither pattern, since
    // the second allows a single colon, so the whole entry becomes the name.
    const [, name = entry, entryPort] = bracketed ?? entry.match(/^([^:]*):(\d+)$/) ?? []
    if (entryPort !== undefined && Number(entryPort) !== port) return false
    const domain = name.replace(/^\./, '')
    // The added dot keeps "example.com" from matching "badexample.com". An empty entry, as after a
    // trailing comma, matches nothing.
    return domain !== '' && (host === domain || host.endsWith(`.${domain}`))
  })
}

export function isLoopbackHostname(hostname: string): boolean {
  const host = bareHost(hostname).replace(/\.$/, '')
  if (host === 'localhost' || host.endsWith('.localhost')) return true
  if (isIP(host) === 4) return host.startsWith('127.')
  return host === '::1' || /^::ffff:(127\.|7f[0-9a-f]{2}:)/.test(host)
}

/** Without the brackets of an IPv6 address. */
export function bareHost(hostname: string): string {
  return hostname.toLowerCase().replace(/^\[(.*)\]$/, '$1')
}

export const isSecure = (url: URL) => url.protocol === 'https:' || url.protocol === 'wss:'
export const portOf = (url: URL) => (url.port ? Number(url.port) : isSecure(url) ? 443 : 80)

function firstValue(env: Environment, keys: readonly string[]): string | undefined {
  // A blank variable counts as unset, so the next name is tried.
  return keys.map((key) => env[key]?.trim()).find(Boolean)
}
