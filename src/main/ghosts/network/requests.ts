import { isNamedHost } from '@marnu/maker-shared/ghosts/hosts'
import {
  fetchSingleHopWithSsrFGuard,
  type LookupAll,
  lookupAll,
  resolvePinnedHostname,
  SsrFBlockedError,
} from '../../foundation/addresses'
import { dropCredentials } from '../../foundation/credentialHeaders'
import { errorCode } from '../../foundation/errorCode'
import type { Network } from '../../foundation/network'
import { MAX_REDIRECTS } from './limits'

/** Some proxies answer for every name with an address of this range. A certificate proves who is behind it. */
const POLICY = { allowRfc2544BenchmarkRange: true }
/** Where a proxy leads to the web, this computer needn't know any name. */
const LOOKUP_PATIENCE_MS = 1000
const BODY_HEADERS = ['content-type', 'content-length', 'content-encoding', 'content-language', 'content-location']

export type RequestRefusal = 'HOST_NOT_ALLOWED' | 'PRIVATE_ADDRESS' | 'TOO_MANY_REDIRECTS' | 'UNREACHABLE'

/** Its message says nothing of what was sent. */
export class GhostRequestError extends Error {
  override readonly name = 'GhostRequestError'
  readonly code: RequestRefusal

  constructor(code: RequestRefusal, message: string) {
    super(message)
    this.code = code
  }
}

export interface GhostRequest {
  readonly url: string
  readonly method?: string
  readonly headers?: Headers
  /** Headers that only the first server may see, beside those that always are for one. */
  readonly secretHeaders?: readonly string[]
  readonly body?: string | Uint8Array | undefined
  /** As the manifest names them. */
  readonly hosts: readonly string[]
  /** Named by the user, who may mean a server of his own network. */
  readonly ownHosts?: readonly string[]
  readonly signal: AbortSignal
}

export interface GhostAnswer {
  readonly response: Response
  readonly url: string
  /** Ends the connection: the body has to be read by then. */
  release(): Promise<void>
}

export type AskNamedHost = (request: GhostRequest) => Promise<GhostAnswer>

/**
 * The one way by which plug-ins, and logins for them, reach the web: encrypted, at the usual port, to hosts that were named,
 * also after each redirect.
 */
export function createNamedHostRequests(
  { fetch, resolveProxy, pinnedDispatcher }: Pick<Network, 'fetch' | 'resolveProxy' | 'pinnedDispatcher'>,
  lookupFn: LookupAll = lookupAll,
): AskNamedHost {
  async function hop(
    url: URL,
    init: RequestInit,
    { ownHosts, signal }: GhostRequest,
  ): Promise<Omit<GhostAnswer, 'url'>> {
    const isOwn = isNamedHost(url.hostname, ownHosts)
    const policy = { ...POLICY, ...(isOwn && { allowedHostnames: [url.hostname] }) }
    if (await resolveProxy(url.href, signal)) {
      await refusePrivate(url.hostname, policy, lookupFn)
      return {
        response: await fetch(url.href, { ...init, signal, redirect: 'manual' }),
        release: async () => undefined,
      }
    }
    return fetchSingleHopWithSsrFGuard({
      ...{ url: url.href, init, signal, policy, lookupFn, requireHttps: true, auditContext: 'plug-in' },
      dispatcherFactory: ({ pinned }) => pinnedDispatcher(pinned),
    })
  }

  return async (request) => {
    const { hosts, ownHosts = [], secretHeaders = [], signal } = request
    let { method = 'GET', headers = new Headers(), body } = request
    let url = requireNamedHost(request.url, [...hosts, ...ownHosts])
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      const init = { method, headers, ...(body !== undefined && { body: body as NonNullable<RequestInit['body']> }) }
      const { response, release } = await hop(url, init, request).catch((error) => {
        signal.throwIfAborted()
        throw explain(error, url.hostname)
      })
      const location = response.headers.get('location')
      if (!location || ![301, 302, 303, 307, 308].includes(response.status)) {
        return { response, url: url.href, release }
      }
      await response.body?.cancel()
      await release()
      const next = requireNamedHost(URL.parse(location, url.href)?.href ?? '', [...hosts, ...ownHosts])
      if (next.origin !== url.origin) {
        headers = dropCredentials(headers)
        for (const name of secretHeaders) headers.delete(name)
      }
      if (response.status < 307 && method !== 'GET' && method !== 'HEAD') {
        method = 'GET'
        body = undefined
        for (const name of BODY_HEADERS) headers.delete(name)
      }
      url = next
    }
    throw new GhostRequestError('TOO_MANY_REDIRECTS', `more than ${MAX_REDIRECTS} redirects`)
  }
}

function requireNamedHost(address: string, named: readonly string[]): URL {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) {
    throw new GhostRequestError('HOST_NOT_ALLOWED', 'only https addresses without a port, a user name or a password')
  }
  if (!isNamedHost(url.hostname, named)) {
    throw new GhostRequestError('HOST_NOT_ALLOWED', `${url.hostname} is not among the hosts that the plug-in has named`)
  }
  return url
}

/** The proxy resolves the name for itself. Where this computer knows it as well, it must not be one of its own network. */
async function refusePrivate(hostname: string, policy: object, lookupFn: LookupAll): Promise<void> {
  const late = new Promise<never>((_, reject) => setTimeout(reject, LOOKUP_PATIENCE_MS).unref())
  const patient: LookupAll = (name) => Promise.race([lookupFn(name), late])
  late.catch(() => {}) // Also where the name needs no look.
  await resolvePinnedHostname(hostname, { policy, lookupFn: patient }).catch((error) => {
    if (error instanceof SsrFBlockedError) throw error
  })
}

function explain(error: unknown, hostname: string): unknown {
  if (error instanceof SsrFBlockedError) {
    return new GhostRequestError('PRIVATE_ADDRESS', `${hostname} belongs to this computer or its network`)
  }
  const reason = errorCode((error as Error).cause) ?? errorCode(error)
  return new GhostRequestError('UNREACHABLE', `${hostname} can't be reached${reason ? ` (${reason})` : ''}`)
}
