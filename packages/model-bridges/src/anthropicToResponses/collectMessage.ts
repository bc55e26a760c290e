/*
 * Rebuilds a whole message from its stream events: add files blocks and their fragments by index
 * while the stream runs, and result joins the two afterwards.
 */
import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

/** Puts the events of a stream together to the answer of a request that wants none. */
export function createMessageCollector() {
  let message: JsonObject = {}
  let error: JsonObject | undefined
  const content: JsonObject[] = []
  // Fragments stay apart from their blocks because tool input is JSON only once it is joined:
  // '{"a' and '":1}' parse together, not alone.
  const texts: string[] = []

  function add(data: JsonObject): void {
    const index = Number(data.index)
    const delta = isObject(data.delta) ? data.delta : {}
    if (data.type === 'message_start' && isObject(data.message)) message = data.message
    else if (data.type === 'content_block_start' && isObject(data.content_block)) content[index] = data.content_block
    else if (data.type === 'content_block_delta') {
      // A signature goes straight onto the block and replaces an earlier one, while the other
      // deltas are appended.
      if (delta.type === 'signature_delta') content[index] = { ...content[index], signature: delta.signature }
      else texts[index] = (texts[index] ?? '') + String(delta.text ?? delta.thinking ?? delta.partial_json ?? '')
    } else if (data.type === 'message_delta') message = { ...message, ...delta, usage: data.usage }
    else if (data.type === 'error') error = data
  }

  const whole = (block: JsonObject, index: number): JsonObject => {
    const text = texts[index] ?? ''
    if (block.type === 'text' || block.type === 'thinking') return { ...block, [block.type]: text }
    if (block.type === 'web_search_tool_result') return block
    // A call without fragments is read as '{}', and JSON that is no object, such as a list, also
    // ends as empty input.
    const input = parseJson(text || '{}')
    return { ...block, input: isObject(input) ? input : {} }
  }
  return { add, result: () => ({ message: { ...message, content: content.map(whole) }, error }) }
}
