/*
 * Turns an upstream's Chat Completions answer, a single JSON body or a stream, into lists of
 * Responses events. Both ways lead each chunk through take, which hands errors to the translator's
 * fail and the rest to its push. The translator holds the state of the answer, so one context
 * serves one answer. When the input is over, its end gives the closing events.
 */
import { errorText } from '../shared/answers'
import { readBodyWithLimit } from '../shared/bodies'
import { parseJson } from '../shared/json'
import { readEventObjects } from '../shared/streams'
import type { JsonObject, UpstreamResponse } from '../types'
import { failureOf, type UpstreamFailure } from './failures'
import type { ChatSseTranslator } from './translator'

/**
 * This bounds a JSON answer, which is held in memory as a whole. The stream path does not use it.
 */
const MAX_RESPONSE_BODY_BYTES = 64 * 1024 * 1024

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
    // An answer without a content type is read as a stream.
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
  const { lists, isMarkedDone, explainMissing } = readEventObjects(upstream)
  let hasFrames = false
  for await (const chunks of lists) {
    hasFrames = true
    const events: JsonObject[] = []
    for (const chunk of chunks) take(chunk, context, events)
    // The list goes out before the terminal check, since it may hold the very events that end the
    // response.
    yield events
    if (translator.terminal) return
  }
  // The translator has to know of the mark before end() decides how the response closes.
  if (isMarkedDone()) translator.markTerminal()
  if (!hasFrames) {
    const reason = explainMissing()
    onBroken(reason)
    yield translator.fail(reason)
  } else {
    const events = translator.end()
    // Here the stream had frames but the translator still closes it as failed, so the log gets a
    // reason too.
    if (events.at(-1)?.type === 'response.failed') onBroken('incomplete stream')
    yield events
  }
}

const readWhole = async (upstream: UpstreamResponse) =>
  parseJson(await readBodyWithLimit(upstream.body, MAX_RESPONSE_BODY_BYTES, 'the upstream answer is too long'))

function takeWhole(answer: unknown, context: EventContext): JsonObject[] {
  const events: JsonObject[] = []
  take(answer, context, events)
  events.push(...context.translator.end())
  return events
}

function take(chunk: unknown, { translator, onFailure }: EventContext, events: JsonObject[]): void {
  const failed = failureOf(chunk)
  // With `stop` pending, a late error frame closes the answer by end() and onFailure is not
  // called. With `error` pending, the frame is reported as a failure.
  const { pendingFinishReason } = translator
  // The answer had ended before, and its reason says more.
  if (failed && pendingFinishReason && pendingFinishReason !== 'error') return void events.push(...translator.end())
  if (failed) onFailure(failed.failure)
  events.push(...(failed ? translator.fail(failed.message, failed.code) : translator.push(chunk)))
}
