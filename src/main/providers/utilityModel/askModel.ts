/*
 * Sends one question as a single POST and turns the reply, streamed or not, into a trimmed text
 * with a flag for cut-off answers and four token counts. Both ways of reading end in the same
 * answer shape and count tokens through the same helper. A status that is not OK, or an error told
 * in the body or the stream, becomes a refusal with a status, from which callers derive a reason;
 * a stream that stops early or an overlong answer is a plain error instead. Nothing is retried or
 * remembered here.
 */
import { REASONING_EFFORTS } from '@marnu/maker-shared/modelCatalog'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { isObject, isText, numberOr, objectsOf, parseJson } from '@marnu/model-bridges/shared/json'
import { readEventObjects } from '@marnu/model-bridges/shared/streams'
import { MAX_ANSWER_BYTES, THINKING_TOKENS } from './limits'
import type { OfferedModel } from './offeredModels'
import type { TextFailure, TextRequest, UsedTokens } from './types'

type Question = Pick<TextRequest, 'system' | 'prompt' | 'maxTokens' | 'onText'>
type Tokens = Pick<UsedTokens, 'inputTokens' | 'outputTokens' | 'cacheReadTokens' | 'cacheCreateTokens'>

export interface ModelAnswer {
  /** Empty when the model said nothing. */
  readonly text: string
  /** False when there was no room for all that the model had to say. */
  readonly isWhole: boolean
  readonly used: Tokens
}

export class ModelRefusal extends Error {
  readonly status: number
  constructor(status: number) {
    // What it says in words can repeat what it was asked, and may stand in a log.
    super(`the model has refused (HTTP ${status})`)
    this.status = status
  }
  /**
   * The order matters: 429 must be taken out before the test for below 500, and 502 and 504 before
   * the rest of the 5xx. So 401 gives 'refused', 504 'unreachable' and 503 'failed'.
   */
  get reason(): TextFailure {
    if (this.status === 429) return 'rate_limited'
    if (this.status === 502 || this.status === 504) return 'unreachable'
    return this.status < 500 ? 'refused' : 'failed'
  }
}

/** Puts one question to a model, at the address that the model proxy gave for it. */
export async function askModel(
  fetch: typeof globalThis.fetch,
  address: string,
  { model, entry }: OfferedModel,
  question: Question,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'anthropic-version': '2023-06-01' },
    body: JSON.stringify(requestBody(model, entry, question)),
    signal,
  })
  // An error reply is read as a plain body even when it comes as an event stream, so that its HTTP
  // status reaches the refusal below.
  const isStream = response.ok && /event-stream/i.test(response.headers.get('content-type') ?? '')
  if (isStream) return readStream(response, question.onText)
  const text = await readBodyWithLimit(response.body, MAX_ANSWER_BYTES, 'the answer is too long')
  const body = parseJson(text)
  // A body that is no JSON object counts as an empty answer: with an OK status it gives the text
  // '' and zero tokens, not an error.
  const answer = isObject(body) ? body : {}
  // An error inside an OK reply has no status of its own, so it is given 500 and its reason is
  // 'failed'.
  if (!response.ok || isObject(answer.error)) {
    throw new ModelRefusal(response.ok ? 500 : response.status)
  }
  return { text: textOf(answer), isWhole: answer.stop_reason !== 'max_tokens', used: usedBy(answer) }
}

/** The text and what it has cost are all that counts here. */
async function readStream(response: Response, onText: Question['onText'] = () => true): Promise<ModelAnswer> {
  let said = ''
  let isOver = false
  let isWhole = true
  let usage: Readonly<Record<string, unknown>> = {}
  for await (const events of readEventObjects(response).lists) {
    const before = said
    for (const { type, delta, message, usage: used } of events) {
      if (type === 'error') throw new ModelRefusal(500)
      // What was read of the request can stand at the start, and what was written at the end.
      const told = isObject(message) ? message.usage : used
      // Later counts overwrite earlier ones field by field: { input_tokens: 12, output_tokens: 1 }
      // and then { output_tokens: 7 } leave 12 and 7.
      if (isObject(told)) usage = { ...usage, ...told }
      if (isObject(delta) && delta.type === 'text_delta' && isText(delta.text)) said += delta.text
      if (isObject(delta) && delta.stop_reason === 'max_tokens') isWhole = false
      isOver ||= type === 'message_stop'
    }
    if (said.length > MAX_ANSWER_BYTES) throw new Error('the answer is too long')
    // Asked at most once per list of events, and only if that list added text and there is more
    // than white space so far.
    const isOfUse = said === before || !said.trim() || onText(said.trim())
    // The empty text makes the caller count this as an invalid answer, while the tokens told so
    // far are still accounted for.
    if (!isOfUse) return { text: '', isWhole: false, used: usedBy({ usage }) }
  }
  // Without the closing event a broken connection would pass for a complete answer.
  if (!isOver) throw new Error('the answer broke off')
  return { text: said.trim(), isWhole, used: usedBy({ usage }) }
}

function requestBody(model: string, { efforts, effortsUnknown }: OfferedModel['entry'], question: Question) {
  const { system, prompt, maxTokens, onText } = question
  const leastEffort = REASONING_EFFORTS.find((effort) => effort !== 'none' && efforts.includes(effort))
  // A model whose efforts are unknown gets the extra room too, but no effort is sent for it. With
  // maxTokens 20 either case asks for 2020, so that thinking does not eat up the room for the
  // text.
  const mayThink = leastEffort !== undefined || effortsUnknown === true
  return {
    model,
    max_tokens: maxTokens + (mayThink ? THINKING_TOKENS : 0),
    system,
    messages: [{ role: 'user', content: prompt }],
    ...(onText ? { stream: true } : {}),
    ...(leastEffort ? { output_config: { effort: leastEffort } } : {}),
  }
}

/**
 * Blocks of other types, such as thinking, are dropped; the text blocks are joined with nothing
 * between them.
 */
const textOf = (answer: Readonly<Record<string, unknown>>) =>
  objectsOf(answer.content)
    .flatMap(({ type, text }) => (type === 'text' && isText(text) ? [text] : []))
    .join('')
    .trim()

function usedBy({ usage }: Readonly<Record<string, unknown>>): Tokens {
  const told = isObject(usage) ? usage : {}
  return {
    inputTokens: numberOr(told.input_tokens, 0),
    outputTokens: numberOr(told.output_tokens, 0),
    cacheReadTokens: numberOr(told.cache_read_input_tokens, 0),
    cacheCreateTokens: numberOr(told.cache_creation_input_tokens, 0),
  }
}
