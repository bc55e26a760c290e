/*
 * Gives messages and reasoning items in one answer's stream ids with the expected prefix, and
 * keeps them the same from the first event to the closing one. An event that carries an item
 * creates the new id and remembers it by place and by old id; later events that only name the item
 * look it up there. So events must pass in stream order through one rewrite, and each answer needs
 * its own. What is remembered counts against the budget until the rewrite is disposed of.
 */
import { randomUUID } from 'node:crypto'
import { withField, withList } from '../shared/copyOnWrite'
import { isObject } from '../shared/json'
import { blockData, hasObjects, parseEvent, withBlockData } from '../sse/blocks'
import type { JsonObject, MemoryBudget, SseBlockRewrite } from '../types'
import { repairResponseSnapshot, statusOfEvent } from './snapshots'

type ItemKind = 'message' | 'reasoning'

const REPAIRABLE_PREFIXES: Readonly<Record<ItemKind, string>> = { message: 'msg_', reasoning: 'rs_' }

/** The events that name their item by its id. */
const ITEM_ID_EVENT_TYPES = new Set([
  'response.content_part.added',
  'response.content_part.done',
  'response.output_text.delta',
  'response.output_text.done',
  'response.output_text.annotation.added',
  'response.refusal.delta',
  'response.refusal.done',
  'response.reasoning_summary_part.added',
  'response.reasoning_summary_part.done',
  'response.reasoning_summary_text.delta',
  'response.reasoning_summary_text.done',
  'response.reasoning_text.delta',
  'response.reasoning_text.done',
])

interface RepairState {
  /**
   * The new id by the item's place, for each kind. It decides for whole items, whatever id they
   * bring later.
   */
  readonly outputIds: Readonly<Record<ItemKind, Map<number, string>>>
  /**
   * The new id by place and old id together, for events that carry no item.
   */
  readonly rawIds: Map<string, string>
  /**
   * Random for each stream, so that ids of different answers don't collide although their places
   * repeat.
   */
  readonly scope: string
  readonly budget: MemoryBudget | undefined
  retainedBytes: number
}

/** Replaces ids without the prefix of their kind, which Codex would not give back, in the stream of one answer. */
export function createItemIdRewrite(budget?: MemoryBudget): SseBlockRewrite {
  const state: RepairState = {
    outputIds: { message: new Map(), reasoning: new Map() },
    rawIds: new Map(),
    scope: randomUUID().replaceAll('-', ''),
    budget,
    retainedBytes: 0,
  }
  // Pieces of text only repeat the ids of their items: while those are right, there is nothing to look for.
  const concerns = (blocks: string | Buffer) => state.rawIds.size > 0 || hasObjects(blocks)
  const rewrite = (block: string) => {
    const data = concerns(block) ? blockData(block) : undefined
    if (data === undefined) return [block]
    const repaired = repairEventPayload(data, state)
    // An unchanged payload keeps its block as it came, without writing the JSON anew.
    return [repaired === data ? block : withBlockData(block, repaired)]
  }
  return Object.assign(rewrite, {
    concerns,
    // Setting the count to zero makes a second call release nothing.
    dispose() {
      budget?.release('item_ids', state.retainedBytes)
      state.retainedBytes = 0
    },
  })
}

function repairEventPayload(text: string, state: RepairState): string {
  const event = parseEvent(text)
  if (!event) return text
  const repaired = repairEvent(event, state)
  if (repaired === event) return text
  const written = JSON.stringify(repaired)
  const { budget } = state
  if (budget) {
    // The text stays in memory until it has been written.
    const bytes = Buffer.byteLength(written)
    // Counted apart from retainedBytes, since the microtask gives these bytes back and dispose
    // must not do so again.
    budget.reserve('item_ids', bytes).commit()
    queueMicrotask(() => budget.release('item_ids', bytes))
  }
  return written
}

function repairEvent(event: JsonObject, state: RepairState): JsonObject {
  const index = event.output_index
  let repaired = event
  if (isIndex(index)) {
    if (isObject(event.item)) repaired = withField(repaired, 'item', withRepairedId(event.item, index, state))
    if (ITEM_ID_EVENT_TYPES.has(String(event.type))) repaired = rewriteItemIdField(repaired, index, state)
  }
  if (!isObject(event.response)) return repaired
  // In a closing response the position in the list serves as the place, which finds the ids given
  // to the items earlier.
  const withIds = withList(event.response, 'output', (item, at) => withRepairedId(item, at, state))
  // The empty request means that no settings are filled in here, only statuses and missing parts
  // of items.
  return withField(repaired, 'response', repairResponseSnapshot(withIds, {}, statusOfEvent(event.type)))
}

function withRepairedId(item: JsonObject, index: number, state: RepairState): JsonObject {
  if (item.type !== 'message' && item.type !== 'reasoning') return item
  const id = rememberMappedId(state, item.type, index, item.id)
  return id === undefined ? item : withField(item, 'id', id)
}

function rememberMappedId(state: RepairState, kind: ItemKind, index: number, rawId: unknown): string | undefined {
  const known = state.outputIds[kind].get(index)
  // A place that has a new id keeps it, even if the item now comes with another id or none.
  if (known !== undefined || typeof rawId !== 'string') return known
  if (rawId.startsWith(REPAIRABLE_PREFIXES[kind])) return undefined
  // With "item_0" at place 1 this gives "msg_", the scope and "_1".
  const id = `${REPAIRABLE_PREFIXES[kind]}${state.scope}_${index}`
  // Charged before the maps are filled, so that a charge that throws leaves them as they were.
  retain(state, [index, rawId, id])
  state.outputIds[kind].set(index, id)
  // The place is part of the key because an upstream may use one id for several items.
  state.rawIds.set(JSON.stringify([index, rawId]), id)
  return id
}

function rewriteItemIdField(event: JsonObject, index: number, state: RepairState): JsonObject {
  const id = state.rawIds.size ? state.rawIds.get(JSON.stringify([index, event.item_id])) : undefined
  return id === undefined ? event : withField(event, 'item_id', id)
}

function retain(state: RepairState, value: unknown): void {
  const bytes = Buffer.byteLength(JSON.stringify(value))
  state.budget?.charge('item_ids', bytes)
  state.retainedBytes += bytes
}

const isIndex = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
