import type { SecureContext } from 'node:tls'
import { type RequestInit, type Response, fetch as undiciFetch } from 'undici'
import { createDispatcher } from './dispatchers'
import type { OutboundProxy } from './proxyAddress'
import { type LookupAll, resolvePinnedHostname } from './publicAddress'

/** What the user has approved for exactly one address. */
interface DownloadApproval {
  readonly targetUrl: string
  readonly allowHttp?: boolean
  readonly allowPrivateNetwork?: boolean
}

export interface GuardedFetchOptions {
  readonly approval?: DownloadApproval
  /** Runs right before the request is sent; its error stops it. */
  readonly beforeDispatch?: () => void | Promise<void>
}

export interface GuardedResponse {
  readonly response: Response
  /** Ends the connection. Call it when the body has been read or isn't wanted. */
  release(): Promise<void>
}

export interface GuardedFetchParts {
  readonly resolveProxyTarget: (url: URL, signal?: AbortSignal | null) => Promise<OutboundProxy | null>
  readonly trust: () => SecureContext
  readonly lookup?: LookupAll
}

/** One request to an address that came from outside. A redirect comes back unfollowed, since it needs its own test. */
export function createGuardedFetch({ resolveProxyTarget, trust, lookup }: GuardedFetchParts) {
  return async (
    address: string,
    init: RequestInit = {},
    { approval, beforeDispatch }: GuardedFetchOptions = {},
  ): Promise<GuardedResponse> => {
    const url = new URL(address)
    if (approval && approval.targetUrl !== url.href) throw new Error('Download approval target mismatch')
    const secure = url.protocol === 'https:'
    if (!secure && !(url.protocol === 'http:' && approval?.allowHttp))
      throw new Error('Only https addresses are allowed')

    const proxy = await resolveProxyTarget(url, init.signal)
    const { addresses } = await resolvePinnedHostname(url.hostname, approval?.allowPrivateNetwork, lookup)
    const dispatcher = createDispatcher({ proxy, secure, trust, pinned: addresses })
    try {
      await beforeDispatch?.()
      init.signal?.throwIfAborted()
      const response = await undiciFetch(url, { ...init, redirect: 'manual', dispatcher })
      return { response, release: () => dispatcher.destroy() }
    } catch (error) {
      await dispatcher.destroy()
      throw error
    }
  }
}
