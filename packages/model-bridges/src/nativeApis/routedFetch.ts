import { AsyncLocalStorage } from 'node:async_hooks'
import { readErrorText } from '../shared/bodies'
import type { FetchFunction } from '../types'

const NATIVE_ADAPTER_ERROR_BODY_LIMIT = 64 * 1024

type WebFetch = typeof globalThis.fetch

const current = new AsyncLocalStorage<WebFetch | undefined>()
let isInstalled = false

/**
 * The adapters know no way to hand them a fetch function and call the global one. Within `run`, and all that it starts,
 * that call takes the given road; everybody else's calls stay as they were.
 */
export function withRoutedFetch<T>(fetch: WebFetch, run: () => T): T {
  if (!isInstalled) {
    isInstalled = true
    const original = globalThis.fetch
    globalThis.fetch = (input, init) => {
      const routed = current.getStore()
      // The given road may lead over the global function itself.
      return routed ? current.run(undefined, () => routed(input, init)) : original(input, init)
    }
  }
  return current.run(fetch, run)
}

export interface WatchedCall {
  readonly fetch: WebFetch
  /** What the upstream answered, once it did. */
  status(): number | undefined
  /** The beginning of its refusal. */
  errorBody(): string
  retryAfter(): string | null
  /** The upstream itself said that its answer is complete; the adapters take any end for one. */
  isFinished(): boolean
}

const CREDENTIAL_HEADERS = ['authorization', 'x-api-key', 'x-goog-api-key', 'cookie']
/** Quotes within a text are escaped, so only the field itself looks like this. */
const FINISH_REASON = /[{,]\s*"finish_?reason"\s*:\s*"/i
const LONGEST_FIELD = 64

export function createWatchedFetch(
  baseUrl: string,
  route: { readonly headers: Readonly<Record<string, string>>; readonly fetch: FetchFunction },
): WatchedCall {
  const { origin } = new URL(baseUrl)
  let status: number | undefined
  let errorBody = ''
  let retryAfter: string | null = null
  let isFinished = false

  async function* watch(body: AsyncIterable<Uint8Array> | null) {
    let tail = ''
    for await (const bytes of body ?? []) {
      if (!isFinished) {
        const text = tail + Buffer.from(bytes).toString('latin1')
        isFinished = FINISH_REASON.test(text)
        tail = text.slice(-LONGEST_FIELD)
      }
      yield bytes
    }
  }

  const fetch: WebFetch = async (input, init) => {
    const request = new Request(input, init)
    if (new URL(request.url).origin !== origin) throw new Error('the adapter left the address of its route')
    const headers = Object.fromEntries(request.headers)
    for (const name of CREDENTIAL_HEADERS) delete headers[name]
    for (const [name, value] of Object.entries(route.headers)) headers[name.toLowerCase()] = value
    const answer = await route.fetch(request.url, {
      method: request.method,
      headers,
      ...(request.body ? { body: await request.text() } : {}),
      signal: init?.signal ?? request.signal,
    })
    status = answer.status
    retryAfter = answer.headers.get('retry-after')
    const type = { 'content-type': answer.headers.get('content-type') ?? 'application/json' }
    if (status < 400) return new Response(toWebStream(watch(answer.body)), { status, headers: type })
    errorBody = await readErrorText(answer.body, NATIVE_ADAPTER_ERROR_BODY_LIMIT)
    return new Response(errorBody, { status, headers: type })
  }
  return {
    fetch,
    status: () => status,
    errorBody: () => errorBody,
    retryAfter: () => retryAfter,
    isFinished: () => isFinished,
  }
}

function toWebStream(source: AsyncGenerator<Uint8Array>): ReadableStream<Uint8Array> {
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await source.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    async cancel() {
      await source.return(undefined)
    },
  })
}
