import type { Socket } from 'node:net'
import type { Dispatcher } from 'undici'
import type { PinnedHost } from '../addresses'
import { errorCode, errorText } from '../errorCode'
import { createLogger } from '../logger'
import { untilAborted } from '../untilAborted'
import { createTrust } from './certificates'
import { type ClientEndpointOptions, type ClientEndpoints, createClientEndpoints } from './clientEndpoints'
import type { DispatcherOptions } from './dispatchers'
import type { FetchTextResult } from './endpointManifest'
import { createEnvOutboundProxyResolver, type Environment, hasEnvProxy, isLoopbackHostname } from './envProxy'
import { type Decision, OutboundPaths } from './outboundPath'
import { type OutboundProxy, parseChromiumProxyResult, parseOutboundProxyUrl, redactProxy } from './proxyAddress'
import { PROXY_SCRIPT, ProxyScriptError } from './proxyScript'
import { createSystemProxy, type SystemProxy } from './systemProxy'

export type { ClientEndpointKey, ClientEndpointOptions, EndpointMap, Realm } from './clientEndpoints'
export { manifestAddress } from './endpointManifest'
export { bareHost, hasEnvProxy, isLoopbackHostname, noProxyMatches } from './envProxy'
export { parseOutboundProxyUrl, proxyCredentials, redactProxy } from './proxyAddress'
export { PROXY_SCRIPT_ADVICE, ProxyScriptError } from './proxyScript'
export { CONNECT_TIMEOUT_MS, openTunnel } from './tunnel'
export { describeUpstreamRequestFailure, UPSTREAM_LOOPBACK_REFUSED_CODE } from './upstreamFailure'

const SYSTEM_PROXY_RESOLVE_TIMEOUT_MS = 3000

export interface NetworkOptions extends ClientEndpointOptions {
  readonly env?: Environment
  readonly systemProxy?: SystemProxy
  /** PEM texts that are trusted beside the system's. */
  readonly extraCertificates?: readonly string[]
}

/**
 * The one way out of the host. It honours the proxy of the environment, else of the desktop; what can't be resolved goes
 * direct. Targets on this computer always do.
 */
export interface Network extends ClientEndpoints {
  readonly fetch: typeof globalThis.fetch
  /** The proxy's address for a target, with its credentials (`redactProxy` for logs), or null for a direct connection. */
  resolveProxy(url: string, signal?: AbortSignal | null): Promise<string | null>
  /** For requests that undici sends; also for direct ones, since it trusts the system's certificates. */
  dispatcherFor(url: string, options?: DispatcherOptions, signal?: AbortSignal | null): Promise<Dispatcher>
  /** A connection of its own to addresses that were looked at, with the same trust. Who gets it destroys it. */
  pinnedDispatcher(pinned: PinnedHost): Promise<Dispatcher>
  /** An open connection to the target's server, secured where its address wants that, for what undici doesn't speak. */
  connect(url: string, signal?: AbortSignal): Promise<Socket>
  /** The failure of a request, with what the user can do about it where the way out may be to blame. */
  explainFailure(url: string, failure: unknown): unknown
  dispose(): void
}

export function createNetwork(options: NetworkOptions): Network {
  const { env = process.env, systemProxy = createSystemProxy(), extraCertificates } = options
  const log = createLogger('network')
  const paths = new OutboundPaths(log)
  const trust = createTrust(extraCertificates)
  const envProxy = createEnvOutboundProxyResolver(env)

  async function decide(url: URL): Promise<Decision> {
    if (hasEnvProxy(env)) return { source: 'environment', proxy: envProxy(url.href) }
    try {
      const text = await inTime(systemProxy(url), SYSTEM_PROXY_RESOLVE_TIMEOUT_MS)
      const { url: proxy, skippedUnsupported } = parseChromiumProxyResult(text)
      return { source: 'system', proxy, skippedUnsupported }
    } catch (error) {
      paths.warnOnce('outbound proxy resolution failed — using direct connection', url.origin, {
        err: errorText(error),
      })
      return { source: 'system', proxy: null, unknownReason: errorText(error) }
    }
  }

  async function resolveProxy(url: URL, signal?: AbortSignal | null): Promise<string | null> {
    signal?.throwIfAborted()
    if (isLoopbackHostname(url.hostname)) return null
    const decision = await untilAborted(decide(url), signal ?? undefined)
    paths.record(url.origin, decision)
    return decision.proxy
  }

  async function resolveProxyTarget(url: URL, signal?: AbortSignal | null): Promise<OutboundProxy | null> {
    const raw = await resolveProxy(url, signal)
    const proxy = raw === null ? null : parseOutboundProxyUrl(raw)
    if (raw !== null && !proxy) paths.warnOnce('unsupported-proxy-scheme', url.origin, { proxy: redactProxy(raw) })
    return proxy
  }

  let loading: ReturnType<typeof loadClients> | undefined
  const loadClients = async () => {
    const { createClients } = await import('./clients')
    return createClients({ resolveProxyTarget, trust })
  }
  /** Loaded with the first request, since the window would have to wait for it. */
  const clients = () => {
    loading ??= loadClients()
    return loading
  }

  const explainFailure = (url: string, failure: unknown) =>
    paths.whyUnknown(url) === PROXY_SCRIPT ? new ProxyScriptError(failure) : failure

  const fetch: typeof globalThis.fetch = async (input, init) => {
    const client = await clients()
    try {
      return await client.fetch(input, init)
    } catch (error) {
      // Whoever ended the request looks for his own error.
      if (!(error instanceof TypeError)) throw error
      throw explainFailure(input instanceof Request ? input.url : String(input), error)
    }
  }

  return {
    ...createClientEndpoints(options, { fetchText: createFetchText(fetch), log }),
    fetch,
    resolveProxy: (url, signal) => resolveProxy(new URL(url), signal),
    dispatcherFor: async (url, dispatcherOptions, signal) =>
      (await clients()).dispatcherFor(new URL(url), dispatcherOptions, signal),
    pinnedDispatcher: async (pinned) => (await clients()).pinnedDispatcher(pinned),
    connect: async (url, signal) => (await clients()).connect(new URL(url), signal),

    explainFailure,
    dispose: () => void loading?.then((loaded) => loaded.destroy()),
  }
}

function createFetchText(fetch: typeof globalThis.fetch) {
  return async (url: string, timeoutMs: number): Promise<FetchTextResult> => {
    try {
      const response = await fetch(url, { signal: AbortSignal.timeout(timeoutMs) })
      if (response.status === 200) return { ok: true, text: await response.text() }
      await response.body?.cancel()
      return { ok: false, detail: `http-${response.status}` }
    } catch (error) {
      if ((error as Error).name === 'TimeoutError') return { ok: false, detail: `timeout-${timeoutMs}ms` }
      const cause = (error as Error).cause ?? error
      return { ok: false, detail: errorCode(cause) ?? 'network-error', raw: errorText(cause) }
    }
  }
}

function inTime<T>(work: Promise<T>, milliseconds: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const late = setTimeout(() => reject(new Error('resolution-timed-out')), milliseconds).unref()
    work.then(resolve, reject).finally(() => clearTimeout(late))
  })
}
