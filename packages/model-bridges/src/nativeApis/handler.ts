import { createHandlerThroughResponses, type ThroughResponsesOptions } from '../anthropicToChat'
import { type AnswerResponses, answerWithChat, asHandler, type ResponsesChatOptions } from '../responsesToChat'
import { isObject, parseJson } from '../shared/json'
import type { FetchFunction, JsonObject, LocalHandler, UpstreamResponse } from '../types'
import { type AssistantMessageEvent, callNativeApi, type NativeCall, type NativeModel } from './adapters'
import { chatChunk, closingChunks } from './chunks'
import { toNativeContext } from './context'
import { type NativeContent, nativeHistory, packNativeHistory } from './history'
import { type InvocationModelRecord, toNativeModel } from './modelRecord'
import { completePayload } from './payload'
import { nativeBridgeSessionId } from './sessionId'
import { thinkingLevel } from './thinkingLevel'

export interface NativeApiOptions
  extends Pick<ResponsesChatOptions, 'headers' | 'fetch' | 'logger' | 'upstreamModel' | 'onUpstreamError'> {
  /** By the upstream's name of the model; its upstream is the API's base address, for Gemini with "/v1beta". */
  readonly model: (model: string) => InvocationModelRecord
}

/** Answers Responses requests with a model behind its provider's own API. */
export const createResponsesNativeHandler = (options: NativeApiOptions): LocalHandler => asHandler(answerWith(options))

/** Answers Anthropic Messages requests with a model behind its provider's own API. */
export const createAnthropicNativeHandler = (options: NativeApiOptions & ThroughResponsesOptions): LocalHandler =>
  createHandlerThroughResponses(options, answerWith(options))

function answerWith(options: NativeApiOptions): AnswerResponses {
  return async (request) => {
    const body = isObject(request.body) ? request.body : {}
    const asked = String(body.model ?? '')
    const model = toNativeModel(options.model(options.upstreamModel?.(asked) ?? asked))
    const identity = JSON.stringify([model.api, new URL(model.baseUrl).host, model.id])
    const history = nativeHistory(body, identity)
    const sessionId = nativeBridgeSessionId(request)
    return answerWithChat(request, {
      upstreamBase: model.baseUrl,
      headers: options.headers,
      logger: options.logger,
      upstreamModel: options.upstreamModel,
      onUpstreamError: options.onUpstreamError,
      capabilities: {
        reasoningField: 'reasoning_effort',
        imageInput: model.input.includes('image') ? 'image_url' : 'none',
        inlineReasoning: false,
      },
      acceptsEncryptedReasoning: true,
      fetch: nativeFetch(model, history, (content) => packNativeHistory(identity, content), options.fetch, sessionId),
    })
  }
}

/** Answers a Chat Completions request through the adapter of another API. */
function nativeFetch(
  model: NativeModel,
  history: ReadonlyMap<string, readonly NativeContent[]>,
  pack: (content: NativeContent) => string,
  fetch: FetchFunction,
  sessionId: string | undefined,
): FetchFunction {
  return async (_address, { body, headers, signal }) => {
    const chat = parseJson(String(body)) as JsonObject
    const context = toNativeContext(chat, model, history)
    const stop = new AbortController()
    const settings = {
      signal: AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]),
      sessionId,
      reasoning: thinkingLevel(chat.reasoning_effort, model),
      ...(typeof chat.max_tokens === 'number' ? { maxTokens: chat.max_tokens } : {}),
      ...(typeof chat.temperature === 'number' ? { temperature: chat.temperature } : {}),
      onPayload: (payload: unknown) => completePayload(model.api, payload, chat),
    }
    const call = await callNativeApi(model, context, settings, { headers, fetch })
    const events = call.events[Symbol.asyncIterator]()
    // The adapter begins to tell once the upstream has accepted the request.
    const first = await events.next()
    if (first.done || first.value.type === 'error') return refusedAnswer(call, first.value)
    return chatStream(toChat(first.value, events, call, pack), () => stop.abort())
  }
}

async function* toChat(
  first: AssistantMessageEvent,
  events: AsyncIterator<AssistantMessageEvent>,
  { upstream }: NativeCall,
  pack: (content: NativeContent) => string,
): AsyncGenerator<JsonObject | string> {
  for (let event: AssistantMessageEvent | undefined = first; event; event = (await events.next()).value) {
    if (event.type === 'error') {
      yield { error: { message: event.error.errorMessage ?? 'the adapter failed' } }
      return
    }
    if (event.type === 'done') {
      // Without the upstream's own word the answer broke off, and it ends here as such.
      if (!upstream.isFinished()) return
      yield* closingChunks(event, pack)
      yield '[DONE]'
      return
    }
    const chunk = chatChunk(event)
    if (chunk) yield chunk
  }
}

function refusedAnswer({ upstream }: NativeCall, event: AssistantMessageEvent | undefined): UpstreamResponse {
  const status = upstream.status() ?? 0
  const message = (event?.type === 'error' && event.error.errorMessage) || 'the adapter gave no answer'
  const isRefused = status >= 400
  const text = isRefused && upstream.errorBody() ? upstream.errorBody() : JSON.stringify({ error: { message } })
  const retryAfter = upstream.retryAfter()
  return {
    status: isRefused ? status : 502,
    headers: new Headers({ 'content-type': 'application/json', ...(retryAfter ? { 'retry-after': retryAfter } : {}) }),
    body: bytes([text]),
  }
}

function chatStream(chunks: AsyncIterable<JsonObject | string>, stop: () => void): UpstreamResponse {
  async function* frames() {
    try {
      for await (const chunk of chunks) yield `data: ${typeof chunk === 'string' ? chunk : JSON.stringify(chunk)}\n\n`
    } finally {
      // The adapter reads on by itself, whoever listens.
      stop()
    }
  }
  return { status: 200, headers: new Headers({ 'content-type': 'text/event-stream' }), body: bytes(frames()) }
}

async function* bytes(texts: AsyncIterable<string> | Iterable<string>): AsyncGenerator<Uint8Array> {
  for await (const text of texts) yield Buffer.from(text)
}
