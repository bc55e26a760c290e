import type { JsonObject } from '../types'
import type { AssistantMessageEvent } from './adapters'
import type { NativeContent } from './history'

type Done = Extract<AssistantMessageEvent, { type: 'done' }>

const FINISH_REASONS = { stop: 'stop', length: 'length', toolUse: 'tool_calls' } as const

const chunk = (delta: JsonObject, finish_reason: string | null = null): JsonObject => ({
  choices: [{ index: 0, delta, finish_reason }],
})

/** An adapter's event as a piece of a Chat answer; nothing for those that only repeat others. */
export function chatChunk(event: AssistantMessageEvent): JsonObject | undefined {
  switch (event.type) {
    case 'text_delta':
      return chunk({ content: event.delta })
    case 'thinking_delta':
      return chunk({ reasoning_content: event.delta })
    case 'toolcall_start': {
      const call = event.partial.content[event.contentIndex]
      if (call?.type !== 'toolCall') return undefined
      return chunk({ tool_calls: [{ index: event.contentIndex, id: call.id, function: { name: call.name } }] })
    }
    case 'toolcall_delta':
      return chunk({ tool_calls: [{ index: event.contentIndex, function: { arguments: event.delta } }] })
    default:
      return undefined
  }
}

export function closingChunks({ reason, message }: Done, pack: (content: NativeContent) => string): JsonObject[] {
  const { input, output, cacheRead, cacheWrite, totalTokens } = message.usage
  const usage = {
    prompt_tokens: input + cacheRead + cacheWrite,
    completion_tokens: output,
    total_tokens: totalTokens,
    prompt_tokens_details: { cached_tokens: cacheRead, cache_write_tokens: cacheWrite },
  }
  const content = message.content as NativeContent
  // Without a signature the visible history says it all.
  const kept = content.some(isSigned) ? [chunk({ encrypted_reasoning: pack(content) })] : []
  return [...kept, { ...chunk({}, FINISH_REASONS[reason]), usage }]
}

const isSigned = (block: NativeContent[number]) =>
  block.type === 'text'
    ? !!block.textSignature
    : block.type === 'thinking'
      ? !!block.thinkingSignature
      : !!block.thoughtSignature
