/*
 * These test helpers stand on both sides of the bridge. On the upstream side they give it either a
 * real fetch in the shape of the bridge's own fetch type, or a scripted event stream. On the
 * agent's side they read the bridge's events back, rebuild the output items from them and shorten
 * those for comparison. A test usually passes a body through readEvents, then assemble, then
 * inShort.
 */
import { isObject, objectsOf } from '../shared/json'
import { readSseEvents } from '../sse/reader'
import type { FetchFunction, JsonObject } from '../types'

export const webFetch: FetchFunction = async (address, { body, ...init }) => {
  const { status, headers, body: answer } = await fetch(address, { ...init, body: body as string })
  return { status, headers, body: answer }
}

/**
 * An upstream that answers with these frames, cut at awkward places. An error breaks the connection, and bytes go out as
 * they are.
 */
export function framesFetch(frames: readonly unknown[], requests: JsonObject[] = []): FetchFunction {
  return async (_address, { body }) => {
    requests.push(JSON.parse(String(body)))
    async function* bytes() {
      for (const frame of frames) {
        if (frame instanceof Error) throw frame
        // A string stands behind `data: ` without quoting, so a test can send `[DONE]` or broken
        // JSON. A Buffer goes out without this framing.
        const data = typeof frame === 'string' ? frame : JSON.stringify(frame)
        const text = Buffer.isBuffer(frame) ? frame : Buffer.from(`data: ${data}\n\n`)
        // Seven bytes at a time cut through field names, JSON and multi-byte characters: a frame
        // of 20 bytes goes out as 7, 7 and 6.
        for (let at = 0; at < text.length; at += 7) yield text.subarray(at, at + 7)
      }
    }
    return { status: 200, headers: new Headers({ 'content-type': 'text/event-stream' }), body: bytes() }
  }
}

export async function readEvents(body: AsyncIterable<Uint8Array>): Promise<JsonObject[]> {
  const events: JsonObject[] = []
  for await (const some of readSseEvents(body)) events.push(...some.map(({ data }) => JSON.parse(data)))
  return events
}

/**
 * Builds the output items from the events alone, as an agent does, and fails where an event says something else than the
 * ones before it.
 */
export function assemble(events: readonly JsonObject[]): { items: JsonObject[]; last: JsonObject } {
  const added = new Map<number, JsonObject>()
  const done = new Map<number, JsonObject>()
  const texts = new Map<string, string>()
  events.forEach((event, sequence) => {
    const { type, output_index, item } = event
    // Sequence numbers have to start at 0 and have no gaps, over all events of the response.
    if (event.sequence_number !== sequence) throw new Error(`event ${sequence} has number ${event.sequence_number}`)
    const index = Number(output_index)
    if (type === 'response.output_item.added' && isObject(item)) added.set(index, item)
    else if (output_index !== undefined && !added.has(index)) throw new Error(`${type} for an unknown item`)
    // Deltas are gathered by item and part: content part 1 of item 2 is `2/1`. Events with neither
    // index count as part 0.
    const place = `${index}/${event.content_index ?? event.summary_index ?? 0}`
    if (event.item_id !== undefined && event.item_id !== added.get(index)?.id) throw new Error(`${type} has a wrong id`)
    if (/\.delta$/.test(String(type))) texts.set(place, (texts.get(place) ?? '') + event.delta)
    const whole = /\.done$/.test(String(type)) ? (event.text ?? event.refusal ?? event.arguments) : undefined
    // An empty text also needs a delta before it, because a place without deltas holds undefined
    // and not ''.
    if (whole !== undefined && whole !== texts.get(place)) throw new Error(`${type} differs from its deltas`)
    if (type === 'response.output_item.done' && isObject(item)) {
      if (done.has(index)) throw new Error(`item ${index} ends twice`)
      for (const field of ['id', 'type', 'call_id', 'name'] as const) {
        if (item[field] !== added.get(index)?.[field]) throw new Error(`${field} of item ${index} changed`)
      }
      done.set(index, item)
    }
  })
  const last = events.at(-1) ?? {}
  // Items may end in another order than they began, so they are sorted by output index. An item
  // that was added but never done is left out.
  return { items: [...done].sort(([a], [b]) => a - b).map(([, item]) => item), last }
}

/** An item in short: what the agent makes of it. */
export function inShort(item: JsonObject): unknown {
  if (item.type === 'reasoning') return { thinks: objectsOf(item.summary).map((part) => part.text) }
  if (item.type === 'message') return objectsOf(item.content).map((part) => part.text ?? { refuses: part.refusal })
  const { call_id, name, namespace, type } = item
  return [type, call_id, namespace ? `${namespace}/${name}` : name, item.input ?? item.arguments]
}
