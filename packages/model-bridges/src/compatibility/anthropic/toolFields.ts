import { isObject } from '../../shared/json'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'

/** Gateways add them to calls and refuse them later. Deletes in place and counts. */
export function deepDeleteToolUseProviderSpecificFields(value: unknown): number {
  if (Array.isArray(value)) return value.reduce((count, one) => count + deepDeleteToolUseProviderSpecificFields(one), 0)
  if (!isObject(value)) return 0
  let count = 0
  if (value.type === 'tool_use' && 'provider_specific_fields' in value) {
    delete value.provider_specific_fields
    count = 1
  }
  return Object.values(value).reduce<number>((sum, one) => sum + deepDeleteToolUseProviderSpecificFields(one), count)
}

export const TOOL_RESULT_IMAGE_OMITTED_TEXT =
  '[Image omitted: images in tool results cannot be delivered here. Do not guess what it shows.]'

/** Each image in a tool result becomes a notice. Nothing when there is none. */
export function replaceToolResultImagesWithNotice(
  body: JsonObject,
  notice = TOOL_RESULT_IMAGE_OMITTED_TEXT,
): JsonObject | undefined {
  if (!Array.isArray(body.messages)) return undefined
  const inList = (holder: unknown, field: string, change: (value: unknown) => unknown) => {
    if (!isObject(holder) || !Array.isArray(holder[field])) return holder
    const list = holder[field].map(change)
    return isSameList(list, holder[field]) ? holder : { ...holder, [field]: list }
  }
  const replaceImage = (part: unknown) =>
    isObject(part) && part.type === 'image' ? { type: 'text', text: notice } : part
  const replaceIn = (block: unknown) =>
    isObject(block) && block.type === 'tool_result' ? inList(block, 'content', replaceImage) : block
  const changed = inList(body, 'messages', (message) => inList(message, 'content', replaceIn))
  return changed === body ? undefined : (changed as JsonObject)
}
