import { isRecord } from '@marnu/maker-shared/records'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { MAX_REDIRECTS, REQUEST_TIMEOUT_MS } from './limits'

type Fetch = typeof globalThis.fetch

export interface GithubClientOptions {
  readonly baseUrl: string
  readonly token: string
  readonly fetchImpl: Fetch
}

export class GithubApiError extends Error {
  override readonly name = 'GithubApiError'
  readonly status: number
  readonly body: string

  constructor(message: string, status: number, body = '') {
    super(message)
    this.status = status
    this.body = body
  }
}

/** Speaks GitHub's REST and GraphQL interfaces. The token goes to the host of the base address and to no other. */
export class GithubClient {
  readonly #baseUrl: string
  readonly #graphqlUrl: string
  readonly #headers: Readonly<Record<string, string>>
  readonly #fetch: Fetch

  constructor({ baseUrl, token, fetchImpl }: GithubClientOptions) {
    assertSafeBaseUrl(baseUrl)
    this.#baseUrl = baseUrl.replace(/(?<!\/)\/+$/, '')
    this.#graphqlUrl = `${this.#baseUrl.replace(/\/api\/v3$/, '/api')}/graphql`
    this.#fetch = fetchImpl
    this.#headers = {
      Authorization: `Bearer ${token}`,
      Accept: 'application/vnd.github+json',
      'X-GitHub-Api-Version': '2022-11-28',
    }
  }

  async get(path: string): Promise<unknown> {
    const response = await this.#send(this.#baseUrl + path, { method: 'GET' })
    if (!response.ok) {
      throw new GithubApiError(`GitHub GET ${path} failed: ${response.status}`, response.status, await textOf(response))
    }
    return response.json()
  }

  async graphql(query: string, variables: Readonly<Record<string, unknown>>): Promise<Record<string, unknown>> {
    const response = await this.#send(this.#graphqlUrl, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ query, variables }),
    })
    const { status } = response
    if (!response.ok) throw new GithubApiError(`GitHub GraphQL POST failed: ${status}`, status, await textOf(response))
    const answer: unknown = await response.json()
    const { data, errors } = isRecord(answer) ? answer : {}
    if (Array.isArray(errors) && errors.length > 0) {
      const said = errors.map((error) => (isRecord(error) ? error.message : error)).join('; ')
      throw new GithubApiError(`GitHub GraphQL failed: ${said}`, status, JSON.stringify(errors))
    }
    if (!isRecord(data)) throw new GithubApiError('GitHub GraphQL returned no data', status)
    return data
  }

  #send(url: string, { headers, ...init }: RequestInit): Promise<Response> {
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    const request = { ...init, headers: { ...this.#headers, ...(headers as Record<string, string>) }, signal }
    return fetchWithSafeRedirect(url, request, this.#fetch)
  }
}

/** Whoever can read the way to GitHub can take the token. */
export function assertSafeBaseUrl(baseUrl: string): void {
  const url = URL.parse(baseUrl)
  if (!url) throw new Error(`GithubClient: invalid baseUrl: ${baseUrl}`)
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw new Error(`GithubClient: baseUrl must be http(s), got ${url.protocol}`)
  }
  if (url.username || url.password) {
    throw new Error('GithubClient: baseUrl must not contain credentials (userinfo)')
  }
  if (!isSafeUrl(baseUrl)) {
    throw new Error('GithubClient: baseUrl must use https (http only allowed for loopback)')
  }
}

/** Follows redirects on the same host alone: each carries the token. */
async function fetchWithSafeRedirect(start: string, init: RequestInit, fetchImpl: Fetch): Promise<Response> {
  const first = new URL(start)
  let current = first
  let status = 0
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await fetchImpl(current.href, { ...init, redirect: 'manual' })
    const location = response.headers.get('location')
    if (response.status < 300 || response.status >= 400 || location === null) return response
    status = response.status
    await response.body?.cancel()
    const next = URL.parse(location, current.href)
    if (!next) throw new GithubApiError(`GitHub redirect to invalid Location: ${location}`, status)
    if (next.host !== first.host || (first.protocol === 'https:' && next.protocol !== 'https:')) {
      const way = `${first.origin} → ${next.origin}`
      const why = 'Authorization token not replayed across hosts'
      throw new GithubApiError(`GitHub refused cross-host redirect ${way} (${why})`, status)
    }
    current = next
  }
  throw new GithubApiError(`GitHub too many redirects (> ${MAX_REDIRECTS})`, status)
}

const textOf = (response: Response) => response.text().catch(() => '')
