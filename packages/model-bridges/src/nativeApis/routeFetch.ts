/*
 * Gives an adapter a fetch function that sends its request through the route's own one. Each call
 * is held to the route's origin, loses the adapter's credentials for the route's headers and may
 * have its JSON body rewritten. The answer comes back as a web Response with its status, but with
 * no headers beyond content type and retry time.
 */
import type { FetchFunction, JsonObject } from '../types'
import { parsedBody, type WebFetch } from './models'

const CREDENTIAL_HEADERS = ['authorization', 'x-api-key', 'x-goog-api-key', 'cookie']

export interface NativeRoute {
  readonly baseUrl: string
  readonly headers: Readonly<Record<string, string>>
  readonly fetch: FetchFunction
  readonly complete?: (body: JsonObject) => JsonObject
}

/** The way out for an adapter: to the address of its route only, and with that route's credentials. */
export function createRouteFetch({ baseUrl, headers: own, fetch, complete }: NativeRoute): WebFetch {
  const { origin } = new URL(baseUrl)
  return async (input, init) => {
    const address = String(input)
    // Scheme, host and port have to match; the path is the adapter's own affair.
    if (new URL(address).origin !== origin) throw new Error('the adapter left the address of its route')
    const headers = Object.fromEntries(new Headers(init?.headers))
    // The adapters are made with a placeholder key, which must not go out beside the route's
    // credential. Lower-case names below let the route's headers replace the adapter's.
    for (const name of CREDENTIAL_HEADERS) delete headers[name]
    for (const [name, value] of Object.entries(own)) headers[name.toLowerCase()] = value
    const body = complete ? JSON.stringify(complete(parsedBody(init?.body))) : String(init?.body)
    const answer = await fetch(address, {
      method: init?.method ?? 'POST',
      headers,
      body,
      signal: init?.signal ?? undefined,
    })
    const told = ['content-type', 'retry-after'].flatMap((name) => {
      const value = answer.headers.get(name)
      return value ? [[name, value] as const] : []
    })
    return new Response(answer.body ? toWebStream(answer.body) : null, {
      status: answer.status,
      headers: Object.fromEntries(told),
    })
  }
}

function toWebStream(source: AsyncIterable<Uint8Array>): ReadableStream<Uint8Array> {
  const iterator = source[Symbol.asyncIterator]()
  return new ReadableStream({
    async pull(controller) {
      // One piece is read per pull, so a slow reader holds the source back.
      const { done, value } = await iterator.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    async cancel() {
      await iterator.return?.()
    },
  })
}
