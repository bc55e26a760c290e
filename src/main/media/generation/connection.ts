import { hostMatches, isLoopbackProviderUrl, parseProviderUrl } from '@marnu/model-providers/addresses'
import type { HeaderMap } from '../../accounts/types'
import { readBoundedBytes } from '../../foundation/boundedText'
import { timeLimit } from '../../foundation/timeLimit'
import { MediaFailure } from './answers'
import { DOWNLOAD_LIMIT_MS } from './limits'

/** The way to a service, with what opens it. */
export interface Connection {
  /** What the user calls the service. */
  readonly brand: string
  /** Without a slash at its end. */
  readonly baseUrl: string
  readonly headers: HeaderMap
  readonly fetch: typeof globalThis.fetch
  /** Ends all that is asked. */
  readonly signal: AbortSignal
}

/** Whether the same question may have an answer a little later. */
export const isPassing = (status: number): boolean => status === 408 || status === 429 || status >= 500

/** The name that a service has given to a task, as a part of a path. Encoded, two dots would still be a way up. */
export function pathPart(name: string): string {
  if (/^\.{1,2}$/.test(name)) throw new MediaFailure('the service has named no task')
  return encodeURIComponent(name)
}

interface Question {
  /** Sent as JSON, or as a form. */
  readonly body?: unknown
  readonly limitMs: number
}

/** Asks the service itself. Whoever leads elsewhere gets neither the key nor the words. */
export async function ask(
  { baseUrl, headers, fetch, signal }: Connection,
  path: string,
  { body, limitMs }: Question,
): Promise<Response> {
  const isForm = body instanceof FormData
  const response = await fetch(baseUrl + path, {
    method: body === undefined ? 'GET' : 'POST',
    redirect: 'manual',
    signal: AbortSignal.any([signal, timeLimit(limitMs)]),
    headers: { ...headers, ...(body !== undefined && !isForm && { 'content-type': 'application/json' }) },
    ...(body !== undefined && { body: isForm ? body : JSON.stringify(body) }),
  })
  if (response.status < 300 || response.status >= 400) return response
  await response.body?.cancel()
  throw new MediaFailure(`the service leads to another address (HTTP ${response.status})`)
}

/** What is said of a download that fails. The first address is the service's own, so are all that follow. */
export interface DownloadWords {
  readonly untrusted: string
  readonly noLocation: string
  readonly tooLong: (limit: number) => string
}

/**
 * Whether a file that the service names may be fetched: it lies on the service's own domain. Only a service on this
 * computer may name one without a secure connection, and only at the same address.
 */
export function isOwnAddress(address: string, baseUrl: string): boolean {
  const [url, base] = [parseProviderUrl(address), parseProviderUrl(baseUrl)]
  if (!url || !base) return false
  if (isLoopbackProviderUrl(baseUrl)) return url.origin === base.origin
  const domain = FILE_DOMAINS[base.hostname] ?? base.hostname
  return url.protocol === 'https:' && hostMatches(url.hostname, domain)
}

/** Where services keep their files when that isn't below the name of the API. */
const FILE_DOMAINS: Readonly<Record<string, string>> = { 'api.x.ai': 'x.ai' }

/** The bytes behind an address that an answer has named. One redirect is followed, within the same domain. */
export async function download(
  { baseUrl, fetch, signal }: Connection,
  address: string,
  limit: number,
  words: DownloadWords,
): Promise<Buffer> {
  const requireOwn = (asked: string) => {
    if (!isOwnAddress(asked, baseUrl)) throw new MediaFailure(words.untrusted)
    return asked
  }
  const limits = AbortSignal.any([signal, timeLimit(DOWNLOAD_LIMIT_MS)])
  const get = (asked: string) => fetch(requireOwn(asked), { redirect: 'manual', signal: limits })
  let response = await get(address)
  if ([301, 302, 303, 307, 308].includes(response.status)) {
    await response.body?.cancel()
    const location = response.headers.get('location')
    if (!location) throw new MediaFailure(words.noLocation)
    response = await get(URL.canParse(location, address) ? new URL(location, address).href : location)
  }
  const { ok, status } = response
  if (!ok) {
    await response.body?.cancel()
    const message = `the file can't be fetched (HTTP ${status})`
    throw isPassing(status) ? new Error(message) : new MediaFailure(message)
  }
  return readBoundedBytes(response, limit, () => new MediaFailure(words.tooLong(limit)))
}
