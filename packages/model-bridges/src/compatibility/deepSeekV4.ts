import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'
import { listsModel } from './profiles'
import { withRemainingTools } from './toolChoice'

const DEEPSEEK_V4_MODELS = ['deepseek-v4*']
const DEEPSEEK_V4_SUPPORTED_CUSTOM_TOOL_NAMES = new Set(['apply_patch'])

/** The model takes free text for patches only. Nothing when there is no other custom tool. */
export function sanitizeDeepSeekV4CustomTools(body: JsonObject): JsonObject | undefined {
  if (!Array.isArray(body.tools) || !listsModel(DEEPSEEK_V4_MODELS, String(body.model ?? ''))) return undefined
  const tools = body.tools.filter((tool) => {
    const name = isText(tool) ? tool : isObject(tool) && tool.type === 'custom' ? String(tool.name) : undefined
    return name === undefined || DEEPSEEK_V4_SUPPORTED_CUSTOM_TOOL_NAMES.has(name)
  })
  return tools.length === body.tools.length ? undefined : withRemainingTools(body, tools)
}

const LEGACY_CALL_ITEM_ID_PREFIX = 'call_'
/** By item type: the prefix that its id must have, and the one of its sibling. */
const ID_PREFIXES: Readonly<Record<string, readonly [own: string, sibling: string]>> = {
  custom_tool_call: ['ctc_', 'fc_'],
  custom_tool_call_output: ['ctco_', 'fco_'],
  function_call: ['fc_', 'ctc_'],
  function_call_output: ['fco_', 'ctco_'],
}

/** An item whose type was changed on the way keeps the rest of its id under the new type's prefix. */
export function normalizeToolItemId(item: JsonObject): JsonObject {
  const prefixes = ID_PREFIXES[String(item.type)]
  const { id } = item
  if (!prefixes || !isText(id)) return item
  const [own, sibling] = prefixes
  const wrong = [sibling, LEGACY_CALL_ITEM_ID_PREFIX].find((prefix) => id.startsWith(prefix))
  return wrong ? { ...item, id: own + id.slice(wrong.length) } : item
}
