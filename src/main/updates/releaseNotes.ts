/*
 * Fetches what is new in a version, and the list of versions, as JSON from below a base address.
 * Each request runs through a loop that repeats passing failures. The document is then read
 * leniently: entries that can't be used are dropped, and notes with nothing to show count as a
 * failure. What was read stays in memory, while a failure gives null and leaves nothing behind.
 */
import type { ReleaseNotes, ReleaseSection, ReleaseTopic } from '@marnu/maker-shared/channels'
import { isRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../foundation/boundedText'
import { errorText, isTransientNetworkError } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import { MAX_NOTES_BYTES, MAX_RETRIES, NOTES_TIMEOUT_MS, RETRY_BASE_DELAY_MS } from './limits'
import { addressOf } from './manifest'

export interface ReleaseNotesOptions {
  readonly base: string
  readonly platformKey: string
  readonly fetch: typeof globalThis.fetch
  readonly now: () => number
  readonly wait: (milliseconds: number) => Promise<unknown>
  readonly log: Pick<Logger, 'info' | 'warn'>
}

type Attempt = { readonly document: unknown } | { readonly isRetryable: boolean }

/** What is new in each version, as its maker has published it. What failed is asked for again the next time. */
export function createReleaseNotes({ base, platformKey, fetch, now, wait, log }: ReleaseNotesOptions) {
  const notes = new Map<string, ReleaseNotes>()
  const underWay = new Map<string, Promise<ReleaseNotes | null>>()
  let index: readonly string[] | null = null
  // Encoded, so that a name stays one part of the path: "1.2.3+4" becomes "1.2.3%2B4". The time is
  // taken here, so the retries of one call share an address.
  const place = (name: string) => addressOf(base, `notice/${platformKey}/${encodeURIComponent(name)}.json`, now())

  async function tryOnce(address: string): Promise<Attempt> {
    try {
      const response = await fetch(address, { signal: timeLimit(NOTES_TIMEOUT_MS), redirect: 'error' })
      if (!response.ok) {
        // A body that nobody reads could hold on to its connection.
        await response.body?.cancel()
        // A server in trouble, or one that asks for patience with 429, may answer later; a 404 is
        // final.
        return { isRetryable: response.status >= 500 || response.status === 429 }
      }
      const document = parseJson(await readBoundedText(response, MAX_NOTES_BYTES))
      return document === undefined ? { isRetryable: false } : { document }
    } catch (error) {
      log.info(`${address} was not answered`, { error: errorText(error) })
      // A failed fetch rejects with a general TypeError and puts the network error into its cause.
      // A time limit is told by its name instead.
      const cause = (error as Error).cause ?? error
      return { isRetryable: isTransientNetworkError(cause) || (error as Error).name === 'TimeoutError' }
    }
  }

  /** Null where there is no such document, or none that could be read. */
  async function fetchCdnJson(address: string): Promise<unknown> {
    // With 2 retries that is up to three requests, with waits of 500 and 1000 ms between them.
    for (let attempt = 0; attempt <= MAX_RETRIES; attempt++) {
      if (attempt) {
        const delay = RETRY_BASE_DELAY_MS * 2 ** (attempt - 1)
        log.info(`Retry ${attempt}/${MAX_RETRIES} for ${address} in ${delay}ms`)
        await wait(delay)
      }
      const answer = await tryOnce(address)
      if ('document' in answer) return answer.document
      if (!answer.isRetryable) return null
    }
    log.info(`All retries exhausted for ${address}`)
    return null
  }

  async function load(version: string): Promise<ReleaseNotes | null> {
    const document = await fetchCdnJson(place(version))
    if (document === null) return null
    const found = readNotes(document, version)
    if (!found) {
      log.warn(`Payload has no renderable content, treating as failure: version=${version}`)
      return null
    }
    // Has to come before the promise settles: once that has left underWay, the next caller finds
    // the notes here.
    notes.set(version, found)
    log.info(`Fetched OK: version=${version}, sections=${found.sections.length}`)
    return found
  }

  return {
    fetchCdnJson,
    async fetchReleaseNotes(version: string): Promise<ReleaseNotes | null> {
      const known = notes.get(version) ?? underWay.get(version)
      if (known) return known
      // Callers who come while it runs share this one request. It is taken out after a failure as
      // well, else its null would be the answer from then on.
      const loading = load(version).finally(() => {
        if (underWay.get(version) === loading) underWay.delete(version)
      })
      underWay.set(version, loading)
      return loading
    },
    async fetchReleaseNotesIndex(): Promise<readonly string[] | null> {
      if (index) return index
      const document = await fetchCdnJson(place('index'))
      if (document === null) return null
      if (!Array.isArray(document)) {
        log.warn('index.json is not an array; ignoring')
        return null
      }
      index = document.filter((version) => typeof version === 'string')
      log.info(`Fetched index OK: ${index.length} versions`)
      return index
    },
  }
}

/** Null without anything that could be shown. */
function readNotes(document: unknown, version: string): ReleaseNotes | null {
  if (!isRecord(document)) return null
  const topics = listOf(document.topics, readTopic)
  const sections = listOf(document.sections, readSection)
  // A section title alone shows nothing, yet beside a topic a section without items is kept.
  if (!topics.length && !sections.some(({ items }) => items.length)) return null
  const intro = textOf(document.intro)
  return {
    version: textOf(document.version) ?? version,
    date: textOf(document.date) ?? '',
    ...(intro && { intro }),
    ...{ topics, sections, contributors: listOf(document.contributors, textOf) },
  }
}

function readTopic(value: unknown): ReleaseTopic | undefined {
  if (!isRecord(value)) return undefined
  const [title, text, emoji] = [value.title, value.text, value.emoji].map(textOf)
  // One of the two is enough, and the other becomes an empty string; an emoji alone is not.
  if (!title && !text) return undefined
  return {
    ...(emoji && { emoji }),
    title: title ?? '',
    text: text ?? '',
    contributors: listOf(value.contributors, textOf),
  }
}

function readSection(value: unknown): ReleaseSection | undefined {
  const title = isRecord(value) ? textOf(value.title) : undefined
  if (!isRecord(value) || !title) return undefined
  // An item may be a plain text or a record; one without an author gets an empty string for it.
  const items = listOf(value.items, (item) => {
    const text = isRecord(item) ? textOf(item.text) : textOf(item)
    return text ? { text, author: (isRecord(item) && textOf(item.author)) || '' } : undefined
  })
  return { title, items }
}

/**
 * What is no array counts as an empty one. An undefined from the reader becomes [], which flatMap
 * dissolves: the results A, undefined, B give [A, B].
 */
const listOf = <T>(value: unknown, read: (entry: unknown) => T | undefined): T[] =>
  (Array.isArray(value) ? value : []).flatMap((entry) => read(entry) ?? [])
