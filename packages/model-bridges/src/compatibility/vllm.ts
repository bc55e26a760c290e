import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'

/** vLLM's Responses endpoint knows other efforts and roles, and no instructions. Nothing when that is no trouble. */
export function normalizeVllmResponsesRequest(body: JsonObject): JsonObject | undefined {
  const { reasoning } = body
  const isHigh = isObject(reasoning) && reasoning.effort === 'high'
  const withEffort = isHigh ? withField(body, 'reasoning', { ...reasoning, effort: 'xhigh' }) : body
  const withRoles = withList(withEffort, 'input', (item) =>
    item.role === 'developer' ? { ...item, role: 'system' } : item,
  )
  const result = moveInstructions(withRoles)
  return result === body ? undefined : result
}

/** The instructions as the first message of the input. */
export function moveInstructions(body: JsonObject): JsonObject {
  const { instructions, input, ...others } = body
  if (!isText(instructions)) return body
  const message = (role: string, text: string) => ({ type: 'message', role, content: [{ type: 'input_text', text }] })
  const items = typeof input === 'string' ? [message('user', input)] : Array.isArray(input) ? input : []
  return { ...others, input: [message('system', instructions), ...items] }
}
