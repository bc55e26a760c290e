/*
 * Colours code in a module worker and keeps the finished lines in a bounded cache. `highlight`
 * answers from that cache or posts a numbered request to the one shared worker, whose message
 * listener settles the promise waiting under that number. `knownHighlight` reads the same cache
 * under the same key, without waiting.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type Language, languageOf } from './codeLanguages'

/** A text and the kind of token that it is; empty for plain text. */
export type HighlightedLine = readonly (readonly [text: string, token: string])[]

export interface HighlightRequest {
  readonly id: number
  readonly code: string
  readonly language: Language
}

export interface HighlightAnswer {
  readonly id: number
  readonly lines: readonly HighlightedLine[] | null
}

const MAX_LENGTH = 100_000
const CACHE_SIZE = 200
const cache = new BoundedMap<string, readonly HighlightedLine[]>(CACHE_SIZE)
/**
 * Holds the resolver of each open request by its id; an entry leaves with its answer or when the
 * worker fails.
 */
const waiting = new Map<number, (lines: readonly HighlightedLine[] | null) => void>()
let worker: Worker | undefined
let lastId = 0

/** The lines of a code that was coloured before, at once. */
export function knownHighlight(code: string, name: string): readonly HighlightedLine[] | undefined {
  return cache.get(`${languageOf(name)}\n${code}`)
}

/** Colours code off the page's thread; null when it stays plain. */
export async function highlight(code: string, name: string): Promise<readonly HighlightedLine[] | null> {
  const language = languageOf(name)
  if (!language || code.length > MAX_LENGTH) return null
  const key = `${language}\n${code}`
  const known = cache.get(key)
  if (known) return known
  worker ??= startWorker()
  const id = ++lastId
  const answer = new Promise<readonly HighlightedLine[] | null>((resolve) => waiting.set(id, resolve))
  worker.postMessage({ id, code, language } satisfies HighlightRequest)
  const lines = await answer
  // Null is not stored, so a code whose colouring failed is sent again on the next call.
  if (lines) cache.set(key, lines)
  return lines
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' })
  started.addEventListener('message', ({ data }: MessageEvent<HighlightAnswer>) => {
    waiting.get(data.id)?.(data.lines)
    waiting.delete(data.id)
  })
  started.addEventListener('error', () => {
    // Without this the open promises would never settle; null lets their callers stay with plain
    // code.
    for (const resolve of waiting.values()) resolve(null)
    waiting.clear()
    worker = undefined
  })
  return started
}
