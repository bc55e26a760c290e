/*
 * Sends a request and, when asked to follow, repeats it for each redirect until a response is
 * final. Method, body, headers and address are the state of the loop: every hop adjusts them for
 * the next one. Anything that can't be followed is thrown as a TypeError with a cause, as fetch
 * itself does.
 */
import type { Dispatcher } from 'undici'
import * as undici from 'undici'
import { CREDENTIAL_HEADERS } from '../credentialHeaders'

const MAX_REDIRECTS = 20
const BODY_HEADERS = ['content-type', 'content-length', 'content-encoding', 'content-language', 'content-location']

export type DispatcherForUrl = (url: URL, signal?: AbortSignal | null) => Promise<Dispatcher>

/**
 * A fetch that finds the way to every address by itself. Redirects are followed here and not by the client, since each
 * hop can need another proxy, or none.
 */
export function createOutboundFetch(dispatcherFor: DispatcherForUrl): typeof globalThis.fetch {
  return (async (input: string | URL | Request, given?: RequestInit) => {
    const { address, init } = takeApart(input, given)
    // A copy, so the deletions during redirects don't reach the caller's headers.
    const headers = new undici.Headers(init.headers as undici.HeadersInit)
    let url = new URL(address)
    let { method = 'GET', body } = init
    const follow = (init.redirect ?? 'follow') === 'follow'

    for (let hop = 0; ; hop++) {
      init.signal?.throwIfAborted()
      const response = await undici.fetch(url, {
        ...(init as undici.RequestInit),
        method,
        headers,
        body: adopt(body),
        ...(isStream(body) && { duplex: 'half' as const }),
        redirect: follow ? 'manual' : init.redirect,
        dispatcher: await dispatcherFor(url, init.signal),
      })
      const location = response.headers.get('location')
      if (!follow || !location || ![301, 302, 303, 307, 308].includes(response.status)) return response
      await response.body?.cancel()
      // Hop 0 is the first request, so twenty redirects are followed and the answer to the
      // twentieth may not be another one.
      if (hop === MAX_REDIRECTS) throw new TypeError('fetch failed', { cause: new Error('redirect count exceeded') })

      const next = new URL(location, url)
      if (!/^https?:$/.test(next.protocol)) {
        throw new TypeError('fetch failed', { cause: new Error('URL scheme must be a HTTP(S) scheme') })
      }
      if (turnsIntoGet(response.status, method)) {
        method = 'GET'
        body = null
        // These headers describe a body that is no longer sent; a leftover content-length would
        // contradict the empty request.
        for (const name of BODY_HEADERS) headers.delete(name)
      } else if (isStream(body)) {
        // The first request has already consumed the stream, so a 307 or 308 has nothing left to
        // repeat.
        throw new TypeError('fetch failed', { cause: new Error('a streamed body cannot be sent again') })
      }
      // Once removed, the credentials stay away, even if a later hop returns to the first origin.
      if (next.origin !== url.origin) for (const name of CREDENTIAL_HEADERS) headers.delete(name)
      url = next
    }
  }) as unknown as typeof globalThis.fetch
}

function takeApart(input: string | URL | Request, init: RequestInit = {}): { address: string; init: RequestInit } {
  if (typeof input === 'string' || input instanceof URL) return { address: String(input), init }
  const { method, headers, body, redirect, signal } = input
  // Explicit options come last and so win over those of the request.
  return { address: input.url, init: { method, headers, body, redirect, signal, ...init } }
}

function turnsIntoGet(status: number, method: string): boolean {
  const verb = method.toUpperCase()
  // A 303 turns PUT into GET but leaves HEAD alone; a 301 or 302 changes only POST, so a PUT is
  // repeated with its body.
  return status === 303 ? verb !== 'GET' && verb !== 'HEAD' : (status === 301 || status === 302) && verb === 'POST'
}

/** The platform's own form is foreign to the client, which would send it as "[object FormData]". */
function adopt(body: RequestInit['body']): undici.BodyInit | null | undefined {
  if (!(body instanceof FormData)) return body as undici.BodyInit
  const form = new undici.FormData()
  for (const [name, value] of body) {
    if (typeof value === 'string') form.append(name, value)
    else form.append(name, value, value.name)
  }
  return form
}

function isStream(body: RequestInit['body']): boolean {
  return typeof body === 'object' && body !== null && Symbol.asyncIterator in body
}
