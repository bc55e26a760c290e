/*
 * Answers a Responses request through a Chat Completions upstream, giving back either one JSON
 * object or a lazily read stream of events. answerWithChat builds the chat body, send does the
 * HTTP exchange, and a translator made for this one request turns the upstream's answer into
 * events. A request without streaming runs through the same events, and whole keeps only the last
 * of them. Once a stream has begun its status is settled at 200, so a later failure can only be
 * told as an event.
 */
import { randomBytes } from 'node:crypto'
import { errorText, isOwnerBoundaryPending, openAiError, retryHeaders } from '../shared/answers'
import { readErrorText } from '../shared/bodies'
import { isObject, isText, objectsOf, parseJson, textOr } from '../shared/json'
import { isSystemOrderRefusal } from '../shared/systemOrderRefusal'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import { joinUpstreamAddress } from '../shared/upstreamAddress'
import type { BridgeLogger, FetchFunction, JsonObject, UpstreamResponse } from '../types'
import type { ChatCapabilities } from './capabilities'
import { translateAnswer } from './events'
import { failureCode, isSpoiltCall, MAX_ERROR_BODY_CHARS, type UpstreamFailure } from './failures'
import { buildChatRequest } from './request'
import { withSessionHeader } from './sessionHeader'
import { withoutLateSystemMessages } from './systemOrder'
import { ChatSseTranslator } from './translator'

/**
 * A route that has a user-agent of its own replaces this one in requestHeaders.
 */
const USER_AGENT = 'marnu-chat-bridge'

export interface ResponsesChatOptions {
  /** Base address of the provider; the request path is appended to it. */
  readonly upstreamBase: string
  /** Defaults to "/chat/completions". */
  readonly requestPath?: string
  /** The route's own headers, its credential included. Nothing of the agent's request headers goes upstream. */
  readonly headers: Readonly<Record<string, string>> | (() => Promise<Readonly<Record<string, string>>>)
  /**
   * Should resolve for error statuses too: a rejection becomes a 502, while a status from 400 up
   * has its body read and passed on.
   */
  readonly fetch: FetchFunction
  readonly logger: BridgeLogger
  /** By the upstream's name of the model. */
  readonly capabilities?: ChatCapabilities | ((model: string) => ChatCapabilities)
  /** The upstream's name of a model, where it differs. */
  readonly upstreamModel?: (model: string) => string
  /** Last changes that a provider needs. */
  readonly normalizeBody?: (body: JsonObject) => JsonObject
  /** The header by which the service tells conversations apart. */
  readonly sessionHeader?: string
  /** Only for our own adapters of other protocols. */
  readonly acceptsEncryptedReasoning?: boolean
  /** The agent gives back only reasoning that is signed. */
  readonly signsReasoning?: boolean
}

export interface ResponsesRequest {
  readonly reqId: string
  /**
   * Unchecked input; answerWithChat refuses with 400 whatever isObject does not accept.
   */
  readonly body: unknown
  /** Lower-case names. */
  readonly headers: Readonly<Record<string, unknown>>
  readonly signal?: AbortSignal
}

/** One object, or the events of a stream in one list for each piece of the upstream's. */
export type BridgeAnswer = { readonly status: number; readonly headers: Readonly<Record<string, string>> } & (
  | { readonly json: unknown }
  | { readonly events: AsyncIterable<readonly JsonObject[]> }
)

/** Answers one Responses request with a model that speaks Chat Completions. */
export async function answerWithChat(request: ResponsesRequest, options: ResponsesChatOptions): Promise<BridgeAnswer> {
  const { body, reqId } = request
  if (!isObject(body))
    return errorAnswer(400, 'invalid_request_error', 'invalid_json', 'the request has no JSON object')
  const model = textOr(body.model, '')
  const upstreamModel = options.upstreamModel?.(model) ?? model
  const capabilities = readCapabilities(options, upstreamModel)
  // The request builder and the translator get the same host, port included, so that data a
  // provider sent along goes back to that provider alone. An invalid base address throws here,
  // outside both try blocks.
  const { host } = new URL(options.upstreamBase)
  let chat: ReturnType<typeof buildChatRequest>
  try {
    chat = buildChatRequest({ ...body, model: upstreamModel }, capabilities, host)
  } catch (error) {
    // Only a feature that chat cannot express is answered with 400; other errors go on to the
    // caller.
    if (!(error instanceof UnsupportedResponsesFeatureError)) throw error
    return errorAnswer(400, 'invalid_request_error', 'unsupported_feature', error.message)
  }
  // Made before sending because a refusal may need it too. Eight random bytes give an id of
  // "resp_" and 16 hex digits. usedCallIds gathers the call ids in the input, so that a repeated
  // one can be renamed.
  const translator = new ChatSseTranslator({
    // Every event repeats it.
    responseId: `resp_${randomBytes(8).toString('hex')}`,
    model,
    toolContext: chat.toolContext,
    inlineReasoning: capabilities.inlineReasoning,
    acceptsEncryptedReasoning: options.acceptsEncryptedReasoning,
    signsReasoning: options.signsReasoning && capabilities.reasoningHistoryField !== undefined,
    usedCallIds: new Set(objectsOf(body.input).flatMap(({ call_id: id }) => (isText(id) ? [id] : []))),
    upstream: host,
  })
  // Only a literal true asks for a stream; a missing value gets the whole answer.
  const isStream = body.stream === true
  let outcome: Awaited<ReturnType<typeof send>>
  try {
    outcome = await send(chat.body, request, options)
  } catch (error) {
    // After an abort nobody waits for a 502, so the error is rethrown, as are those that
    // isOwnerBoundaryPending recognises.
    if (request.signal?.aborted || isOwnerBoundaryPending(error)) throw error
    options.logger.warn('responses-chat bridge: upstream request failed', { reqId, err: error })
    return errorAnswer(502, 'server_error', 'upstream_unreachable', errorText(error))
  }
  if ('refused' in outcome) return refused(outcome.refused, outcome.retry, translator, isStream)
  // Still undefined when the answer is returned, because onFailure runs while the events are read.
  // That is why whole gets a function and asks for the status after its loop; with no recorded
  // status it is 502.
  let failure: UpstreamFailure | undefined
  const events = translateAnswer(outcome.answer, {
    translator,
    onFailure: (error) => {
      failure = error
    },
    onBroken: (reason) => options.logger.warn('responses-chat bridge: upstream answer broke off', { reqId, reason }),
  })
  return isStream ? eventStream(events) : whole(events, () => failure?.status ?? 502)
}

const readCapabilities = ({ capabilities = {} }: ResponsesChatOptions, model: string): ChatCapabilities =>
  typeof capabilities === 'function' ? capabilities(model) : capabilities

/**
 * An answer still has its body unread; a refusal already has it as text.
 */
type Outcome =
  { readonly answer: UpstreamResponse } | { readonly refused: UpstreamFailure; readonly retry: Record<string, string> }

/**
 * Posts the body, and posts it again only when the upstream objects to the order of system
 * messages. The loop has no counter: it ends because withoutLateSystemMessages must give something
 * falsy once nothing is left to move.
 */
async function send(chatBody: JsonObject, request: ResponsesRequest, options: ResponsesChatOptions): Promise<Outcome> {
  const address = joinUrl(options.upstreamBase, options.requestPath ?? '/chat/completions')
  const headers = await requestHeaders(request, options)
  // Runs once, before the loop, so a repeated attempt reorders the normalized body.
  let body = options.normalizeBody?.(chatBody) ?? chatBody
  for (;;) {
    const init = { method: 'POST', headers, body: JSON.stringify(body), signal: request.signal }
    const answer = await options.fetch(address, init)
    if (answer.status < 400) return { answer }
    // A body can be read only once, so this text serves both the check for reordering and the
    // refusal.
    const text = await readErrorText(answer.body, MAX_ERROR_BODY_CHARS)
    const reordered = isSystemOrderRefusal(answer.status, text) && withoutLateSystemMessages(body)
    if (!reordered) {
      return { refused: { status: answer.status, body: text }, retry: retryHeaders(answer) }
    }
    options.logger.info('responses-chat bridge: the model takes one system message only', { reqId: request.reqId })
    body = reordered
  }
}

/**
 * The order decides who wins. Names are lower-cased so that a route's "User-Agent" replaces the
 * default instead of standing beside it, and the last two are set afterwards, so a route's
 * "Accept" is overwritten.
 */
async function requestHeaders(request: ResponsesRequest, options: ResponsesChatOptions) {
  const own = typeof options.headers === 'function' ? await options.headers() : options.headers
  const headers: Record<string, string> = { 'user-agent': USER_AGENT }
  for (const [name, value] of Object.entries(own)) headers[name.toLowerCase()] = value
  headers['content-type'] = 'application/json'
  headers.accept = 'text/event-stream'
  return options.sessionHeader ? withSessionHeader(headers, options.sessionHeader, request.headers) : headers
}

/**
 * The pattern must match the whole path. A query such as "?version=1" passes; spaces, backslashes
 * and "#" do not.
 */
export const joinUrl = (base: string, path: string): string =>
  joinUpstreamAddress(base, path, {
    invalidPath: 'invalid chat completions path',
    allowed: /^[\w\-.~%!$&()*+,;=:@/?]*$/,
  })

function refused(
  { status, body }: UpstreamFailure,
  retry: Record<string, string>,
  translator: ChatSseTranslator,
  isStream: boolean,
): BridgeAnswer {
  const answer = parseJson(body)
  const error = isObject(answer) && isObject(answer.error) ? answer.error : isObject(answer) ? answer : {}
  // The first text wins. For {"error":"no such model"} there is no error object, so the second
  // entry supplies the message.
  const message = [error.message, answer && isObject(answer) && answer.error, error.detail, body.trim()].find(isText)
  const text = message ?? `upstream answered ${status}`
  const code = failureCode({ ...error, message: text })
  // The upstream's status is dropped here in favour of a 200 stream whose only list holds the
  // failure.
  if (isStream && code === 'context_length_exceeded') {
    // The agent makes room and goes on when the stream says so; a plain refusal would end its turn.
    return eventStream(only(translator.fail(text, code)))
  }
  // The model's own call was at fault rather than the request, hence 502 instead of the upstream's
  // status.
  if (isSpoiltCall(error)) return errorAnswer(502, 'server_error', code, text, retry)
  const type = textOr(error.type, 'api_error')
  // A numeric code is not text, so {"code":429} without a type gives "api_error" as both type and
  // code.
  return errorAnswer(status, type, isText(error.code) ? error.code : type, text, retry)
}

function errorAnswer(
  status: number,
  type: string,
  code: string,
  message: string,
  headers: Record<string, string> = {},
): BridgeAnswer {
  return { status, headers, json: openAiError(type, code, message) }
}

const eventStream = (events: AsyncIterable<JsonObject[]>): BridgeAnswer => ({ status: 200, headers: {}, events })

async function* only(events: JsonObject[]): AsyncGenerator<JsonObject[]> {
  yield events
}

/**
 * An empty list keeps the event seen before it. Only "failed" becomes an error; an incomplete
 * response still goes out with 200 and the output it has.
 */
async function whole(events: AsyncIterable<JsonObject[]>, failureStatus: () => number): Promise<BridgeAnswer> {
  let last: JsonObject | undefined
  for await (const list of events) last = list.at(-1) ?? last
  const response = isObject(last?.response) ? last.response : {}
  if (response.status !== 'failed') return { status: 200, headers: {}, json: response }
  const error = isObject(response.error) ? response.error : {}
  return errorAnswer(failureStatus(), 'server_error', textOr(error.code, 'server_error'), textOr(error.message, ''))
}
