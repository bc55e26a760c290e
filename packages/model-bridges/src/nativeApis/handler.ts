/*
 * Serves Chat Completions requests with a model from the AI SDK, so that the translators for
 * Responses and Anthropic Messages can work as if a Chat upstream stood behind them. For each
 * request answerWith settles the model, unpacks earlier native answers from the body and hands
 * answerWithChat a fetch function in place of a network call. That function builds the prompt,
 * loads the adapter and turns its stream into server-sent events, while the adapter's own HTTP
 * call leaves through the route fetch. One identity string is used both to read old history and to
 * pack the new answer, so the two have to stay the same.
 */
import { createHandlerThroughResponses, type ThroughResponsesOptions } from '../anthropicToChat'
import { clampEffort } from '../compatibility/reasoningEffort'
import { type AnswerResponses, answerWithChat, asHandler, type ResponsesChatOptions } from '../responsesToChat'
import { errorText } from '../shared/answers'
import { isObject, isText, objectsOf, textOr } from '../shared/json'
import type { FetchFunction, JsonObject, LocalHandler, UpstreamResponse } from '../types'
import { NativeChunks } from './chunks'
import { type NativeContent, nativeHistory, packNativeHistory } from './history'
import { type InvocationModelRecord, type NativeModel, toNativeModel } from './modelRecord'
import { type NativePart, nativeAdapter, parsedBody } from './models'
import { toPrompt, toToolChoice, toTools } from './prompt'
import { createRouteFetch } from './routeFetch'

export interface NativeApiOptions extends Pick<ResponsesChatOptions, 'headers' | 'fetch' | 'logger' | 'upstreamModel'> {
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
    // History is accepted only when this string matches exactly, so answers packed under another
    // API, host or model are dropped. The path of the address isn't part of it and may change
    // without losing them.
    const identity = JSON.stringify([model.api, new URL(model.baseUrl).host, model.id])
    const history = nativeHistory(body, identity)
    return answerWithChat(request, {
      upstreamBase: model.baseUrl,
      headers: options.headers,
      logger: options.logger,
      upstreamModel: options.upstreamModel,
      capabilities: {
        reasoningField: 'reasoning_effort',
        imageInput: model.seesImages ? 'image_url' : 'none',
        inlineReasoning: false,
      },
      acceptsEncryptedReasoning: true,
      fetch: nativeFetch(model, history, (content) => packNativeHistory(identity, content), options.fetch),
    })
  }
}

/** Answers a Chat Completions request through the adapter of another API. */
function nativeFetch(
  model: NativeModel,
  history: ReadonlyMap<string, readonly NativeContent[]>,
  pack: (content: NativeContent) => string,
  fetch: FetchFunction,
): FetchFunction {
  const { load, thinking, canStopThinking, callIdLength, complete } = nativeAdapter(model.api)
  // The address is ignored because the adapter makes its own from model.baseUrl. The headers are
  // handed to the route fetch, which puts them on that call.
  return async (_address, { body, headers, signal }) => {
    const chat = parsedBody(body)
    const tools = objectsOf(chat.tools).flatMap((tool) => (isObject(tool.function) ? [tool.function] : []))
    // The tools are bound here because the route fetch sees only the body that the adapter wrote,
    // and that one lacks the whole schemas.
    const routeFetch = createRouteFetch({
      baseUrl: model.baseUrl,
      headers,
      fetch,
      ...(complete ? { complete: (request) => complete(request, tools) } : {}),
    })
    // Lets chatStream end the upstream call when its reader leaves. The caller's signal may be
    // absent, so the two are joined only where it exists.
    const stop = new AbortController()
    // Where thinking can't be stopped, "none" becomes "minimal" before it is fitted to the model's
    // efforts; Mistral's adapter can stop it and keeps "none".
    const asked = chat.reasoning_effort === 'none' && !canStopThinking ? 'minimal' : chat.reasoning_effort
    const effort = isText(asked) ? clampEffort(asked, model.efforts) : undefined
    const adapter = await load(model, routeFetch)
    try {
      // With `complete`, tools go in without parameters and toTools gives them an empty object
      // schema, which the route fetch replaces later. Only failures up to the start of the stream
      // reach the catch below; later ones surface while the body is read.
      const { stream } = await adapter.doStream({
        prompt: toPrompt(chat, { history, callIdLength }),
        ...(tools.length ? { tools: toTools(complete ? tools.map(withoutSchema) : tools) } : {}),
        toolChoice: tools.length ? toToolChoice(chat.tool_choice) : undefined,
        providerOptions: model.efforts.length ? thinking(effort) : undefined,
        abortSignal: AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]),
        ...(typeof chat.max_tokens === 'number' ? { maxOutputTokens: chat.max_tokens } : {}),
        ...(typeof chat.temperature === 'number' ? { temperature: chat.temperature } : {}),
      })
      return chatStream(stream, new NativeChunks(pack), () => stop.abort())
    } catch (error) {
      return refusedAnswer(error)
    }
  }
}

/** The whole one is added to the finished request. */
const withoutSchema = ({ parameters, ...tool }: JsonObject): JsonObject => tool

/** The upstream's own refusal. What kept the request from reaching it goes on as it was thrown. */
function refusedAnswer(error: unknown): UpstreamResponse {
  const { statusCode, responseBody, responseHeaders, cause } = isObject(error) ? error : ({} as JsonObject)
  // Without a status of 400 or more there is no refusal to pass on. The cause is preferred, so
  // that the caller sees the underlying error and not the wrapper around it.
  if (typeof statusCode !== 'number' || statusCode < 400) throw cause ?? error
  const told = isObject(responseHeaders) ? responseHeaders : {}
  const answered = new Headers({ 'content-type': 'application/json' })
  // Of the upstream's headers only this one is carried over. A 429 with "retry-after: 20" thus
  // stays a 429 with the same wait.
  if (isText(told['retry-after'])) answered.set('retry-after', told['retry-after'])
  return {
    status: statusCode,
    headers: answered,
    body: bytes([textOr(responseBody, JSON.stringify({ error: { message: errorText(error) } }))]),
  }
}

/**
 * One part may give no chunk, one or several. A chunk that is already a string goes out as it is,
 * the others as JSON, each in a frame of its own.
 */
function chatStream(parts: ReadableStream<NativePart>, chunks: NativeChunks, stop: () => void): UpstreamResponse {
  async function* frames() {
    try {
      for await (const part of parts) {
        for (const chunk of chunks.of(part)) {
          yield `data: ${typeof chunk === 'string' ? chunk : JSON.stringify(chunk)}\n\n`
        }
      }
    } finally {
      // Runs at the normal end, on an error and when the reader leaves midway, so the upstream
      // call doesn't go on for nobody.
      stop()
    }
  }
  return { status: 200, headers: new Headers({ 'content-type': 'text/event-stream' }), body: bytes(frames()) }
}

/**
 * Takes the plain array of a refusal as well as the frames of a stream. Leaving the loop early
 * also returns the inner generator, which is how `frames` gets to its `finally`.
 */
async function* bytes(texts: AsyncIterable<string> | Iterable<string>): AsyncGenerator<Uint8Array> {
  for await (const text of texts) yield Buffer.from(text)
}
