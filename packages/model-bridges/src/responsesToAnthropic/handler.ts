/*
 * Answers one Responses request by making one Anthropic Messages request and translating what
 * comes back. The body is translated first, so an unsupported feature is refused before anything
 * goes upstream. After `send`, the status decides: `refuse` reads an error body, `answer` feeds
 * the events to the translator. That translator is made anew for each request because it keeps the
 * state of the response. A successful answer is read as events in either case; the agent's
 * `stream` flag decides whether it gets events or one JSON body at the end.
 */
import { CONTEXT_OVERFLOW } from '@marnu/maker-shared/contextOverflow'
import {
  errorText,
  isOwnerBoundaryPending,
  keepStreamAlive,
  openAiError,
  retryHeaders,
  sendJson,
  startEventStream,
} from '../shared/answers'
import { BLOCKED } from '../shared/blockedAnswers'
import { readErrorText } from '../shared/bodies'
import { isObject, parseJson, textOr } from '../shared/json'
import { readEventObjects } from '../shared/streams'
import type { ToolMapping } from '../shared/toolMapping'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import { joinUpstreamAddress } from '../shared/upstreamAddress'
import { writeEvents } from '../sse/writer'
import type {
  BridgeLogger,
  FetchFunction,
  JsonObject,
  LocalHandler,
  LocalHandlerContext,
  UpstreamResponse,
} from '../types'
import { buildAnthropicRequest } from './request'
import { AnthropicSseTranslator } from './translator'

const MAX_ERROR_BODY_BYTES = 64 * 1024
const ANTHROPIC_VERSION = '2023-06-01'

export interface ResponsesAnthropicOptions {
  /** Base address of the provider, with or without "/v1". */
  readonly upstreamBase: string
  /** Defaults to "/v1/messages". */
  readonly requestPath?: string
  /** The route's own headers, its credential included. Nothing of the agent's request headers goes upstream. */
  readonly headers: Readonly<Record<string, string>> | (() => Promise<Readonly<Record<string, string>>>)
  /**
   * Must return answers of 400 and above like others, since `refuse` reads them. What it throws
   * counts as no answer and becomes a 502, except after an abort or for a pending owner boundary.
   */
  readonly fetch: FetchFunction
  readonly logger: BridgeLogger
  /** The upstream's name of a model, where it differs. */
  readonly upstreamModel?: (model: string) => string
  /**
   * Is asked with the upstream's name of the model, not the agent's.
   */
  readonly maxOutputTokens?: (model: string) => number | undefined
  /** On unless false. "top-level" for services that place one breakpoint themselves. */
  readonly promptCaching?: boolean | 'top-level'
}

/** Answers Responses requests with a model that speaks Anthropic Messages. */
export function createResponsesAnthropicHandler(options: ResponsesAnthropicOptions): LocalHandler {
  return async (context) => {
    const { body, res, signal } = context
    if (!isObject(body)) {
      return sendJson(res, 400, openAiError('invalid_request_error', 'invalid_json', 'the request has no JSON object'))
    }
    const wireModel = textOr(body.model, '')
    const upstreamModel = options.upstreamModel?.(wireModel) ?? wireModel
    const request = prepare(body, upstreamModel, options)
    if (request instanceof UnsupportedResponsesFeatureError) {
      return sendJson(res, 400, openAiError('invalid_request_error', 'unsupported_feature', request.message))
    }
    let upstream: UpstreamResponse
    try {
      upstream = await send(request.body, options, signal)
    } catch (error) {
      // The agent has gone, so there is nobody to answer and nothing to log.
      if (signal.aborted) return
      // Left to the caller of the handler; a 502 here would hide it behind an ordinary upstream
      // failure.
      if (isOwnerBoundaryPending(error)) throw error
      options.logger.warn('responses-anthropic bridge: upstream request failed', { reqId: context.reqId, err: error })
      return sendJson(res, 502, openAiError('server_error', 'upstream_unreachable', errorText(error)))
    }
    // The mapping made with the request leads the upstream's tool names back to the agent's, so
    // `ns__run` becomes `run` in namespace `ns`.
    const translator = new AnthropicSseTranslator({ wireModel, upstreamModel, mapping: request.mapping })
    if (upstream.status >= 400) return refuse(upstream, translator, context)
    await answer(upstream, translator, context, options.logger)
  }
}

/**
 * Gives an unsupported feature back as a value, which the handler turns into a 400. Any other
 * error is thrown on.
 */
function prepare(
  body: JsonObject,
  model: string,
  { maxOutputTokens, promptCaching = true }: ResponsesAnthropicOptions,
): { body: JsonObject; mapping: ToolMapping } | UnsupportedResponsesFeatureError {
  try {
    return buildAnthropicRequest(body, { model, promptCaching, maxOutputTokens: maxOutputTokens?.(model) })
  } catch (error) {
    if (error instanceof UnsupportedResponsesFeatureError) return error
    throw error
  }
}

async function send(body: JsonObject, options: ResponsesAnthropicOptions, signal: AbortSignal) {
  // A function is called for every request, so a credential that changes is read afresh. If it
  // fails, the caller's `catch` treats that like a failed request.
  const own = typeof options.headers === 'function' ? await options.headers() : options.headers
  const headers: Record<string, string> = { 'anthropic-version': ANTHROPIC_VERSION }
  // Names are put in lower case so that a route's `Anthropic-Version` replaces the default and
  // does not stand beside it. The two headers set after the loop win over the route's, because the
  // body is JSON and the answer is read as events.
  for (const [name, value] of Object.entries(own)) headers[name.toLowerCase()] = value
  headers['content-type'] = 'application/json'
  headers.accept = 'text/event-stream'
  const address = joinAnthropicMessagesUrl(options.upstreamBase, options.requestPath ?? '/v1/messages')
  return options.fetch(address, { method: 'POST', headers, body: JSON.stringify(body), signal })
}

export function joinAnthropicMessagesUrl(base: string, path: string): string {
  const invalidPath = 'invalid Anthropic messages path'
  if (/%(2f|5c)/i.test(path)) throw new Error(invalidPath)
  return joinUpstreamAddress(base, path, { invalidPath, sharesVersion: true })
}

async function refuse(upstream: UpstreamResponse, translator: AnthropicSseTranslator, context: LocalHandlerContext) {
  const text = await readErrorText(upstream.body, MAX_ERROR_BODY_BYTES)
  const body = parseJson(text)
  // An error body need not be JSON. A plain text is then used as the message with type
  // `api_error`, and an empty one gives, for status 503, `upstream answered 503`.
  const error = isObject(body) && isObject(body.error) ? body.error : {}
  const type = textOr(error.type, 'api_error')
  const message = textOr(error.message, text.trim() || `upstream answered ${upstream.status}`)
  // Without a stream, an overflow goes out below with the upstream's status like any other
  // refusal.
  if (CONTEXT_OVERFLOW.test(message) && wantsStream(context)) {
    // Only in the stream does the agent understand that the context is full.
    startEventStream(context.res)
    await writeEvents(context.res, translator.fail(message, 'context_length_exceeded'))
    return void context.res.end()
  }
  sendJson(context.res, upstream.status, openAiError(type, textOr(error.code, type), message), retryHeaders(upstream))
}

const wantsStream = ({ body }: LocalHandlerContext) => isObject(body) && body.stream === true

async function answer(
  upstream: UpstreamResponse,
  translator: AnthropicSseTranslator,
  context: LocalHandlerContext,
  logger: BridgeLogger,
): Promise<void> {
  const { reqId, res, signal } = context
  const isStream = wantsStream(context)
  if (isStream) startEventStream(res)
  // Covers the time in which the upstream is silent. It has to be stopped before the response
  // ends, which `finally` does on every way out.
  const stopKeepalives = isStream ? keepStreamAlive(res, 'keepalive') : () => {}
  let last: JsonObject | undefined
  const give = async (events: readonly JsonObject[]) => {
    // A list can translate to no events, and then the earlier last event must stay. Without a
    // stream it is the only thing kept, and the JSON answer is read from it.
    last = events.at(-1) ?? last
    if (isStream) await writeEvents(res, events)
  }
  const { lists, explainMissing } = readEventObjects(upstream)
  let hasEvents = false
  try {
    for await (const list of lists) {
      hasEvents = true
      await give(list.flatMap((event) => translator.push(event)))
      // The response is complete, so later lists are not waited for.
      if (translator.terminal) break
    }
    // The agent needs a closing event, so one is made when the upstream gave none. `hasEvents`
    // tells a stream that broke off from a body that held no events, such as a JSON error.
    if (!translator.terminal) {
      const reason = hasEvents ? 'the upstream ended the stream before the message was complete' : explainMissing()
      logger.warn('responses-anthropic bridge: incomplete upstream stream', { reqId, hasEvents, reason })
      await give(translator.fail(reason))
    }
  } catch (error) {
    if (signal.aborted || res.destroyed) return
    logger.warn('responses-anthropic bridge: upstream stream failed', { reqId, err: error })
    // In a stream the start has already been sent, so the failure can only be told as a last
    // event.
    await give(translator.fail(`the upstream stream failed: ${errorText(error)}`))
  } finally {
    stopKeepalives()
  }
  if (isStream) return void res.end()
  const response = isObject(last?.response) ? last.response : {}
  // An incomplete response, such as one cut at the token limit, still goes out with 200 and its
  // own status inside.
  if (response.status !== 'failed') return sendJson(res, 200, response)
  const error = isObject(response.error) ? response.error : {}
  const code = textOr(error.code, 'server_error')
  sendJson(res, code === BLOCKED.code ? 400 : 502, openAiError('server_error', code, String(error.message)))
}
