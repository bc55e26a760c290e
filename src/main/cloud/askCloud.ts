import { parseJson } from '@marnu/maker-shared/records'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { readBoundedText } from '../foundation/boundedText'
import { timeLimit } from '../foundation/timeLimit'

export const REQUEST_LIMIT_MS = 20_000
const MAX_ANSWER_BYTES = 4 * 1024 * 1024

export interface CloudRequest {
  readonly baseUrl: string
  /** Begins with a slash. What comes from outside stands in it encoded. */
  readonly path: string
  readonly method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Bytes go as they are, with the type that the headers name; all else goes as JSON. */
  readonly body?: unknown
  readonly token?: string | null
  readonly headers?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
  readonly cache?: 'default' | 'no-store' | 'reload' | 'no-cache'
}

export interface CloudAnswer {
  readonly status: number
  readonly headers: Headers
  /** Undefined where the answer is no JSON. */
  readonly body: unknown
}

/** One request to the cloud. It goes to that base address and nowhere else, whatever path or answer say. */
export async function askCloud(fetch: typeof globalThis.fetch, request: CloudRequest): Promise<CloudAnswer> {
  const { method = 'GET', body, token, signal, timeoutMs = REQUEST_LIMIT_MS, cache } = request
  const limit = timeLimit(timeoutMs)
  const isJson = body !== undefined && !(body instanceof Uint8Array)
  const response = await fetch(cloudAddress(request.baseUrl, request.path).href, {
    method,
    headers: {
      accept: 'application/json',
      ...request.headers,
      ...(isJson && { 'content-type': 'application/json' }),
      ...(token && { authorization: `Bearer ${token}` }),
    },
    ...(body !== undefined && { body: isJson ? JSON.stringify(body) : (body as Uint8Array<ArrayBuffer>) }),
    ...(cache && { cache }),
    // A redirect would carry tokens to wherever it likes.
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  })
  return {
    status: response.status,
    headers: response.headers,
    body: parseJson(await readBoundedText(response, MAX_ANSWER_BYTES)),
  }
}

/** Fails for a base address over which a secret could be read, and for a path that leads off it. */
export function cloudAddress(baseUrl: string, path: string): URL {
  if (!baseUrl) throw new Error('this cloud service has no address')
  const base = new URL(baseUrl)
  if (!isSafeUrl(baseUrl)) throw new Error('a cloud service needs https')
  const address = new URL(`${baseUrl.replace(/(?<!\/)\/+$/, '')}${path}`)
  // A path with ".." in it, or with what begins a query, is another one once it is read.
  const wanted = `${base.pathname.replace(/(?<!\/)\/+$/, '')}${path.replace(/\?.*/s, '')}`
  if (address.origin !== base.origin || address.pathname !== wanted || address.hash) {
    throw new Error('the path leads somewhere else')
  }
  return address
}
