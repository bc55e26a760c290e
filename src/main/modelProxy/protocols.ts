import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { anthropicError, openAiError } from '@marnu/model-bridges/shared/answers'
import type { JsonObject } from '@marnu/model-bridges/types'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'

/** What a request is spoken in; its answers and errors have to be in the same. */
export function protocolOf(url: string, agent: AgentKind): WireProtocol {
  const path = url.split('?', 1)[0] ?? ''
  if (/\/messages(\/count_tokens)?$/.test(path)) return 'anthropic-messages'
  if (/\/responses(\/compact)?$/.test(path)) return 'openai-responses'
  if (path.endsWith('/chat/completions')) return 'openai-chat'
  if (/:\w+$/.test(path)) return 'google-generative-ai'
  return DEFAULT_WIRE_PROTOCOL[agent]
}

/** Images that Codex has made. No model answers these, and every provider speaks the same here. */
export const isImageRequest = (url: string): boolean => /^[^?]*\/images\/(?:generations|edits)(?:\?|$)/.test(url)

export interface ErrorFacts {
  readonly status: number
  readonly type: string
  readonly code?: string
  readonly message: string
}

export function errorBody(protocol: WireProtocol, { status, type, code, message }: ErrorFacts): JsonObject {
  if (protocol === 'google-generative-ai') return { error: { code: status, message, status: type.toUpperCase() } }
  if (protocol !== 'anthropic-messages') return openAiError(type, code ?? type, message)
  const body = anthropicError(type, message)
  return code ? { ...body, error: { type, code, message } } : body
}

/** The error as an event of a stream that has begun. */
export function errorEvent(protocol: WireProtocol, facts: ErrorFacts): string {
  const body = errorBody(protocol, facts)
  if (protocol === 'anthropic-messages') return `event: error\ndata: ${JSON.stringify(body)}\n\n`
  if (protocol !== 'openai-responses') return `data: ${JSON.stringify(body)}\n\n`
  const { code = facts.type, message } = facts
  return `event: error\ndata: ${JSON.stringify({ type: 'error', code, message, param: null })}\n\n`
}

const isEventKind = (...types: readonly string[]) => new RegExp(`"type"\\s*:\\s*"(${types.join('|')})"`)

/** Text of the model can't match: its quotation marks are escaped. */
const ENDINGS: Readonly<Record<WireProtocol, RegExp>> = {
  'anthropic-messages': isEventKind('message_stop', 'error'),
  'openai-responses': isEventKind('response\\.completed', 'response\\.incomplete', 'response\\.failed', 'error'),
  'openai-chat': /data: ?\[DONE\]|"finish_reason"\s*:\s*"|"error"\s*:\s*[{"]/,
  'google-generative-ai': /"finishReason"\s*:\s*"|"blockReason"\s*:\s*"|"error"\s*:\s*\{/,
}

/** Whether a stream that is over ended as its protocol says. `tail` is its last part. */
export const hasEnding = (protocol: WireProtocol, tail: string): boolean => ENDINGS[protocol].test(tail)
