/*
 * Runs a web search by asking a model behind the gateway to use its search tool, and reads pages
 * and a summary out of the model's reply. Each search fetches credentials and model anew, posts
 * one request, and repeats it once with a renewed key after a 401. Refusals, network errors and
 * unreadable replies end as a SearchFailure value. A cancellation by the caller during the request
 * is thrown instead.
 */
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { readBoundedText } from '../../foundation/boundedText'
import { errorCode } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import type { GatewayCredentials } from '../../gateway/types'
import {
  invalidSearchResponse,
  notConnected,
  refusalOf,
  responseBodyDigest,
  type SearchFailure,
  searchToolFailure,
  unavailable,
} from './failures'

/** A model reads several pages for one answer. */
const SEARCH_LIMIT_MS = 120_000
/**
 * How often the model may search within one request, so several result blocks can come back for
 * one query.
 */
const MAX_SEARCHES = 5
const MAX_ANSWER_TOKENS = 4096
const MAX_BODY_BYTES = 8 * 1024 * 1024
/**
 * Applies to distinct addresses after the hits of all searches are merged.
 */
const MAX_RESULTS = 40

export interface SearchQuery {
  readonly query: string
  readonly allowedDomains?: readonly string[] | undefined
  readonly blockedDomains?: readonly string[] | undefined
}

export interface SearchResult {
  readonly url: string
  readonly title: string
  readonly pageAge?: string
}

export type SearchOutcome =
  { readonly ok: true; readonly results: readonly SearchResult[]; readonly answer: string } | SearchFailure

export interface SearchServiceOptions {
  /** Asked for each search: the account can have changed since the last one. */
  readonly credentials: (signal: AbortSignal) => Promise<GatewayCredentials | null>
  /**
   * Takes the key that was refused. With null there is no second attempt and the 401 stands.
   */
  readonly renewKey: (refused: string) => Promise<GatewayCredentials | null>
  /** The model that searches and sums up. */
  readonly model: () => string | undefined
  readonly fetch: typeof globalThis.fetch
  readonly log: Pick<Logger, 'warn'>
}

export type SearchService = (query: SearchQuery, signal: AbortSignal) => Promise<SearchOutcome>

/** Searches the web as a tool of a model behind the gateway. */
export function createMarnuProxySearchService(options: SearchServiceOptions): SearchService {
  const { fetch, log } = options

  async function send({ baseUrl, apiKey }: GatewayCredentials, body: string, signal: AbortSignal) {
    const response = await fetch(buildMarnuSearchUrl(baseUrl), {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'anthropic-version': '2023-06-01',
        authorization: `Bearer ${apiKey}`,
      },
      body,
      // The key is for this address alone.
      redirect: 'error',
      signal,
    })
    return { status: response.status, text: await readBoundedText(response, MAX_BODY_BYTES) }
  }

  return async (query, asking) => {
    // Two reasons to stop share one signal. The catch below looks at the caller's own signal to
    // tell them apart.
    const signal = AbortSignal.any([asking, timeLimit(SEARCH_LIMIT_MS)])
    // This stands outside the try, so a rejection here reaches the caller and is not reported as
    // an unavailable service.
    const credentials = await options.credentials(signal)
    const model = options.model()
    if (!credentials || !model) return notConnected()
    const body = JSON.stringify(searchRequest(model, query))
    try {
      let answer = await send(credentials, body, signal)
      // Only a 401 leads to a second attempt, and there is just one: if the renewed key gets a 401
      // too, refusalOf turns it into the failure for a missing connection.
      const renewed = answer.status === 401 ? await options.renewKey(credentials.apiKey) : null
      if (renewed) answer = await send(renewed, body, signal)
      if (answer.status === 200) return readOutcome(answer.text)
      log.warn('the search was refused', { status: answer.status, ...responseBodyDigest(answer.text) })
      return refusalOf(answer.status)
    } catch (error) {
      // A caller that has cancelled gets the error itself. When the time limit struck, asking is
      // not aborted, and the outcome is the failure for an unavailable service.
      if (asking.aborted) throw error
      // fetch reports network trouble as a general TypeError and puts the real error in its cause,
      // so the code is looked for there first.
      log.warn('the search got no answer', { code: errorCode((error as Error).cause ?? error) })
      return unavailable()
    }
  }
}

export function buildMarnuSearchUrl(baseAddress: string): string {
  const base = withoutTrailingSlashes(baseAddress)
  const isVersioned = (path: string) => path.toLowerCase().endsWith('/v1')
  // What does not parse as a URL is extended as plain text: "gateway/v1" becomes
  // "gateway/v1/messages".
  if (!URL.canParse(base)) return base + (isVersioned(base) ? '/messages' : '/v1/messages')
  const url = new URL(base)
  const path = withoutTrailingSlashes(url.pathname)
  const isWhole = path.toLowerCase().endsWith('/v1/messages')
  url.pathname = isWhole ? path : path + (isVersioned(path) ? '/messages' : '/v1/messages')
  // Only the fragment is dropped; a query string in the address stays.
  url.hash = ''
  return url.href
}

function searchRequest(model: string, { query, allowedDomains, blockedDomains }: SearchQuery) {
  const tool = {
    type: 'web_search_20250305',
    name: 'web_search',
    max_uses: MAX_SEARCHES,
    ...(allowedDomains?.length && { allowed_domains: allowedDomains }),
    ...(blockedDomains?.length && { blocked_domains: blockedDomains }),
  }
  const content = `Search the web for this, then say briefly what the pages found say about it: ${query}`
  return { model, max_tokens: MAX_ANSWER_TOKENS, messages: [{ role: 'user', content }], tools: [tool] }
}

/** The answer is text around the blocks of each search. One search that found something is enough. */
function readOutcome(text: string): SearchOutcome {
  const content = parseJsonRecord(text)?.content
  if (!Array.isArray(content)) return invalidSearchResponse()
  const blocks = content.filter(isRecord)
  // The content of such a block is an array of hits when the search worked, and a single record
  // with an error_code when it failed.
  const searches = blocks.filter(({ type }) => type === 'web_search_tool_result').map((block) => block.content)
  const found = searches.filter(Array.isArray)
  // An empty array of hits still counts as a search that worked, giving ok with no results.
  // Failures matter only if no block holds an array, and then the first one decides.
  if (!found.length) {
    const failed = searches.find(isRecord)
    return failed ? searchToolFailure(failed.error_code) : invalidSearchResponse()
  }
  // Keyed by address, so a page found twice appears once: it keeps the place of its first hit and
  // the details of its last.
  const byUrl = new Map(found.flat().flatMap((hit) => readResult(hit)))
  // Joined without a separator, because the pieces are parts of one running text that the search
  // blocks interrupt.
  const answer = blocks.flatMap((block) => (block.type === 'text' ? (textOf(block.text) ?? []) : [])).join('')
  return { ok: true, results: [...byUrl.values()].slice(0, MAX_RESULTS), answer }
}

/**
 * Gives one pair or none, so that flatMap drops unusable hits and the rest go straight into the
 * Map.
 */
function readResult(hit: unknown): readonly (readonly [url: string, result: SearchResult])[] {
  if (!isRecord(hit) || hit.type !== 'web_search_result') return []
  const { url, title, page_age: pageAge } = hit
  // Other schemes and addresses that do not parse are left out, which costs that hit and not the
  // whole answer.
  if (typeof url !== 'string' || !/^https?:\/\//i.test(url) || !URL.canParse(url)) return []
  const age = textOf(pageAge)
  return [[url, { url, title: textOf(title) ?? url, ...(age && { pageAge: age }) }]]
}
