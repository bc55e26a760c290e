/*
 * Turns the input of a Responses request into a list of Chat messages. History first runs over all
 * items to index tool results by call id and the extra content kept in reasoning items; then add
 * takes the items in order. Assistant text, reasoning and calls gather in one open turn until
 * something else closes it. Closing writes the assistant message, then a tool message per call,
 * then the media from those results. Calling finish comes last, since a turn still open would
 * otherwise be missing from the messages.
 */
import { agentMessageText } from '../shared/agentMessages'
import { itemId } from '../shared/itemIds'
import { isObject, isText, jsonText, objectsOf, textOr } from '../shared/json'
import { callItemPrefix } from '../shared/outputItems'
import { wrapCustomToolInput } from '../shared/toolArguments'
import { responseNameForMapping, type ToolKind, type ToolMapping } from '../shared/toolMapping'
import { stringifyToolOutput } from '../shared/toolOutputs'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'
import type { ChatCapabilities } from './capabilities'
import { type Keepsake, unpackKeepsake } from './keepsakes'
import { isMedia, mediaPart, replaceToolMedia, TOOL_RESULT_MEDIA_OMITTED_MARKER } from './media'

/**
 * Must not be blank: it fills reasoning_content for services that refuse calls without reasoning
 * text.
 */
const TOOL_CALL_REASONING_PLACEHOLDER = '(reasoning omitted)'
/** The value that the Gemini API documents for calls that carry no signature of its own. */
export const GOOGLE_THOUGHT_SIGNATURE_PLACEHOLDER = 'skip_thought_signature_validator'

/**
 * Stands in for a result that the history lacks, so that a call still gets its tool message.
 */
const INTERRUPTED = 'The tool call was interrupted.'
/**
 * The constructor indexes items of these types ahead of time, and add handles the same types as
 * results, so both follow this one set.
 */
const OUTPUT_TYPES = new Set([
  'function_call_output',
  'custom_tool_call_output',
  'tool_search_output',
  'local_shell_call_output',
])

/**
 * What the conversion needs besides the items: the names of the tools on the wire, and what the
 * receiving service can take.
 */
export interface MessageContext {
  readonly mapping: ToolMapping
  readonly capabilities: ChatCapabilities
  /** Who gets the request, and with it what it told to be given back. */
  readonly upstream: string
}

/** The history as Chat messages. Each turn's tool results stand straight behind its calls, as the protocol demands. */
export function convertInput(input: unknown, context: MessageContext): JsonObject[] {
  if (typeof input === 'string') return [{ role: 'user', content: input }]
  const items = Array.isArray(input) ? input : []
  // Gets the whole list up front, because a result can stand several items behind its call.
  const history = new History(items, context)
  for (const [index, item] of items.entries()) {
    // The path counts from zero, so a bad third item is reported as input[2].
    if (!isObject(item)) throw new UnsupportedResponsesFeatureError(`input[${index}]`)
    history.add(item, index)
  }
  return history.finish()
}

/**
 * The parts of one assistant message that is not written yet. Text and reasoning pieces are joined
 * with line breaks when the turn closes.
 */
interface AssistantTurn {
  text: string[]
  reasoning: string[]
  readonly calls: JsonObject[]
  readonly reasoningDetails: JsonObject[]
}

/**
 * Holds the state of one conversion and is good for a single pass: results are used up as calls
 * claim them.
 */
class History {
  readonly #messages: JsonObject[] = []
  /**
   * A queue per call id, so results that share an id are handed out in the order of the input.
   */
  readonly #results = new Map<string, JsonObject[]>()
  /**
   * Results already written behind their call. They are compared by identity, so two results with
   * equal content still count apart.
   */
  readonly #taken = new Set<JsonObject>()
  readonly #context: MessageContext
  readonly #extraContent = new Map<string, JsonObject>()
  /**
   * Undefined between turns; #open creates it and #closeTurn takes it away.
   */
  #turn: AssistantTurn | undefined

  constructor(items: readonly unknown[], context: MessageContext) {
    this.#context = context
    for (const item of objectsOf(items)) {
      // Collected before any call is added, so a call finds its extra content even when the
      // reasoning item stands after it. For a repeated id the last one wins.
      for (const [id, extra] of Object.entries(this.#keepsakeOf(item)?.extraContent ?? {})) {
        this.#extraContent.set(id, extra)
      }
      if (!OUTPUT_TYPES.has(String(item.type))) continue
      const id = String(item.call_id ?? item.id ?? '')
      this.#results.set(id, [...(this.#results.get(id) ?? []), item])
    }
  }

  add(item: JsonObject, index: number): void {
    // An item without a type counts as a message.
    const type = String(item.type ?? 'message')
    if (type === 'message') this.#addMessage(item, `input[${index}].content`)
    else if (type === 'agent_message') this.#push({ role: 'user', content: agentMessageText(item, index) })
    else if (type === 'reasoning') this.#addReasoning(item)
    else if (type === 'function_call') this.#addCall(item, 'function', argumentText(item.arguments))
    else if (type === 'custom_tool_call') this.#addCall(item, 'custom', wrapCustomToolInput(item.input))
    else if (type === 'tool_search_call') {
      // The fixed name replaces whatever the item carries, so that the mapping can find the tool.
      this.#addCall({ ...item, name: 'tool_search' }, 'tool_search', argumentText(item.arguments))
    } else if (type === 'local_shell_call') {
      // The action takes the place of arguments and is written as JSON.
      this.#addCall({ ...item, name: 'local_shell' }, 'function', argumentText(item.action))
    } else if (OUTPUT_TYPES.has(type)) this.#addLateResult(item)
    else if (type === 'item_reference') throw new UnsupportedResponsesFeatureError(`input[${index}].item_reference`)
    // The rest are traces of what OpenAI's services did themselves; their results stand in the answers after them.
  }

  finish(): JsonObject[] {
    this.#closeTurn()
    return this.#messages
  }

  #open(): AssistantTurn {
    // Reasoning, text and calls share the turn that is open, whichever of them comes first.
    this.#turn ??= { text: [], reasoning: [], calls: [], reasoningDetails: [] }
    return this.#turn
  }

  #keepsakeOf(item: JsonObject): Keepsake | undefined {
    return item.type === 'reasoning' ? unpackKeepsake(item, this.#context.upstream) : undefined
  }

  #addReasoning(item: JsonObject): void {
    const turn = this.#open()
    turn.reasoning.push(reasoningText(item))
    turn.reasoningDetails.push(...(this.#keepsakeOf(item)?.reasoningDetails ?? []))
  }

  #push(message: JsonObject): void {
    // Closes first, so the assistant message and its tool results are in the list before the new
    // message, and the check below sees the true last one.
    this.#closeTurn()
    const last = this.#messages.at(-1)
    // Neighbouring instructions become one message: "a" followed by "b" gives "a\n\nb". With a
    // user message between them they stay apart.
    if (message.role === 'system' && last?.role === 'system') last.content = `${last.content}\n\n${message.content}`
    else this.#messages.push(message)
  }

  #addMessage(item: JsonObject, path: string): void {
    const { role, content } = item
    if (role === 'assistant') {
      const text = textOf(content, path)
      // An empty text opens no turn.
      if (text) this.#open().text.push(text)
    } else if (role === 'system' || role === 'developer') {
      const text = textOf(content, path)
      // Blank instructions are skipped before #push, so they don't end an open turn either.
      if (text.trim()) this.#push({ role: 'system', content: text })
    } else {
      this.#push({ role: 'user', content: this.#userContent(content, path) })
    }
  }

  /** Plain text where there is nothing else: some services take nothing else. */
  #userContent(content: unknown, path: string): unknown {
    if (!Array.isArray(content) || !content.some(isMedia)) return textOf(content, path)
    const parts = content.map((part) => {
      if (!isMedia(part)) return { type: 'text', text: textOf([part], path) }
      // A medium that the service can't take leaves a marker, so the model still sees that
      // something was there.
      return mediaPart(part, this.#context.capabilities) ?? { type: 'text', text: TOOL_RESULT_MEDIA_OMITTED_MARKER }
    })
    // When every medium was replaced by a marker, only text is left and goes out as one string,
    // for example "look" and the marker on two lines.
    return parts.every((part) => part.type === 'text') ? parts.map((part) => part.text).join('\n') : parts
  }

  #addCall(item: JsonObject, kind: ToolKind, args: string): void {
    const namespace = isText(item.namespace) ? item.namespace : undefined
    // The history must name a tool as the request's tool list does: "t" in namespace "n" becomes
    // "n__t".
    const { wireName } = responseNameForMapping(this.#context.mapping, String(item.name ?? ''), namespace, kind)
    // Prefers call_id, because results are looked up by it; the item's own id comes next, and a
    // made-up one last.
    const id = textOr(item.call_id, textOr(item.id, itemId(callItemPrefix(kind), 'history', this.#messages.length)))
    const extra = this.#extraContent.get(id)
    const own = extra ? { extra_content: extra } : {}
    this.#open().calls.push({ id, type: 'function', function: { name: wireName, arguments: args }, ...own })
  }

  #closeTurn(): void {
    const turn = this.#turn
    // Cleared before anything is written, so closing again without a new turn does nothing.
    this.#turn = undefined
    const text = turn?.text.join('\n')
    // Reasoning that led to nothing is no message.
    if (!turn || (!text && !turn.calls.length)) return
    const { capabilities } = this.#context
    const reasoning = turn.reasoning.filter(Boolean).join('\n')
    // Without a field name for it in the capabilities, the reasoning text is left out.
    const keepsReasoning = capabilities.reasoningHistoryField && reasoning
    const message = {
      role: 'assistant',
      content: text || null,
      ...(keepsReasoning ? { [capabilities.reasoningHistoryField]: reasoning } : {}),
      ...(turn.reasoningDetails.length ? { reasoning_details: turn.reasoningDetails } : {}),
      ...(turn.calls.length ? { tool_calls: turn.calls } : {}),
    }
    // Goes in before the results, which #addResult appends to the same list.
    this.#messages.push(ensureToolCallCompatibility(message, capabilities))
    // Media are held back until all results are written, since a user message between them would
    // part a result from its calls. Calls a and b with an image in a's result give: assistant,
    // tool a, tool b, user with the image.
    const media = turn.calls.flatMap((call) => this.#addResult(String(call.id)))
    if (media.length) this.#messages.push({ role: 'user', content: media })
  }

  #addResult(callId: string): JsonObject[] {
    // Takes the earliest result left under the id, and takes it off the queue, so a second call
    // with the same id gets the next one.
    const item = this.#results.get(callId)?.shift()
    // Lets #addLateResult skip the item when the walk reaches it.
    if (item) this.#taken.add(item)
    const { text, media } = item ? this.#read(item) : { text: INTERRUPTED, media: [] }
    this.#messages.push({ role: 'tool', tool_call_id: callId, content: text })
    return media
  }

  /** A result ends the turn of its call. Without a call it stays readable as text. */
  #addLateResult(item: JsonObject): void {
    // Has to come before the check. Closing the turn is what puts this very result behind its call
    // and marks it as taken; in the other order it would be written twice.
    this.#closeTurn()
    if (this.#taken.has(item)) return
    const { text, media } = this.#read(item)
    const content = `[result of an earlier tool call]\n${text}`
    this.#push({ role: 'user', content: media.length ? [{ type: 'text', text: content }, ...media] : content })
  }

  #read(item: JsonObject): { text: string; media: JsonObject[] } {
    // Lists the names under which the model can call the found tools, such as "Tools found: n__t".
    if (item.type === 'tool_search_output') {
      return { text: `Tools found: ${this.#foundTools(item.tools).join(', ') || 'none'}`, media: [] }
    }
    const { output, media } = replaceToolMedia(item.output ?? '', this.#context.capabilities)
    return { text: stringifyToolOutput(output), media }
  }

  #foundTools(tools: unknown, namespace?: string): string[] {
    return objectsOf(tools).flatMap((tool) => {
      if (!isText(tool.name)) return []
      // Goes down into a namespace with that namespace's name; an inner one replaces the outer,
      // they are not joined.
      if (tool.type === 'namespace') return this.#foundTools(tool.tools ?? tool.children, tool.name)
      return [responseNameForMapping(this.#context.mapping, tool.name, namespace).wireName]
    })
  }
}

/** Some services refuse a history with calls that lack what their own answers always have. */
function ensureToolCallCompatibility(message: JsonObject, capabilities: ChatCapabilities): JsonObject {
  const calls = objectsOf(message.tool_calls)
  // Only the first call of a message gets the signature; the others pass unchanged.
  const [first, ...others] = calls
  if (!first) return message
  const result = { ...message }
  const reasoning = message.reasoning_content
  if (capabilities.toolCallReasoningPlaceholder && !(typeof reasoning === 'string' && reasoning.trim())) {
    result.reasoning_content = TOOL_CALL_REASONING_PLACEHOLDER
  }
  if (capabilities.googleThoughtSignaturePlaceholder) {
    const extra = isObject(first.extra_content) ? first.extra_content : {}
    const google = isObject(extra.google) ? extra.google : {}
    // A signature that came back with the call is kept; the placeholder fills in for a missing or
    // blank one.
    if (!(typeof google.thought_signature === 'string' && google.thought_signature.trim())) {
      const signed = { ...google, thought_signature: GOOGLE_THOUGHT_SIGNATURE_PLACEHOLDER }
      result.tool_calls = [{ ...first, extra_content: { ...extra, google: signed } }, ...others]
    }
  }
  return result
}

/**
 * Gives JSON text in any case of missing or blank arguments: both become "{}". Objects are
 * serialized, so { query: 'q' } becomes '{"query":"q"}'.
 */
const argumentText = (args: unknown): string =>
  typeof args === 'string' ? args.trim() || '{}' : args === undefined ? '{}' : jsonText(args)

/** The reasoning itself where the item has it, else what was shown of it. */
const reasoningText = (item: JsonObject): string =>
  [item.content, item.summary]
    .map((parts) =>
      objectsOf(parts)
        .map((part) => part.text)
        .filter(isText)
        .join('\n'),
    )
    .find(Boolean) ?? ''

/**
 * Joins the parts with line breaks and throws on a part without text, rather than dropping it
 * silently.
 */
function textOf(content: unknown, path: string): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) throw new UnsupportedResponsesFeatureError(path)
  return content
    .map((part) => {
      const text = isObject(part) ? (part.type === 'refusal' ? part.refusal : part.text) : part
      if (typeof text !== 'string') {
        // Adds the type of the part where it has one, as in input[0].content.input_audio.
        throw new UnsupportedResponsesFeatureError(isObject(part) && isText(part.type) ? `${path}.${part.type}` : path)
      }
      return text
    })
    .join('\n')
}
