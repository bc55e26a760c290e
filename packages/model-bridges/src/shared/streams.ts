import { SSE_DONE, type SseEvent } from '../sse/reader'
import type { JsonObject, UpstreamResponse } from '../types'
import { isObject } from './json'

const EXCERPT_CHARS = 300
/** Enough for the excerpt in any script. */
const EXCERPT_BYTES = EXCERPT_CHARS * 4

/**
 * The object that an event carries; nothing for an empty one and for the end mark. Data that is not JSON fails, since a
 * piece of the answer is missing then.
 */
export function eventObject({ event, data }: SseEvent): JsonObject | undefined {
  const text = data.trim()
  if (!text || text === SSE_DONE) return undefined
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new Error('upstream SSE data frame is malformed')
  }
  if (!isObject(value)) return undefined
  return typeof value.type === 'string' || !event ? value : { ...value, type: event }
}

/** Passes a body on and keeps its beginning, to explain an answer that was no event stream. */
export function keepExcerpt(body: AsyncIterable<Uint8Array> | null): {
  readonly source: AsyncIterable<Uint8Array>
  excerpt(): string
} {
  const kept: Uint8Array[] = []
  let size = 0
  async function* source() {
    for await (const chunk of body ?? []) {
      if (size < EXCERPT_BYTES) {
        const part = chunk.slice(0, EXCERPT_BYTES - size)
        kept.push(part)
        size += part.byteLength
      }
      yield chunk
    }
  }
  return {
    source: source(),
    excerpt: () => new TextDecoder().decode(Buffer.concat(kept), { stream: true }).trim().slice(0, EXCERPT_CHARS),
  }
}

export function noEventsMessage(upstream: UpstreamResponse, excerpt: string): string {
  const body = excerpt ? `; body: ${excerpt}` : ''
  return `upstream returned HTTP ${upstream.status} but produced no translatable SSE events (content-type: ${
    upstream.headers.get('content-type') || 'missing'
  }${body})`
}
