/*
 * Handles an adapter's answer in two ways at once: chunks go out part by part, while the content
 * is gathered as blocks with their signatures. An instance serves a single answer and needs its
 * parts in order, because the open block and the indexes of the calls carry over from one part to
 * the next. When the answer finishes well and something in it is signed, the gathered blocks are
 * packed and sent along, so that a later turn can give them back.
 */
import { errorText } from '../shared/answers'
import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'
import type { NativeContent } from './history'
import type { NativePart } from './models'

type Finish = Extract<NativePart, { type: 'finish' }>
type Writable<T> = { -readonly [Key in keyof T]: T[Key] }
type Block = Writable<NativeContent[number]>

/**
 * A reason that is missing here ends the answer with an error.
 */
const FINISH_REASONS: Readonly<Record<string, string>> = { stop: 'stop', length: 'length', 'tool-calls': 'tool_calls' }

const chunk = (delta: JsonObject, finish_reason: string | null = null): JsonObject => ({
  choices: [{ index: 0, delta, finish_reason }],
})

/** Turns the parts of an adapter's answer into the chunks of a Chat answer. */
export class NativeChunks {
  readonly #pack: (content: NativeContent) => string
  readonly #content: Block[] = []
  /**
   * The ids of the calls in the order of their start; the position of an id is the index that its
   * chunks carry.
   */
  readonly #calls: string[] = []

  constructor(pack: (content: NativeContent) => string) {
    this.#pack = pack
  }

  /** Nothing for a part that only repeats others. A chunk with an error, or the text "[DONE]", is the last. */
  of(part: NativePart): readonly (JsonObject | string)[] {
    switch (part.type) {
      case 'text-delta':
        // An empty delta is still added, since it may bring a signature; only its chunk is left
        // out.
        this.#add('text', part.delta, signatureOf(part))
        return part.delta ? [chunk({ content: part.delta })] : []
      case 'reasoning-delta':
        this.#add('thinking', part.delta, signatureOf(part))
        return part.delta ? [chunk({ reasoning_content: part.delta })] : []
      case 'tool-input-start': {
        // push returns the new length, so the first call gets index 0.
        const index = this.#calls.push(part.id) - 1
        return [chunk({ tool_calls: [{ index, id: part.id, function: { name: part.toolName } }] })]
      }
      case 'tool-input-delta': {
        // The start of the same call must have come before, because only that puts the id into the
        // list.
        const index = this.#calls.indexOf(part.id)
        return [chunk({ tool_calls: [{ index, function: { arguments: part.delta } }] })]
      }
      case 'tool-call': {
        // The client has the call from its input parts already, so this one only feeds the
        // history. Empty input means a call without arguments.
        const input = parseJson(part.input || '{}')
        const { toolCallId: id, toolName: name } = part
        const args = isObject(input) ? input : {}
        this.#content.push({ type: 'toolCall', id, name, arguments: args, thoughtSignature: signatureOf(part) })
        return []
      }
      case 'error':
        return [{ error: { message: errorText(part.error) } }]
      case 'finish':
        return this.#finish(part)
      default:
        return []
    }
  }

  #add(type: 'text' | 'thinking', text: string, signature: string | undefined): void {
    const last = this.#content.at(-1)
    // A signature belongs to the text that it came with, and to nothing behind it.
    const isOpen = last?.type === type && !(last.type === 'text' ? last.textSignature : last.thinkingSignature)
    if (type === 'text') {
      if (isOpen && last.type === 'text') Object.assign(last, { text: last.text + text, textSignature: signature })
      else this.#content.push({ type, text, textSignature: signature })
    } else if (isOpen && last.type === 'thinking') {
      Object.assign(last, { thinking: last.thinking + text, thinkingSignature: signature })
    } else this.#content.push({ type, thinking: text, thinkingSignature: signature })
  }

  /**
   * A good end sends the packed history first, then the reason with the usage, then "[DONE]". An
   * answer that broke off or was blocked gets none of these, so its blocks are never packed.
   */
  #finish({ finishReason: { unified, raw }, usage, providerMetadata }: Finish): readonly (JsonObject | string)[] {
    // Without the upstream's own word the answer broke off, and it ends here as such.
    if (raw === undefined) return []
    const reason = FINISH_REASONS[unified]
    if (!reason) {
      const told = providerMetadata?.google?.finishMessage
      const words = typeof told === 'string' ? `: ${told}` : ''
      // The same request would be blocked again; everything else may go well the next time.
      return unified === 'content-filter'
        ? [{ error: { code: 400, message: `The provider has blocked this answer (${raw})${words}` } }]
        : [{ error: { message: `The provider ended its answer with ${raw}${words}` } }]
    }
    const { inputTokens: input, outputTokens: output } = usage
    // Without a signature the visible history says it all.
    const kept = this.#content.some(isSigned) ? [chunk({ encrypted_reasoning: this.#pack(this.#content) })] : []
    const counts = {
      prompt_tokens: input.total ?? 0,
      completion_tokens: output.total ?? 0,
      prompt_tokens_details: { cached_tokens: input.cacheRead ?? 0, cache_write_tokens: input.cacheWrite ?? 0 },
      completion_tokens_details: { reasoning_tokens: output.reasoning ?? 0 },
    }
    return [...kept, { ...chunk({}, reason), usage: counts }, '[DONE]']
  }
}

/**
 * Only a string under google counts; without one the block stays unsigned.
 */
function signatureOf({ providerMetadata }: Pick<Finish, 'providerMetadata'>): string | undefined {
  const signature = providerMetadata?.google?.thoughtSignature
  return typeof signature === 'string' ? signature : undefined
}

/**
 * One signed block is enough for the whole list to be packed, unsigned blocks included.
 */
const isSigned = (block: Block) =>
  block.type === 'text'
    ? !!block.textSignature
    : block.type === 'thinking'
      ? !!block.thinkingSignature
      : !!block.thoughtSignature
