import type { Logger } from '../types'
import { parseOutboundProxyUrl, redactProxy } from './proxyAddress'

/** Which way the last request to an origin went. */
interface OutboundPathEntry {
  readonly source: string
  readonly kind: 'proxy' | 'direct' | 'unsupported' | 'unknown'
  /** Why the way is unknown. */
  readonly reason?: string
  /** The proxy without its credentials. */
  readonly proxy?: string
}

export interface Decision {
  readonly source: string
  readonly proxy: string | null
  readonly unknownReason?: string
  readonly skippedUnsupported?: boolean
}

const SYSTEM_PROXY_CACHE_MAX_ENTRIES = 512

export class OutboundPaths {
  readonly #entries = new Map<string, OutboundPathEntry>()
  readonly #warned = new Set<string>()
  readonly #log: Logger
  constructor(log: Logger) {
    this.#log = log
  }

  record(upstream: string, decision: Decision): void {
    const before = this.#entries.get(upstream)
    const entry: OutboundPathEntry = { ...describe(decision), source: decision.source }
    if (!before && this.#entries.size >= SYSTEM_PROXY_CACHE_MAX_ENTRIES) this.#entries.clear()
    this.#entries.set(upstream, entry)
    if (before?.source === entry.source && before.kind === entry.kind && before.proxy === entry.proxy) return
    this.#log.info('outbound proxy resolved', { upstream, source: entry.source, proxy: entry.proxy ?? entry.kind })
  }

  /** Why nobody knows how the last request to this address was to go. */
  whyUnknown(url: string): string | undefined {
    return URL.canParse(url) ? this.#entries.get(new URL(url).origin)?.reason : undefined
  }

  /** Once for each origin. */
  warnOnce(kind: string, upstream: string, fields?: object): void {
    const key = `${kind} ${upstream}`
    if (this.#warned.has(key)) return
    if (this.#warned.size >= SYSTEM_PROXY_CACHE_MAX_ENTRIES) this.#warned.clear()
    this.#warned.add(key)
    this.#log.warn(kind, { upstream, ...fields })
  }
}

function describe({ proxy, unknownReason, skippedUnsupported }: Decision) {
  if (unknownReason) return { kind: 'unknown', reason: unknownReason } as const
  if (proxy && parseOutboundProxyUrl(proxy)) return { kind: 'proxy', proxy: redactProxy(proxy) } as const
  return { kind: proxy || skippedUnsupported ? 'unsupported' : 'direct' } as const
}
