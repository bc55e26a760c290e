import { readSseEvents, SSE_DONE, type SseEvent } from '../sse/reader'
import type { JsonObject, UpstreamResponse } from '../types'
import { isObject } from './json'

const EXCERPT_CHARS = 300
/** Enough for the excerpt in any script. */
const EXCERPT_BYTES = EXCERPT_CHARS * 4

/** The events of an answer, read as objects. */
export interface EventObjects {
  /** One list for each piece that arrived. Data that is not JSON fails, since a part of the answer is missing then. */
  readonly lists: AsyncIterable<readonly JsonObject[]>
  /** The stream ended with the mark that some services close it with. */
  isMarkedDone(): boolean
  /** What came instead, for an answer without any. */
  explainMissing(): string
}

export function readEventObjects(upstream: UpstreamResponse): EventObjects {
  const { source, excerpt } = keepExcerpt(upstream.body)
  let isMarkedDone = false
  async function* lists() {
    for await (const events of readSseEvents(source)) {
      const objects: JsonObject[] = []
      let failure: unknown
      for (const event of events) {
        isMarkedDone = event.data.trim() === SSE_DONE
        if (isMarkedDone) break
        try {
          const object = eventObject(event)
          if (object) objects.push(object)
        } catch (error) {
          failure = error
          break
        }
      }
      if (objects.length) yield objects
      if (failure) throw failure
      if (isMarkedDone) return
    }
  }
  return {
    lists: lists(),
    isMarkedDone: () => isMarkedDone,
    explainMissing() {
      const body = excerpt()
      return `upstream returned HTTP ${upstream.status} but produced no translatable SSE events (content-type: ${
        upstream.headers.get('content-type') || 'missing'
      }${body && `; body: ${body}`})`
    },
  }
}

function eventObject({ event, data }: SseEvent): JsonObject | undefined {
  if (!data.trim()) return undefined
  let value: unknown
  try {
    value = JSON.parse(data)
  } catch {
    throw new Error('upstream SSE data frame is malformed')
  }
  if (!isObject(value)) return undefined
  return typeof value.type === 'string' || !event ? value : { ...value, type: event }
}

/** Passes a body on and keeps its beginning. */
function keepExcerpt(body: AsyncIterable<Uint8Array> | null): {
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
