/*
 * Fills in the place and status of items that come without them. The first event of an item gets a
 * place, which is remembered under the item's key until its last event, so both agree. Events that
 * carry a whole response get statuses only. The state belongs to one answer, and its events must
 * pass in order.
 */
import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText } from '../shared/json'
import type { EventRepair } from '../sse/blocks'
import type { JsonObject } from '../types'
import { repairOutputPart, statusOfEvent } from './snapshots'

/** Items of these types always have a status. */
const WITH_STATUS = new Set<unknown>([
  'message',
  'function_call',
  'custom_tool_call',
  'tool_search_call',
  'web_search_call',
  'file_search_call',
])

/** Gives the items of one answer's stream the statuses and the places that the upstream leaves out. */
export function createStatusBackfill(): EventRepair {
  /** Which place an item without one got, by its id. */
  const places = new Map<string, number>()
  // One above the highest place seen so far, whether given or made up.
  let nextPlace = 0

  const placeOf = (event: JsonObject, item: JsonObject): number => {
    const given = event.output_index
    // The type is the last resort, so two open items of one type without any id would share a key.
    const key = [item.id, item.call_id].find(isText) ?? String(item.type)
    const isKnown = typeof given === 'number' && Number.isInteger(given) && given >= 0
    // Without given places, "a" gets 0 and "b" gets 1; when "a" is done it finds its 0 again.
    const place = isKnown ? given : (places.get(key) ?? nextPlace)
    nextPlace = Math.max(nextPlace, place + 1)
    // Forgotten at the end, so that a later item with the same key gets a new place.
    if (event.type === 'response.output_item.done') places.delete(key)
    else if (!isKnown) places.set(key, place)
    return place
  }

  return (event) => {
    switch (event.type) {
      case 'response.output_item.added':
      case 'response.output_item.done': {
        if (!isObject(event.item)) return event
        const status = event.type === 'response.output_item.done' ? 'completed' : 'in_progress'
        const placed = withField(event, 'output_index', placeOf(event, event.item))
        return withField(placed, 'item', completeItem(event.item, status))
      }
      case 'response.content_part.added':
      case 'response.content_part.done':
        return isObject(event.part) ? withField(event, 'part', repairOutputPart(event.part)) : event
    }
    if (!isObject(event.response)) return event
    // The response's own status goes before the one that the event type implies. "failed" makes
    // its items "incomplete", and "queued" makes them "in_progress".
    const status = messageStatus(isText(event.response.status) ? event.response.status : statusOfEvent(event.type))
    return withField(
      event,
      'response',
      withList(event.response, 'output', (item) => completeItem(item, status)),
    )
  }
}

/** An answer that failed leaves its items incomplete. */
const messageStatus = (status: string) =>
  status === 'completed' || status === 'in_progress' ? status : status === 'queued' ? 'in_progress' : 'incomplete'

function completeItem(item: JsonObject, status: string): JsonObject {
  const parts = item.type === 'message' ? withList(item, 'content', repairOutputPart) : item
  // A status that is there stays, even if it differs from that of the response.
  return WITH_STATUS.has(item.type) && !isText(item.status) ? withField(parts, 'status', status) : parts
}
