import { itemId } from '../shared/itemIds'
import { isObject, isText, jsonText, parseJson } from '../shared/json'
import { type CallStatus, callItemPrefix, outputCallItem } from '../shared/outputItems'
import { GatheredText, type ResponseOutput } from '../shared/responseOutput'
import { shortHash } from '../shared/shortHash'
import type { ToolEntry } from '../shared/toolMapping'
import type { JsonObject } from '../types'
import type { ToolContext } from './tools'

interface ToolCall {
  readonly outputIndex: number
  callId: string
  /** As the upstream has named it. */
  ownId?: string
  name: string
  readonly arguments: GatheredText
  /** Set when the call is announced: from then on its name and id stay. */
  item?: { readonly id: string; readonly entry: ToolEntry }
}

/** The calls of an answer, whose pieces may come interleaved. */
export class ToolCallItems {
  readonly #output: ResponseOutput
  readonly #context: ToolContext
  readonly #calls: ToolCall[] = []
  /** The call that the pieces under an index belong to now. */
  readonly #byIndex = new Map<number, ToolCall>()
  /** What the upstream wants back with its calls, by their ids. */
  readonly extraContent = new Map<string, JsonObject>()

  readonly #usedIds: ReadonlySet<string>

  /** `usedIds` are those of earlier answers: some services count their calls afresh in each one. */
  constructor(output: ResponseOutput, context: ToolContext, usedIds: ReadonlySet<string>) {
    this.#output = output
    this.#context = context
    this.#usedIds = usedIds
  }

  add(delta: JsonObject): void {
    const call = this.#callOf(delta)
    const part = isObject(delta.function) ? delta.function : {}
    if (!call.item) {
      if (isText(delta.id)) {
        call.ownId = delta.id
        call.callId = this.#usedIds.has(delta.id) ? `${delta.id}_${shortHash(this.#output.responseId)}` : delta.id
      }
      // Some services repeat the whole name with every piece.
      if (isText(part.name) && !(part.name === call.name && this.#context.lookupChatName(part.name))) {
        call.name += part.name
      }
    }
    if (isObject(delta.extra_content)) this.extraContent.set(call.callId, delta.extra_content)
    const args =
      typeof part.arguments === 'string' || part.arguments == null ? part.arguments : jsonText(part.arguments)
    if (args) {
      call.arguments.add(args)
      if (call.item) this.#emitArguments(call, args)
    }
    if (!call.arguments.isEmpty) this.#announce(call, false)
  }

  /** After the finish reason no call gets arguments any more, so even those without any are known to be whole. */
  announceAll(isForced: boolean): void {
    for (const call of this.#calls) this.#announce(call, isForced)
  }

  hasBrokenCall(): boolean {
    return this.#calls.some((call) => !isWhole(call))
  }

  /** With an answer that was cut off, a call whose arguments broke off must not run: it is never reported as done. */
  finishers(isCutOff: boolean): { outputIndex: number; finish: () => void }[] {
    return this.#calls.flatMap((call) => {
      if (!call.item) return []
      const finish = () => {
        if (!isCutOff || isWhole(call)) this.#finish(call)
        else this.#output.items.set(call.outputIndex, this.#item(call, 'incomplete'))
      }
      return [{ outputIndex: call.outputIndex, finish }]
    })
  }

  #callOf(delta: JsonObject): ToolCall {
    // Services that leave the index out send each call whole, or its pieces one after the other.
    const index = typeof delta.index === 'number' ? delta.index : -1
    const known = this.#byIndex.get(index)
    if (known && !beginsAnother(delta, known)) return known
    const callId = itemId('call', this.#output.responseId, this.#calls.length)
    const outputIndex = this.#output.takeIndex()
    const call: ToolCall = { outputIndex, callId, name: '', arguments: new GatheredText() }
    this.#calls.push(call)
    this.#byIndex.set(index, call)
    return call
  }

  #announce(call: ToolCall, isForced: boolean): void {
    if (call.item || !call.name || (!isForced && this.#context.hasChatNamePrefix(call.name))) return
    const entry = this.#context.lookupChatName(call.name) ?? {
      wireName: call.name,
      name: call.name,
      kind: 'function',
    }
    // Agents keep the order in which they hear of the calls, and one without arguments has nothing else to announce it.
    for (const earlier of this.#calls.slice(0, this.#calls.indexOf(call))) this.#announce(earlier, true)
    call.item = { id: itemId(callItemPrefix(entry.kind), this.#output.responseId, call.outputIndex), entry }
    this.#output.addItem(call.outputIndex, this.#item(call, 'in_progress'))
    if (!call.arguments.isEmpty) this.#emitArguments(call, call.arguments.toString())
  }

  #emitArguments(call: ToolCall, delta: string): void {
    // The arguments of the other kinds only wrap what the agent wants.
    if (!call.item || call.item.entry.kind === 'custom' || call.item.entry.kind === 'tool_search') return
    this.#output.emitDelta('response.function_call_arguments.delta', place(call), delta)
  }

  #finish(call: ToolCall): void {
    if (call.arguments.isEmpty) {
      call.arguments.add('{}')
      this.#emitArguments(call, '{}')
    }
    const item = this.#item(call, 'completed')
    if (item.type === 'function_call') {
      this.#output.emit('response.function_call_arguments.done', { ...place(call), arguments: item.arguments })
    } else if (item.type === 'custom_tool_call') {
      this.#output.emit('response.custom_tool_call_input.done', { ...place(call), input: item.input })
    }
    this.#output.finishItem(call.outputIndex, item)
  }

  #item({ item, callId, name, arguments: args }: ToolCall, status: CallStatus): JsonObject {
    const entry = item?.entry ?? { wireName: name, name, kind: 'function' }
    const argumentText = status === 'in_progress' ? '' : args.toString()
    return outputCallItem({ itemId: item?.id ?? '', callId, entry, argumentText }, status)
  }
}

/** Some services send all calls of an answer under one index. What repeats the name of a half call only goes on with it. */
function beginsAnother(delta: JsonObject, known: ToolCall): boolean {
  const isNamed = isObject(delta.function) && isText(delta.function.name)
  if (isText(delta.id) && known.ownId) return delta.id !== known.ownId && (isNamed || delta.index === undefined)
  return delta.index === undefined && isNamed && !known.arguments.isEmpty && isWhole(known)
}

/** After a limit even a call without arguments may miss them. */
const isWhole = (call: ToolCall) => parseJson(call.arguments.toString()) !== undefined

const place = (call: ToolCall) => ({ item_id: call.item?.id ?? '', output_index: call.outputIndex })
