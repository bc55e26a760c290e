import { randomUUID } from 'node:crypto'
import { createMessagesHandler, type SendResponses } from '../anthropicToResponses'
import { type AnswerResponses, answerWithChat, type ResponsesChatOptions } from '../responsesToChat'
import { numberOr } from '../shared/json'
import type { JsonObject, LocalHandler } from '../types'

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
  createHandlerThroughResponses(options, (request) => answerWithChat(request, { ...options, signsReasoning: true }))

/**
 * Answers Anthropic Messages requests by way of Responses, which another translator answers. The two meet in this process
 * and hand each other objects, so what lies between them is never written out.
 */
export function createHandlerThroughResponses(options: ThroughResponsesOptions, answer: AnswerResponses): LocalHandler {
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
  const send: SendResponses = async (_address, { headers, body, signal }) => {
    const asked = withinLimit(body, maxOutputTokens)
    const answered = await answer({ reqId: randomUUID(), body: asked, headers, signal })
    const { status, headers: told } = answered
    return {
      status,
      headers: { get: (name) => told[name] ?? null },
      events: { lists: 'events' in answered ? answered.events : nothing(), explainMissing: () => 'no answer came' },
      readErrorText: async () => ('json' in answered ? JSON.stringify(answered.json) : ''),
    }
  }
  return createMessagesHandler({ providers: [provider], logger, send })
}

async function* nothing() {}

function withinLimit(request: JsonObject, maxOutputTokens: ThroughResponsesOptions['maxOutputTokens']): JsonObject {
  const { max_output_tokens: asked, ...body } = request
  const limit = maxOutputTokens?.(String(body.model))
  return limit ? { ...body, max_output_tokens: Math.min(numberOr(asked, limit), limit) } : body
}
