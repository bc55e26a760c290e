import { createHook } from '@marnu/maker-shared/hook'
import type { Dispatcher } from 'undici'
import * as undici from 'undici'
import { dropCredentials } from '../credentialHeaders'
import { createLogger } from '../logger'
import { untilAborted } from '../untilAborted'
import { type LookupAll, type PinnedHost, resolvePinnedHostname } from './pinnedHost'
import type { SsrFPolicy } from './policy'

const MAX_REDIRECTS = 10

export interface GuardedFetchParams {
  readonly url: string
  readonly init?: RequestInit
  readonly signal?: AbortSignal
  readonly policy?: SsrFPolicy
  /** Stands in for the system's resolver. */
  readonly lookupFn?: LookupAll
  readonly requireHttps?: boolean
  /** Makes the connection in place of a direct one. It has to go to the addresses of `pinned`. */
  readonly dispatcherFactory?: (target: {
    readonly url: URL
    readonly pinned: PinnedHost
    readonly policy: SsrFPolicy | undefined
  }) => Dispatcher | Promise<Dispatcher>
  /** Right before each request. */
  readonly beforeDispatch?: () => void | Promise<void>
  readonly maxRedirects?: number
  /** Who asks, for the log. */
  readonly auditContext?: string
}

export interface GuardedResponse {
  readonly response: Response
  /** Ends the connection: the body has to be read by then. */
  release(): Promise<void>
}

/** What sends the requests. Whoever has to put something else in its place sets it here. */
export const httpClient = createHook<() => Pick<typeof undici, 'Agent' | 'fetch'>>(() => undici)

/** One request to a checked address. A redirect is an answer like any other. */
export async function fetchSingleHopWithSsrFGuard(params: GuardedFetchParams): Promise<GuardedResponse> {
  const { init = {}, signal, policy, lookupFn, dispatcherFactory, beforeDispatch, auditContext } = params
  signal?.throwIfAborted()
  const url = checkScheme(params.url, params.requireHttps)
  const resolving = resolvePinnedHostname(url.hostname, { policy, ...(lookupFn && { lookupFn }) })
  const pinned = await untilAborted(resolving, signal).catch((error) => {
    createLogger('addresses').warn('a request was not sent', { auditContext, host: url.hostname, error: String(error) })
    throw error
  })
  const { Agent, fetch } = httpClient.call()
  const dispatcher = dispatcherFactory
    ? await dispatcherFactory({ url, pinned, policy })
    : new Agent({ connect: { lookup: pinned.lookup as never } })
  try {
    signal?.throwIfAborted()
    if (beforeDispatch) await untilAborted(Promise.resolve(beforeDispatch()), signal)
    const response = await fetch(url, {
      ...(init as undici.RequestInit),
      ...(signal && { signal }),
      dispatcher,
      redirect: 'manual',
    })
    return { response: response as unknown as Response, release: () => dispatcher.destroy() }
  } catch (error) {
    await dispatcher.destroy()
    throw error
  }
}

/** Follows redirects, and checks each address on the way. */
export async function fetchWithSsrFGuard(
  params: GuardedFetchParams,
): Promise<GuardedResponse & { readonly finalUrl: string }> {
  const { maxRedirects = MAX_REDIRECTS } = params
  const opened: GuardedResponse[] = []
  const release = async () => {
    await Promise.all(opened.splice(0).map((hop) => hop.release()))
  }
  let { url, init = {} } = params
  const { origin } = checkScheme(url, params.requireHttps)
  try {
    for (let hop = 0; hop <= maxRedirects; hop++) {
      const answer = await fetchSingleHopWithSsrFGuard({ ...params, url, init })
      opened.push(answer)
      const { response } = answer
      const location = response.headers.get('location')
      if (response.status < 300 || response.status >= 400 || !location) return { response, finalUrl: url, release }
      await response.body?.cancel()
      url = new URL(location, url).href
      if (new URL(url).origin !== origin) init = { ...init, headers: dropCredentials(init.headers) }
    }
    throw new Error(`Too many redirects (>${maxRedirects})`)
  } catch (error) {
    await release()
    throw error
  }
}

function checkScheme(address: string, requireHttps = false): URL {
  const url = URL.parse(address)
  if (!url) throw new Error('Invalid URL: must be http or https')
  if (requireHttps && url.protocol !== 'https:') throw new Error('Invalid URL protocol: must use https')
  if (!/^https?:$/.test(url.protocol)) throw new Error('Invalid URL protocol: must be http or https')
  return url
}
