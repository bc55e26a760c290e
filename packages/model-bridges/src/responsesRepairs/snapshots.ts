/*
 * Completes the response objects that stream events carry. Finished items are collected as they
 * pass, and a closing event without output gets them as its list; then settings come from the
 * request, and statuses and missing parts of items are filled in. One rewrite belongs to one
 * answer, because the collector stops for good at the first closing event. The repair of a single
 * snapshot needs no such state and is used by other rewrites too.
 */
import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText } from '../shared/json'
import { rewriteEvents } from '../sse/blocks'
import type { JsonObject, MemoryBudget, SseBlockRewrite } from '../types'
import { createOutputCollector } from './outputCollector'

/**
 * Items take over these two statuses only; a failed or running response says nothing certain about
 * each of its items.
 */
const TERMINAL_STATUSES = new Set<unknown>(['completed', 'incomplete'])

const EVENT_STATUSES: Readonly<Record<string, string>> = {
  'response.completed': 'completed',
  'response.incomplete': 'incomplete',
  'response.failed': 'failed',
}

/** The status that a response has when an event of this type carries it. */
export const statusOfEvent = (type: unknown): string => EVENT_STATUSES[String(type)] ?? 'in_progress'

/** Completes the response objects of a stream, and the closing one's output from the items that went before. */
export function createSnapshotRewrite(request: JsonObject, budget?: MemoryBudget): SseBlockRewrite {
  const collector = createOutputCollector(budget)
  return rewriteEvents(
    [
      (event, text) => {
        if (event.type === 'response.output_item.done') collector.add(event.output_index, event.item, text)
        if (!isObject(event.response)) return event
        const isEnd = String(event.type) in EVENT_STATUSES
        const { output } = event.response
        // Output that the upstream sent itself wins, unless it is empty.
        const collected = isEnd && !(Array.isArray(output) && output.length) ? collector.items() : []
        // Has to follow items(), because finish empties the collector.
        if (isEnd) collector.finish()
        // An empty collection adds no field: the response doesn't claim an empty output when items
        // were dropped.
        const response = collected.length ? { ...event.response, output: collected } : event.response
        return withField(event, 'response', repairResponseSnapshot(response, request, statusOfEvent(event.type)))
      },
    ],
    collector.finish,
  )
}

/** What a snapshot leaves out of the request's settings is taken from the request. */
export function repairResponseSnapshot(snapshot: JsonObject, request: JsonObject, fallback: string): JsonObject {
  // Settled first, since the items below take it over. A blank status counts as missing.
  const status = isFilled(snapshot.status) ? snapshot.status : fallback
  let repaired = withList(snapshot, 'output', (item) => repairOutputItem(item, status))
  const take = (field: string, isValid: (value: unknown) => boolean) => {
    // An invalid value stays if the request has none to offer. A valid one stays even where the
    // request differs, such as false against true.
    if (!isValid(repaired[field]) && request[field] !== undefined) repaired = withField(repaired, field, request[field])
  }
  take('parallel_tool_calls', (value) => typeof value === 'boolean')
  take('tool_choice', isToolChoice)
  take('tools', Array.isArray)
  return withField(repaired, 'status', status)
}

function repairOutputItem(item: JsonObject, status: unknown): JsonObject {
  let repaired = item
  if (item.type === 'reasoning') {
    repaired = withList(withArray(item, 'summary'), 'summary', (part) => withText(part, 'summary_text'))
  } else if (item.type === 'message') {
    repaired = withList(withArray(item, 'content'), 'content', repairOutputPart)
    repaired = withField(repaired, 'role', 'assistant')
  }
  // Looks at the item's own status, so one that is already there is kept.
  return TERMINAL_STATUSES.has(status) && !isFilled(item.status) ? withField(repaired, 'status', status) : repaired
}

export function repairOutputPart(part: JsonObject): JsonObject {
  return part.type === 'output_text' ? withArray(withText(part, 'output_text'), 'annotations') : part
}

const withText = (part: JsonObject, type: string) =>
  part.type === type && typeof part.text !== 'string' ? { ...part, text: '' } : part

const withArray = (object: JsonObject, field: string): JsonObject =>
  Array.isArray(object[field]) ? object : { ...object, [field]: [] }

/**
 * Stricter than isText: a string of spaces doesn't count.
 */
const isFilled = (value: unknown): value is string => isText(value) && value.trim() !== ''

/**
 * A choice of a certain tool is an object with a type; as a string, just these three words are
 * valid.
 */
const isToolChoice = (value: unknown) =>
  isObject(value) ? isText(value.type) : value === 'auto' || value === 'none' || value === 'required'
