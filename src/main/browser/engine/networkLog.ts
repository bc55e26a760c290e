/*
 * Records what a page requests, in order of start, and answers questions from that record. A
 * request event adds an entry, and later response and failure events complete the same one. The
 * listing, the summary and the search for a body all read this one array, so emptying it through
 * the listing affects the other two as well.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page, Request, Response } from 'playwright-core'
import { errorText } from '../../foundation/errorCode'
import { displayUrl } from './consoleLog'
import { bounded } from './numbers'
import { PageRefusal } from './refusal'

const MAX_REQUESTS = 500
const MAX_URL = 4000
const MOST_FAILURES = 5
const MAX_FAILED_URL = 300
const BODY_CHARS = 50_000
const MAX_BODY_CHARS = 1_000_000
const BODY_MS = 10_000
const MAX_BODY_MS = 60_000

/**
 * With neither a status nor a failure it counts as unanswered. An answer that breaks off later can
 * leave both, and then it counts as failed.
 */
interface Entry {
  readonly request: Request
  readonly startedAt: number
  status?: number
  failure?: string
  response?: Response
}

/** What a page loads. Headers aren't told: they hold the logins. */
export class NetworkLog {
  #entries: Entry[] = []

  constructor(page: Page, isSecret: () => boolean) {
    // A request skipped here gets no entry, so its later response or failure finds nothing to
    // complete and stays untold too.
    page.on('request', (request) => {
      // What people type in secret can stand in it.
      if (isSecret()) return
      this.#entries.push({ request, startedAt: Date.now() })
      // The 501st request pushes out the oldest, even one that is still unanswered.
      if (this.#entries.length > MAX_REQUESTS) this.#entries.shift()
    })
    // Compares the request objects, not addresses, so repeated loads of one address stay apart.
    const entryOf = (request: Request) => this.#entries.findLast((entry) => entry.request === request)
    page.on('response', (response) => {
      const entry = entryOf(response.request())
      if (entry) Object.assign(entry, { response, status: response.status() })
    })
    page.on('requestfailed', (request) => {
      const entry = entryOf(request)
      if (entry) entry.failure = request.failure()?.errorText ?? 'failed'
    })
  }

  list(filter: string | undefined, clear: boolean) {
    const shown = this.#entries.map(({ request, startedAt, status, failure }) => ({
      method: request.method(),
      url: displayUrl(request.url()).slice(0, MAX_URL),
      type: request.resourceType(),
      ...(status !== undefined && { status }),
      ...(failure && { failure }),
      ts: startedAt,
    }))
    // Empties everything, including what the filter leaves out of this answer. The list above is
    // already built and keeps its contents.
    if (clear) this.#entries = []
    return filter ? shown.filter(({ url }) => url.includes(filter)) : shown
  }

  /** How loading goes, in a few words. */
  summary() {
    const failed = this.#entries.filter(({ failure }) => failure)
    return {
      requests: this.#entries.length,
      unanswered: this.#entries.filter(({ status, failure }) => status === undefined && !failure).length,
      failed: failed.length,
      lastFailures: failed.slice(-MOST_FAILURES).map(({ request, failure }) => ({
        ...{ url: displayUrl(request.url()).slice(0, MAX_FAILED_URL), failure },
      })),
    }
  }

  /** The latest answer from this address, or from one that holds this text. Waits for one that is still to come. */
  async body(wanted: string, about: { readonly maxChars?: unknown; readonly timeoutMs?: unknown }) {
    const maxChars = bounded(about.maxChars, 1, MAX_BODY_CHARS, BODY_CHARS)
    // A timeout of 0 looks just once, without waiting.
    const deadline = Date.now() + bounded(about.timeoutMs, 0, MAX_BODY_MS, BODY_MS)
    const find = () => {
      const answered = this.#entries.filter(({ response }) => response)
      // An exact address wins over a later one that merely contains the text.
      return (
        answered.findLast(({ request }) => request.url() === wanted) ??
        answered.findLast(({ request }) => request.url().includes(wanted))
      )?.response
    }
    let response = find()
    while (!response && Date.now() < deadline) {
      await wait(100)
      response = find()
    }
    if (!response) throw new PageRefusal(`No response from ${wanted} was seen.`, { status: 404 })
    const found = response
    // Reading gets at least a second: found after 9,800 of 10,000 ms, the body still has 1,000 ms,
    // not 200.
    const left = Math.max(1000, deadline - Date.now())
    const text = await Promise.race([
      found.text(),
      wait(left).then(() => Promise.reject(new Error('The response did not end in time.'))),
    ]).catch((error) => {
      throw new PageRefusal(`The response can't be read any more: ${errorText(error).split('\n')[0]}`)
    })
    // Where the body is cut, the length tells its full size in characters.
    return {
      url: displayUrl(found.url()),
      status: found.status(),
      mimeType: found.headers()['content-type'] ?? '',
      body: text.slice(0, maxChars),
      ...(text.length > maxChars && { truncated: true, length: text.length }),
    }
  }
}
