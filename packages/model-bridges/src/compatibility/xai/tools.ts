import { isObject, objectsOf } from '../../shared/json'
import { stripEncryptedSchemaMarker } from '../../shared/schemaMarker'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'
import { isChosen } from '../remainingTools'
import { flattenXaiRootSchema } from './schemas'

const XAI_TOOL_TYPES = new Set(['function', 'web_search', 'x_search', 'code_interpreter', 'file_search', 'mcp'])

/** The tools that xAI knows, with parameters that it takes. Gives its input back when nothing changed. */
export function sanitizeXaiTools(body: JsonObject): JsonObject {
  if (!Array.isArray(body.tools)) return body
  const tools = objectsOf(body.tools)
    .filter((tool) => XAI_TOOL_TYPES.has(String(tool.type)))
    .map(sanitizeTool)
  if (isSameList(tools, body.tools)) return body
  const { tools: _, tool_choice: choice, ...others } = body
  const remaining = xaiToolChoiceAfterSanitize(choice, tools)
  return {
    ...others,
    ...(tools.length ? { tools } : {}),
    ...(remaining === undefined ? {} : { tool_choice: remaining }),
  }
}

function sanitizeTool(tool: JsonObject): JsonObject {
  if (!isObject(tool.parameters)) return tool
  const text = JSON.stringify(tool.parameters)
  if (!/"(encrypted|oneOf|anyOf)"/.test(text)) return tool
  const parameters = stripEncryptedSchemaMarker(tool.parameters)
  const flat = isObject(parameters) ? flattenXaiRootSchema(parameters) : undefined
  // Without a schema the model can still use the tool by its description.
  const changed = flat ?? { type: 'object', additionalProperties: true }
  return JSON.stringify(changed) === text ? tool : { ...tool, parameters: changed }
}

/** What is left of a tool choice once tools were taken away. */
function xaiToolChoiceAfterSanitize(choice: unknown, tools: readonly JsonObject[]): unknown {
  if (choice === 'required' && !tools.length) return 'none'
  if (!isObject(choice)) return choice
  if (choice.type === 'allowed_tools' && Array.isArray(choice.tools)) {
    const allowed = objectsOf(choice.tools).filter((entry) => tools.some((tool) => isChosen(tool, entry)))
    return allowed.length ? { ...choice, tools: allowed } : 'none'
  }
  return tools.some((tool) => isChosen(tool, choice)) ? choice : 'none'
}
