/*
 * Drops custom tools other than apply_patch from requests to the listed models, and leaves other
 * models' requests alone.
 */
import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'
import { listsModel } from './modelLists'
import { withRemainingTools } from './remainingTools'

const DEEPSEEK_V4_MODELS = ['deepseek-v4*']
const DEEPSEEK_V4_SUPPORTED_CUSTOM_TOOL_NAMES = new Set(['apply_patch'])

/** The model takes free text for patches only. Nothing when there is no other custom tool. */
export function sanitizeDeepSeekV4CustomTools(body: JsonObject): JsonObject | undefined {
  if (!Array.isArray(body.tools) || !listsModel(DEEPSEEK_V4_MODELS, String(body.model ?? ''))) return undefined
  const tools = body.tools.filter((tool) => {
    // A bare text counts as a custom tool's name. Tools of other types get no name and stay.
    const name = isText(tool) ? tool : isObject(tool) && tool.type === 'custom' ? String(tool.name) : undefined
    return name === undefined || DEEPSEEK_V4_SUPPORTED_CUSTOM_TOOL_NAMES.has(name)
  })
  // The filter can only drop entries, so an equal length means nothing changed.
  return tools.length === body.tools.length ? undefined : withRemainingTools(body, tools)
}
