import { createResponsesHandler } from '../anthropicToResponses'
import { createResponsesChatFetch, type ResponsesChatOptions } from '../responsesToChat'
import type { FetchFunction, LocalHandler } from '../types'

export interface ThroughResponsesOptions extends Pick<ResponsesChatOptions, 'upstreamBase' | 'logger'> {
  /** The most that a model may answer. Without it no limit is sent: the agent's own fits other models. */
  readonly maxOutputTokens?: (model: string) => number | undefined
  /** The efforts that the catalog lists for a model. */
  readonly supportedReasoningEfforts?: (model: string) => readonly string[]
  readonly supportsReasoning?: (model: string) => boolean
}

export type AnthropicChatOptions = ResponsesChatOptions & ThroughResponsesOptions

/** Answers Anthropic Messages requests with a model that speaks Chat Completions. */
export const createAnthropicChatHandler = (options: AnthropicChatOptions): LocalHandler =>
  createHandlerThroughResponses(options, createResponsesChatFetch(options))

/**
 * Answers Anthropic Messages requests by way of Responses, which another translator answers: the two meet in this process
 * and nothing of what lies between them reaches the network.
 */
export function createHandlerThroughResponses(
  options: ThroughResponsesOptions,
  responses: FetchFunction,
): LocalHandler {
  const { logger, upstreamBase, maxOutputTokens, supportedReasoningEfforts, supportsReasoning } = options
  const provider = {
    prefix: '',
    wireProtocol: 'openai-responses',
    upstreamBase,
    maxOutputTokensSupported: maxOutputTokens !== undefined,
    supportedReasoningEfforts,
    supportsReasoning,
    buildHeaders: ({ sessionId }: { sessionId: string | undefined }): Record<string, string> =>
      sessionId ? { 'session-id': sessionId } : {},
  } as const
  const fetch: FetchFunction = (address, init) =>
    responses(address, { ...init, body: withinLimit(String(init.body), maxOutputTokens) })
  return createResponsesHandler({ providers: [provider], logger, fetch })
}

function withinLimit(text: string, maxOutputTokens: ThroughResponsesOptions['maxOutputTokens']): string {
  if (!maxOutputTokens) return text
  const { max_output_tokens: asked, ...body } = JSON.parse(text)
  const limit = maxOutputTokens(body.model)
  return JSON.stringify(limit ? { ...body, max_output_tokens: Math.min(asked ?? limit, limit) } : body)
}
