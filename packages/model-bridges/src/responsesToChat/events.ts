import { errorText } from '../shared/answers'
import { readBodyWithLimit } from '../shared/bodies'
import { parseJson } from '../shared/json'
import { eventObject, keepExcerpt, noEventsMessage } from '../shared/streams'
import { readSseEvents, SSE_DONE } from '../sse/reader'
import type { JsonObject, UpstreamResponse } from '../types'
import { failureOf, type UpstreamFailure } from './failures'
import type { ChatSseTranslator } from './translator'

export const MAX_RESPONSE_BODY_BYTES = 64 * 1024 * 1024

export interface EventContext {
  readonly translator: ChatSseTranslator
  readonly onFailure: (failure: UpstreamFailure) => void
  /** Why the answer stopped, in a word for the log. */
  readonly onBroken: (reason: string) => void
}

/** The events of the answer, one list for each piece of the upstream's. The last list always ends the response. */
export async function* translateAnswer(
  upstream: UpstreamResponse,
  context: EventContext,
): AsyncGenerator<JsonObject[], void, void> {
  const { translator, onBroken } = context
  try {
    if (/\bjson\b/i.test(upstream.headers.get('content-type') ?? ''))
      yield takeWhole(await readWhole(upstream), context)
    else yield* translateStream(upstream, context)
  } catch (error) {
    onBroken(errorText(error))
    // What was lost after the finish reason is at most the count of tokens.
    yield translator.pendingFinishReason ? translator.end() : translator.fail(errorText(error))
  }
}

async function* translateStream(upstream: UpstreamResponse, context: EventContext): AsyncGenerator<JsonObject[]> {
  const { translator, onBroken } = context
  const { source, excerpt } = keepExcerpt(upstream.body)
  let hasFrames = false
  for await (const event of readSseEvents(source)) {
    if (event.data.trim() === SSE_DONE) {
      translator.markTerminal()
      break
    }
    const chunk = eventObject(event)
    if (!chunk) continue
    hasFrames = true
    yield take(chunk, context)
    if (translator.terminal) return
  }
  if (!hasFrames) {
    const reason = noEventsMessage(upstream, excerpt())
    onBroken(reason)
    yield translator.fail(reason)
  } else {
    const events = translator.end()
    if (events.at(-1)?.type === 'response.failed') onBroken('incomplete stream')
    yield events
  }
}

const readWhole = async (upstream: UpstreamResponse) =>
  parseJson(await readBodyWithLimit(upstream.body, MAX_RESPONSE_BODY_BYTES, 'the upstream answer is too long'))

function takeWhole(answer: unknown, context: EventContext): JsonObject[] {
  const events = take(answer, context)
  return [...events, ...context.translator.end()]
}

function take(chunk: unknown, { translator, onFailure }: EventContext): JsonObject[] {
  const failed = failureOf(chunk)
  if (!failed) return translator.push(chunk)
  onFailure(failed.failure)
  return translator.fail(failed.message, failed.code)
}
