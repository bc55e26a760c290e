import { StringDecoder } from 'node:string_decoder'
import { createParser } from 'eventsource-parser'
import { errorInLine } from './strayErrors'

/** How some services say that the stream is complete. It arrives as the data of an ordinary event. */
export const SSE_DONE = '[DONE]'

export interface SseEvent {
  /** Nothing stands for "message". */
  readonly event?: string
  readonly data: string
  readonly id?: string
}

export class SseEventTooLongError extends Error {
  override readonly name = 'SseEventTooLongError'
}

export interface SseReaderOptions {
  /** The most characters that one event may have. Generated images come as one event. */
  readonly maxEventChars?: number
}

const MAX_EVENT_CHARS = 64 * 1024 * 1024

/**
 * Reads server-sent events from the body of an answer: one list for each piece that arrives with finished events, so that
 * whoever passes them on writes once for each. The source is asked for more only when the list has been taken; leaving the
 * loop cancels it. An event without its closing blank line at the end of the stream counts, since some services leave that
 * out; whether an answer is complete only its protocol can say.
 */
export async function* readSseEvents(
  source: AsyncIterable<Uint8Array>,
  { maxEventChars = MAX_EVENT_CHARS }: SseReaderOptions = {},
): AsyncGenerator<readonly SseEvent[], void, void> {
  let events: SseEvent[] = []
  const parser = createParser({
    maxBufferSize: maxEventChars,
    onEvent: (event) => events.push(event),
    onError(error) {
      if (error.type === 'max-buffer-size-exceeded') {
        throw new SseEventTooLongError(`an event of the stream is longer than ${maxEventChars} characters`)
      }
      // Other unknown fields are no fault: the format asks to pass over them.
      const told = errorInLine(error.line ?? '')
      if (told) events.push({ data: JSON.stringify(told) })
    },
  })
  // Its texts take one byte for each character where that will do, unlike those of TextDecoder: all that follows is faster.
  const decoder = new StringDecoder('utf8')
  let hasBegun = false
  const take = (text: string) => {
    events = []
    if (text) parser.feed(hasBegun ? text : text.replace(/^\uFEFF/, ''))
    hasBegun ||= text !== ''
    return events
  }
  for await (const bytes of source) {
    const finished = take(decoder.write(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)))
    if (finished.length) yield finished
  }
  const last = take(`${decoder.end()}\n\n`)
  if (last.length) yield last
}
