import { createParser } from 'eventsource-parser'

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
 * Reads server-sent events from the body of an answer, one piece at a time: the source is asked for more only when every
 * event has been taken. Leaving the loop cancels the source. An event without its closing blank line at the end of the
 * stream counts, since some services leave that out; whether an answer is complete only its protocol can say.
 */
export async function* readSseEvents(
  source: AsyncIterable<Uint8Array>,
  { maxEventChars = MAX_EVENT_CHARS }: SseReaderOptions = {},
): AsyncGenerator<SseEvent, void, void> {
  let events: SseEvent[] = []
  const parser = createParser({
    maxBufferSize: maxEventChars,
    onEvent: (event) => events.push(event),
    onError(error) {
      // Unknown fields are no fault: the format asks to pass over them.
      if (error.type === 'max-buffer-size-exceeded') {
        throw new SseEventTooLongError(`an event of the stream is longer than ${maxEventChars} characters`)
      }
    },
  })
  const decoder = new TextDecoder()
  const take = (text: string) => {
    events = []
    if (text) parser.feed(text)
    return events
  }
  for await (const bytes of source) yield* take(decoder.decode(bytes, { stream: true }))
  yield* take(`${decoder.decode()}\n\n`)
}
