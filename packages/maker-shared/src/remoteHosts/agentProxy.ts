import { isRecord } from '../records'
import { isPort } from './hosts'

/** How agents on a host reach the network. */
export type AgentProxy =
  /** By a proxy that this computer reaches, offered on a port of the host. */
  | {
      readonly enabled: true
      readonly mode: 'tunnel'
      readonly localHost: string
      readonly localPort: number
      readonly remotePort: number
    }
  /** By one that the host reaches itself. */
  | { readonly enabled: true; readonly mode: 'env'; readonly proxyUrl: string }

export interface AgentProxyTunnel {
  readonly phase: 'connecting' | 'active' | 'paused' | 'error'
  readonly remotePort?: number
  readonly lastError?: string
}

const PROXY_PROTOCOLS = ['http:', 'https:', 'socks5:', 'socks5h:']

/** "host:port" or "[host]:port"; undefined for what is neither. */
export function parseProxyAddress(
  address: string,
): { readonly localHost: string; readonly localPort: number } | undefined {
  const text = address.trim()
  const colon = text.lastIndexOf(':')
  const host = text.slice(0, Math.max(colon, 0)).trim()
  const localHost = host.startsWith('[') && host.endsWith(']') ? host.slice(1, -1) : host
  const localPort = parsePort(text.slice(colon + 1))
  return isProxyHost(localHost) && localPort !== undefined ? { localHost, localPort } : undefined
}

/** Digits alone, within what a port can be. */
export function parsePort(text: string): number | undefined {
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0
  return isPort(port) ? port : undefined
}

const isProxyHost = (host: string) => host.length > 0 && host.length < 256 && !/[\s'"]/.test(host)

/** The address in its usual form; undefined for what is no proxy's. A password in it would lie open in settings and logs. */
export function normalizeProxyUrl(text: string): string | undefined {
  const address = text.trim()
  const url = URL.canParse(address) ? new URL(address) : undefined
  const isProxy = url && PROXY_PROTOCOLS.includes(url.protocol) && url.hostname && !url.username && !url.password
  return isProxy && !/[\s'"]/.test(url.href) ? url.href.replace(/\/$/, '') : undefined
}

/** A preference as it was stored or sent; undefined for what is none. */
export function normalizeAgentProxy(value: unknown): AgentProxy | undefined {
  if (!isRecord(value) || value.enabled !== true) return undefined
  const { mode, localHost, localPort, remotePort, proxyUrl } = value
  if (mode === 'env') {
    const url = typeof proxyUrl === 'string' ? normalizeProxyUrl(proxyUrl) : undefined
    return url ? { enabled: true, mode, proxyUrl: url } : undefined
  }
  const isTunnel = mode === 'tunnel' && typeof localHost === 'string' && isProxyHost(localHost)
  if (!isTunnel || !isPort(Number(localPort)) || !isPort(Number(remotePort))) return undefined
  return { enabled: true, mode, localHost, localPort: Number(localPort), remotePort: Number(remotePort) }
}

/** What the settings' form holds. */
export interface AgentProxyForm {
  readonly agentProxyEnabled: boolean
  readonly agentProxyMode: AgentProxy['mode']
  readonly agentProxyAddr: string
  readonly agentProxyRemotePort: string
  readonly agentProxyUrl: string
}

type FormProblem = 'agentProxyAddrInvalid' | 'agentProxyRemotePortInvalid' | 'agentProxyUrlInvalid'

export function validateAgentProxyForm(
  form: AgentProxyForm,
):
  | { readonly ok: true; readonly agentProxy: AgentProxy | null }
  | { readonly ok: false; readonly problem: FormProblem } {
  if (!form.agentProxyEnabled) return { ok: true, agentProxy: null }
  if (form.agentProxyMode === 'env') {
    const proxyUrl = normalizeProxyUrl(form.agentProxyUrl)
    if (!proxyUrl) return { ok: false, problem: 'agentProxyUrlInvalid' }
    return { ok: true, agentProxy: { enabled: true, mode: 'env', proxyUrl } }
  }
  const address = parseProxyAddress(form.agentProxyAddr)
  const remotePort = parsePort(form.agentProxyRemotePort.trim())
  if (!address) return { ok: false, problem: 'agentProxyAddrInvalid' }
  if (!remotePort) return { ok: false, problem: 'agentProxyRemotePortInvalid' }
  return { ok: true, agentProxy: { enabled: true, mode: 'tunnel', ...address, remotePort } }
}
