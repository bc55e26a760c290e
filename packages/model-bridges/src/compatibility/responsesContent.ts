/*
 * Prunes Responses payloads in place and, separately, reduces message content to plain text.
 */
import { isObject, jsonText } from '../shared/json'

/** Upstreams refuse to look up images that carry no id. Deletes them in place from every input list. */
export function deepDeleteImageGenerationItemsWithoutId(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  if (isObject(value) && Array.isArray(value.input)) {
    value.input = value.input.filter((item) => !isObject(item) || item.type !== 'image_generation_call' || item.id)
  }
  // Runs after the filter, so dropped items are not walked; Object.values covers arrays and
  // objects alike.
  Object.values(value).forEach(deepDeleteImageGenerationItemsWithoutId)
}

export function textFromResponsesContent(content: unknown): string {
  if (content === undefined || content === null) return ''
  if (Array.isArray(content)) return content.map(partText).filter(Boolean).join('\n')
  if (isObject(content)) return typeof content.text === 'string' ? content.text : jsonText(content)
  return String(content)
}

/**
 * An object part without text gives an empty string, which the caller filters out; a lone content
 * object becomes JSON instead.
 */
function partText(part: unknown): string {
  if (!isObject(part)) return textFromResponsesContent(part)
  const text = [part.text, part.input_text, part.output_text].find((one) => typeof one === 'string')
  return typeof text === 'string' ? text : ''
}
