/*
 * Translates web search tools in a Responses request to the form xAI takes, both in the body's own
 * tools and in additional_tools items of the input. Searches limited to the cache are removed, the
 * others are rewritten. The tool choice comes last, because it must be judged by the tools that
 * remain.
 */
import { withField } from '../../shared/copyOnWrite'
import { isObject, objectsOf } from '../../shared/json'
import { toolHolders, toolsOf } from '../../shared/toolHolders'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'

const CODEX_WEB_SEARCH_TOOL = 'web_search'
const CODEX_WEB_SEARCH_PREVIEW_TOOL = 'web_search_preview'

const isWebSearch = (tool: unknown): tool is JsonObject =>
  isObject(tool) && (tool.type === CODEX_WEB_SEARCH_TOOL || tool.type === CODEX_WEB_SEARCH_PREVIEW_TOOL)

/** The agent may only read what is cached, which xAI's search can't promise. */
const isCacheOnly = (tool: JsonObject) => tool.external_web_access !== undefined && tool.external_web_access !== true

/** The agent's web search tool in xAI's form. Gives its input back when nothing changed. */
export function normalizeXaiResponsesWebSearch(body: JsonObject): JsonObject {
  // An empty tools list is removed from the body altogether, even if it was empty before.
  const own = withoutEmptyTools(normalizeToolGroup(body))
  if (!Array.isArray(own.input)) return normalizeToolChoice(own)
  const input = own.input.flatMap((item) => {
    if (!isObject(item) || item.type !== 'additional_tools') return [item]
    const group = normalizeToolGroup(item)
    // Only an item emptied by this step is dropped; one that came with an empty list is passed on
    // as it was.
    return group !== item && hasNoTools(group) ? [] : [group]
  })
  return normalizeToolChoice(isSameList(input, own.input) ? own : { ...own, input })
}

function normalizeToolGroup(holder: JsonObject): JsonObject {
  if (!objectsOf(holder.tools).some(isWebSearch)) return holder
  // A search that doesn't mention external_web_access counts as live and stays.
  const tools = (holder.tools as unknown[]).filter((tool) => !isWebSearch(tool) || !isCacheOnly(tool))
  return { ...holder, tools: tools.map((tool) => (isWebSearch(tool) ? xaiSearchTool(tool) : tool)) }
}

const hasNoTools = (holder: unknown) => isObject(holder) && Array.isArray(holder.tools) && !holder.tools.length

function withoutEmptyTools(body: JsonObject): JsonObject {
  if (!hasNoTools(body)) return body
  const { tools, ...others } = body
  return others
}

function xaiSearchTool(tool: JsonObject): JsonObject {
  // These three fields are taken out; everything else on the tool is kept.
  const { external_web_access, index_gated_web_access, search_context_size, ...own } = tool
  const wantsImages = Array.isArray(own.search_content_types) && own.search_content_types.includes('image')
  // An explicit enable_image_search, even false, wins over the content types.
  const images = wantsImages && own.enable_image_search === undefined ? { enable_image_search: true } : {}
  return { ...own, type: CODEX_WEB_SEARCH_TOOL, ...images }
}

function normalizeToolChoice(body: JsonObject): JsonObject {
  const { tool_choice: choice } = body
  const declared = toolHolders(body).flatMap(toolsOf)
  // A required call with no tool left could not be met, so the choice becomes none.
  if (choice === 'required') return declared.length ? body : withField(body, 'tool_choice', 'none')
  const canSearch = declared.some(isWebSearch)
  if (isWebSearch(choice)) {
    return withField(body, 'tool_choice', canSearch ? { ...choice, type: CODEX_WEB_SEARCH_TOOL } : 'none')
  }
  if (!isObject(choice) || choice.type !== 'allowed_tools' || !Array.isArray(choice.tools)) return body
  if (!choice.tools.some(isWebSearch)) return body
  // Once no search is declared, its entries leave the allowed list; if that empties the list, the
  // choice becomes none.
  const tools = choice.tools
    .filter((tool) => canSearch || !isWebSearch(tool))
    .map((tool) => (isWebSearch(tool) ? { ...tool, type: CODEX_WEB_SEARCH_TOOL } : tool))
  return { ...body, tool_choice: tools.length ? { ...choice, tools } : 'none' }
}
