/*
 * Turns calls from the upstream back into the forms the agent declared, for whole values and for
 * event streams. Names and namespaces are restored first, then the kind of call, because the
 * second step computes the wire name from the first step's result. The stream rewrite does this
 * per block and keeps two pieces of state: the calls now open and the pieces that came before
 * their item. An added item opens a call and frees its waiting pieces, a done item closes it, and
 * dispose clears both and settles the memory budget.
 */
import { isObject, isText } from '../shared/json'
import { customToolInput } from '../shared/toolArguments'
import { blockData, parseEvent, withBlockData } from '../sse/blocks'
import type { JsonObject, MemoryBudget, SseBlockRewrite } from '../types'
import { createInputReader, unwrapArguments } from './customInput'
import { withId } from './customTools'
import { type AliasMap, mapCalls, restoreRoutedNamespaceCalls } from './namespaces'
import { toolWireName } from './naming'
import { restoreRoutedToolSearchCall } from './toolSearch'

/** What was renamed on the way up. */
export interface RoutedNames {
  readonly aliases: AliasMap
  /** Wire names of custom tools that may come back as functions. */
  readonly customNames: ReadonlySet<string>
  /**
   * Missing when the request has no use of tool search; calls are then not taken for searches.
   */
  readonly toolSearchName?: string
}

/** Turns every call inside a value back into the form in which the agent declared its tool. */
export function restoreRoutedCalls(value: unknown, names: RoutedNames): { value: unknown; changed: boolean } {
  // Has to come before restoreCall: a__edit becomes edit in a here, and from these two parts the
  // wire name a__edit is formed again for the lookup in customNames.
  const own = restoreRoutedNamespaceCalls(value, names.aliases).value
  const restored = mapCalls(own, (call) => restoreCall(call, names))
  return { value: restored, changed: restored !== value }
}

function restoreCall(call: JsonObject, { customNames, toolSearchName }: RoutedNames): JsonObject {
  // Custom calls already have the agent's form, so function calls alone are converted.
  if (call.type !== 'function_call' || !isText(call.name)) return call
  if (customNames.has(toolWireName(call.name, call.namespace))) {
    const { arguments: _, ...rest } = call
    // The id changes its prefix with the type: fc_9 becomes ctc_9.
    return withId({ ...rest, type: 'custom_tool_call', input: freeText(call) }, 'fc_', 'ctc_')
  }
  return toolSearchName ? restoreRoutedToolSearchCall(call, toolSearchName) : call
}

function freeText(call: JsonObject): string {
  // An unfinished call has no complete wrapper to open yet; its text follows in the pieces.
  if (call.status === 'in_progress' || !call.arguments) return ''
  try {
    return unwrapArguments(call)
  } catch {
    // The model left the wrapper out; the agent sees what it wrote and can complain.
    return customToolInput(String(call.arguments))
  }
}

/**
 * A call between its added and done events. The item is the restored one, and the reader remembers
 * where in the wrapper the last piece ended.
 */
interface OpenCall {
  readonly item: JsonObject
  readonly input: ReturnType<typeof createInputReader>
}

/**
 * A piece whose call is not known yet. The size is kept so that the budget gets back the amount
 * that was charged.
 */
interface HeldBlock {
  readonly keys: readonly string[]
  readonly block: string
  readonly bytes: number
}

/** The same for the events of a stream. Pieces of a call wait until it is known which tool is called. */
export function createRoutedToolsRewrite(names: RoutedNames, budget?: MemoryBudget): SseBlockRewrite {
  // One call is stored under its id and its place alike, so pieces that use either key share one
  // reader.
  const open = new Map<string, OpenCall>()
  let held: HeldBlock[] = []

  // Takes the wanted blocks out in order of arrival and returns their bytes to the budget.
  const release = (isWanted: (entry: HeldBlock) => boolean): string[] => {
    const wanted = held.filter(isWanted)
    if (!wanted.length) return []
    held = held.filter((entry) => !isWanted(entry))
    for (const { bytes } of wanted) budget?.release('retained_collectors', bytes)
    return wanted.map(({ block }) => block)
  }

  const hold = (block: string, event: JsonObject): string[] => {
    const bytes = Buffer.byteLength(block)
    budget?.charge('retained_collectors', bytes)
    held.push({ keys: keysOf(event, event.item_id), block, bytes })
    // Nothing goes out for now; the block reappears through release.
    return []
  }

  const rewriteItem = (block: string, event: JsonObject, original: JsonObject): string[] => {
    // Keys come from the upstream's id, not the restored one, because the pieces still carry the
    // upstream's.
    const keys = keysOf(event, original.id)
    const isOfItem = (entry: HeldBlock) => entry.keys.some((key) => keys.includes(key))
    const restored = restoreRoutedCalls(original, names)
    const item = isObject(restored.value) ? restored.value : original
    const written = restored.changed ? withBlockData(block, JSON.stringify({ ...event, item })) : block
    if (event.type === 'response.output_item.done') {
      // Pieces still waiting here had no added event. They are in the upstream's form, so they go
      // out only if the item itself is unchanged.
      const late = release(isOfItem)
      for (const key of keys) open.delete(key)
      // The finished item says all that late pieces could.
      return late.length && item === original ? [...late, written] : [written]
    }
    const call = { item, input: createInputReader() }
    // The call must be registered before the waiting pieces run through rewrite, or they would be
    // held again.
    for (const key of keys) open.set(key, call)
    const waiting = release(isOfItem)
    // The item goes out before its pieces. Pieces without an id get the upstream's, which
    // rewritePiece then replaces with the restored one.
    return [written, ...waiting.flatMap((one) => rewrite(withItemId(one, original.id)))]
  }

  const rewritePiece = (block: string, event: JsonObject): string[] => {
    const call = keysOf(event, event.item_id)
      .map((key) => open.get(key))
      .find((known) => known !== undefined)
    if (!call) return hold(block, event)
    const { type, id } = call.item
    if (type === 'function_call') return [block]
    // A search call shows its arguments in the finished item, so its pieces are dropped.
    if (type !== 'custom_tool_call') return []
    const { delta, arguments: text, ...rest } = event
    const isEnd = event.type === 'response.function_call_arguments.done'
    // The end event carries the whole text, unwrapped in one go; a delta yields what the reader
    // could decode so far.
    const field = isEnd ? { input: freeText({ arguments: text }) } : { delta: call.input.push(String(delta ?? '')) }
    // A piece that holds just wrapper or half an escape gives no text and sends no event. An end
    // event has no delta field and passes even with empty input.
    if (field.delta === '') return []
    const eventType = `response.custom_tool_call_input.${isEnd ? 'done' : 'delta'}`
    const data = { ...rest, type: eventType, ...(rest.item_id ? { item_id: id } : {}), ...field }
    // The event line and the type in the data must name the same event.
    return [withEventName(withBlockData(block, JSON.stringify(data)), eventType)]
  }

  function rewrite(block: string): string[] {
    // Most events are pieces of text, which need no look inside.
    const data = hasCalls(block) ? blockData(block) : undefined
    const event = data === undefined ? undefined : parseEvent(data)
    if (!event) return [block]
    const { type, item, response } = event
    if ((type === 'response.output_item.added' || type === 'response.output_item.done') && isObject(item)) {
      return item.type === 'function_call' || item.type === 'custom_tool_call'
        ? rewriteItem(block, event, item)
        : [block]
    }
    if (type === 'response.function_call_arguments.delta' || type === 'response.function_call_arguments.done') {
      return rewritePiece(block, event)
    }
    if (!isObject(response)) return [block]
    const restored = restoreRoutedCalls(response, names)
    const written = restored.changed
      ? withBlockData(block, JSON.stringify({ ...event, response: restored.value }))
      : block
    // An event with a whole response lets go of the pieces that still wait, in the form they came
    // in.
    return [...release(() => true), written]
  }

  return Object.assign(rewrite, {
    concerns: hasCalls,
    // Drops what still waits and gives its bytes back to the budget.
    dispose() {
      release(() => true)
      open.clear()
    },
  })
}

/**
 * A cheap look at the raw block. Text that happens to contain these words costs a parse and
 * nothing more.
 */
const hasCalls = (blocks: string | Buffer) => blocks.includes('function_call') || blocks.includes('custom_tool_call')

/** By its id where there is one, else by its place. */
function keysOf(event: JsonObject, id: unknown): string[] {
  // The prefixes keep an id such as 0 apart from place 0. An item fc_9 at place 0 has the keys id
  // fc_9 and at 0.
  const place = typeof event.output_index === 'number' ? [`at ${event.output_index}`] : []
  return isText(id) ? [`id ${id}`, ...place] : place
}

function withItemId(block: string, id: unknown): string {
  const event = parseEvent(blockData(block) ?? '')
  return event && isText(id) && !event.item_id ? withBlockData(block, JSON.stringify({ ...event, item_id: id })) : block
}

/**
 * Replaces up to the line break, so the block keeps its line endings. A block without an event
 * line stays as it is.
 */
const withEventName = (block: string, name: string) => block.replace(/^event:[^\r\n]*/m, `event: ${name}`)
