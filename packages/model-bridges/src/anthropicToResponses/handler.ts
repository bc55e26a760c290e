/*
 * Takes a Messages request, finds its provider by the model's prefix, sends it on as a Responses
 * request and translates the answer back while it arrives. Both kinds of answer draw on one
 * generator of event lists: a streaming agent gets them as they come, another gets them collected
 * into one message. Refusals and failed connections are settled before anything is written, while
 * the status is still open. Once events flow, a failure of the upstream becomes an error event at
 * the end of the list.
 */
import { withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import {
  anthropicError,
  errorText,
  isOwnerBoundaryPending,
  keepStreamAlive,
  retryHeaders,
  sendJson,
  startEventStream,
} from '../shared/answers'
import { isObject, objectsOf, textOr } from '../shared/json'
import { isSystemOrderRefusal } from '../shared/systemOrderRefusal'
import { joinUpstreamAddress } from '../shared/upstreamAddress'
import { writeEvents } from '../sse/writer'
import type { JsonObject, LocalHandler, LocalHandlerContext } from '../types'
import { createMessageCollector } from './collectMessage'
import { connectionFailure, refusal, writeOwnerBoundaryPending } from './errors'
import { buildResponsesRequest, type ResponsesRequestOptions, sessionIdOf } from './request'
import { estimateTokens } from './tokenEstimate'
import { toolNameReader } from './toolNameReader'
import { isSearch } from './tools'
import { SseTranslator } from './translator'
import type { MessagesHandlerOptions, ProviderConfiguration, ResponsesHandlerOptions } from './types'
import { type ResponsesAnswer, sendOverNetwork } from './upstream'
import { collectToolUses, summarizeToolSchema } from './wireDiagnostics'

/** Also how much of an error body is looked at for the order of system messages. */
const SYSTEM_ORDER_PROBE_LIMIT = 64 * 1024

/** Answers Messages requests, and those for their token count, with a model that speaks OpenAI Responses. */
export const createResponsesHandler = ({ fetch, ...options }: ResponsesHandlerOptions): LocalHandler =>
  createMessagesHandler({ ...options, send: sendOverNetwork(fetch) })

/** The same for any way to the one who answers Responses requests. */
export function createMessagesHandler(options: MessagesHandlerOptions): LocalHandler {
  return async (context) => {
    const { body, res, url } = context
    // The query is cut off first, since agents ask for paths like
    // '/v1/messages/count_tokens?beta=true'. This comes before the checks of body and model, which
    // a count doesn't need.
    if (/\/count_tokens$/.test(url.split('?', 1)[0] ?? '')) {
      return sendJson(res, 200, { input_tokens: estimateTokens(body) })
    }
    if (!isObject(body)) {
      return sendJson(res, 400, anthropicError('invalid_request_error', 'the request has no JSON object'))
    }
    const model = textOr(body.model, '')
    const provider = providerOf(model, options.providers)
    if (!provider) return sendJson(res, 404, anthropicError('not_found_error', `no provider serves model '${model}'`))
    try {
      await answerWith(provider, model, body, context, options)
    } catch (error) {
      // The agent has gone, so there is nobody left to tell.
      if (context.signal.aborted || res.destroyed) return
      // With the headers out, neither status nor JSON body can follow, so the caller has to deal
      // with the error.
      if (res.headersSent) throw error
      if (isOwnerBoundaryPending(error)) return writeOwnerBoundaryPending(res, error)
      options.logger.warn('anthropic-responses bridge: upstream request failed', { reqId: context.reqId, err: error })
      sendJson(res, 502, connectionFailure(error))
    }
  }
}

function providerOf(model: string, providers: readonly ProviderConfiguration[]): ProviderConfiguration | undefined {
  // The longest prefix wins: of 'p/' and 'p/q/', the model 'p/q/m' gets the second. An empty
  // prefix fits every model but ranks last. Sorting touches only the filtered copy, not the
  // configured list.
  const fitting = providers.filter((provider) => model.startsWith(provider.prefix))
  return fitting.sort((a, b) => b.prefix.length - a.prefix.length)[0]
}

async function answerWith(
  provider: ProviderConfiguration,
  model: string,
  body: JsonObject,
  context: LocalHandlerContext,
  options: MessagesHandlerOptions,
): Promise<void> {
  const { res, headers, reqId } = context
  // A prefix with a slash at its end is only an address and is cut off, so 'p/m' is asked for as
  // 'm'. Any other prefix is part of the model's name and stays; signatures are then marked with
  // the upstream's host instead.
  const isNamespace = provider.prefix.endsWith('/')
  const request = {
    model: withoutContextMark(isNamespace ? model.slice(provider.prefix.length) : model),
    signaturePrefix: isNamespace ? provider.prefix : `${new URL(provider.upstreamBase).host}/`,
    sessionId: sessionIdOf(body, headers),
    forceStrict: options.wireDiagnosticsStrict === true,
  }
  if (options.wireDiagnostics) logShapes(body, context, options)

  const upstream = await send(provider, body, request, context, options)
  if (upstream.refused) {
    return sendJson(res, upstream.response.status, upstream.refused, retryHeaders(upstream.response))
  }
  const tools = objectsOf(body.tools)
  const names = toolNameReader(tools.map((tool) => String(tool.name)))
  const tier = body.speed === 'fast' ? provider.fastServiceTier : undefined
  const translator = new SseTranslator(model, tier, request.signaturePrefix, names, tools.some(isSearch))
  // Nothing is read from the upstream yet: the generator starts when one of the two writers below
  // asks for its first list.
  const events = translate(upstream.response, translator, (message, fields) =>
    options.logger.warn(message, { reqId, ...fields }),
  )
  await (body.stream === true ? stream(events, context) : answerWhole(events, context))
}

type Sent = { readonly response: ResponsesAnswer; readonly refused?: JsonObject }

async function send(
  provider: ProviderConfiguration,
  body: JsonObject,
  request: ResponsesRequestOptions,
  context: LocalHandlerContext,
  options: MessagesHandlerOptions,
): Promise<Sent> {
  // A rejection here ends the request before anything is sent, and createMessagesHandler turns it
  // into an answer.
  const own = await provider.buildHeaders({ sessionId: request.sessionId })
  const headers = { ...own, 'content-type': 'application/json', accept: 'text/event-stream' }
  const address = joinUpstreamAddress(provider.upstreamBase, '/responses', { invalidPath: 'invalid responses path' })
  const asked = buildResponsesRequest(body, provider, request)
  const response = await options.send(address, { headers, body: asked, signal: context.signal })
  if (response.status < 400) return { response }

  const text = await response.readErrorText(SYSTEM_ORDER_PROBE_LIMIT)
  // The second try has systemFirst set, so this branch can't be taken again and a request is
  // repeated at most once. The headers are built anew for it.
  if (!request.systemFirst && isSystemOrderRefusal(response.status, text)) {
    return send(provider, body, { ...request, systemFirst: true }, context, options)
  }
  return { response, refused: refusal(response.status, text) }
}

async function* translate(
  { events, headers }: ResponsesAnswer,
  translator: SseTranslator,
  warn: (message: string, fields?: JsonObject) => void,
): AsyncGenerator<JsonObject[], void, void> {
  // Tells an answer without a single usable event from one that began and then broke off, as the
  // two get different messages.
  let isTranslated = false
  try {
    for await (const list of events.lists) {
      const out: JsonObject[] = []
      for (const event of list) translator.handleEvent(event, event.type, out)
      isTranslated ||= out.length > 0
      if (out.length) yield out
      // Leaving the loop also closes the upstream's iterator, so nothing after the closing event
      // is read.
      if (translator.finished) return
    }
  } catch (error) {
    // The agent may already have part of the message, so the failure is passed on as closing
    // events and not thrown.
    warn('upstream stream failed', { err: error })
    yield translator.finish(`the upstream stream failed: ${errorText(error)}`)
    return
  }
  // This is the way of a 200 whose body is no event stream, such as a JSON error: the message then
  // describes what came instead.
  if (!isTranslated) {
    const contentType = headers.get('content-type') || '(missing)'
    const message = events.explainMissing()
    warn('upstream stream yielded no translatable events', { contentType, message })
    yield translator.finish(message)
    return
  }
  warn('upstream stream ended without a closing event')
  yield translator.finish()
}

async function stream(lists: AsyncIterable<JsonObject[]>, { res }: LocalHandlerContext): Promise<void> {
  startEventStream(res)
  // The pings bridge the silence before and between events. They have to end on failure too, or
  // they would go on for a stream that is over.
  const stopPings = keepStreamAlive(res, 'ping')
  try {
    for await (const events of lists) await writeEvents(res, events)
  } finally {
    stopPings()
  }
  res.end()
}

async function answerWhole(events: AsyncIterable<JsonObject[]>, { res }: LocalHandlerContext): Promise<void> {
  const collector = createMessageCollector()
  // The collector's add needs no 'this' and ignores the further arguments of forEach, so it can be
  // passed on as it is.
  for await (const some of events) some.forEach(collector.add)
  const { message, error } = collector.result()
  const { type } = isObject(error?.error) ? error.error : {}
  // Only here can a failure in the middle of the upstream's stream still become a status, because
  // nothing has been written. A 400 marks a request that would fail again unchanged.
  const refusedStatus = type === 'invalid_request_error' ? 400 : 502
  sendJson(res, error ? refusedStatus : 200, error ?? message)
}

function logShapes(body: JsonObject, { reqId }: LocalHandlerContext, { logger }: MessagesHandlerOptions): void {
  // Tools without a summary drop out of the list, since an empty array adds nothing in flatMap.
  const tools = objectsOf(body.tools).flatMap((tool) => summarizeToolSchema(tool) ?? [])
  logger.info('anthropic-responses bridge: wire diagnostics', { reqId, tools, toolUses: collectToolUses(body) })
}
