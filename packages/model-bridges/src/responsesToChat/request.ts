/*
 * Builds the body of a streaming Chat request from a Responses request. The tools are converted
 * first, because the history and the tool choice both need the resulting names. Optional settings
 * are copied only when they have the right type, and the tool context goes back to the caller
 * beside the body.
 */
import { instructionsText } from '../shared/instructions'
import { isObject, isText, objectsOf, textOr } from '../shared/json'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'
import type { ChatCapabilities } from './capabilities'
import { convertInput } from './messages'
import {
  convertChatTools,
  createToolContext,
  explicitlySelectsDroppedWebSearch,
  type ToolContext,
  translateToolChoice,
} from './tools'

/** Tools that run at the service itself; a choice of one of them can't be kept. */
const HOSTED_TOOLS = /^(web_search|file_search|image_generation|code_interpreter|computer|mcp)/

export function buildChatRequest(
  request: JsonObject,
  capabilities: ChatCapabilities,
  upstream = '',
): { body: JsonObject; toolContext: ToolContext } {
  for (const field of ['previous_response_id', 'conversation']) {
    // Both refer to a history that is not in the request. Null and other falsy values pass.
    if (request[field]) throw new UnsupportedResponsesFeatureError(field)
  }
  const { tools, mapping } = convertChatTools(request)
  const toolContext = createToolContext(mapping)
  const instructions = instructionsText(request.instructions)
  const body: JsonObject = {
    model: textOr(request.model, ''),
    messages: joinLeadingSystem(instructions, convertInput(request.input, { mapping, capabilities, upstream })),
    stream: true,
    stream_options: { include_usage: true },
  }
  const choice = toolChoice(request, capabilities, toolContext)
  // The choice and the parallel setting go out only along with tools.
  if (tools.length) {
    body.tools = tools
    if (choice !== undefined) body.tool_choice = choice
    // A set capability decides first. Without one, nothing is sent unless the request says false.
    const isParallel = capabilities.parallelToolCalls ?? (request.parallel_tool_calls === false ? false : undefined)
    // The request can still turn parallel calls off: true from the capabilities and false from the
    // request give false.
    if (isParallel !== undefined) body.parallel_tool_calls = isParallel && request.parallel_tool_calls !== false
  }
  if (typeof request.max_output_tokens === 'number') body.max_tokens = request.max_output_tokens
  // Tests the type and not the truth of the value, so a temperature of 0 is kept.
  for (const field of ['temperature', 'top_p']) if (typeof request[field] === 'number') body[field] = request[field]
  const format = responseFormat(request.text)
  if (format) body.response_format = format
  applyReasoning(body, request, capabilities)
  return { body, toolContext }
}

function joinLeadingSystem(instructions: string, messages: JsonObject[]): JsonObject[] {
  if (!instructions.trim()) return messages
  const [first, ...others] = messages
  // Keeps one system message at the head: "base" before "a\n\nb" gives "base\n\na\n\nb".
  if (first?.role !== 'system') return [{ role: 'system', content: instructions }, ...messages]
  return [{ role: 'system', content: `${instructions}\n\n${first.content}` }, ...others]
}

function toolChoice(request: JsonObject, capabilities: ChatCapabilities, context: ToolContext): unknown {
  const { tool_choice: choice, tools } = request
  // The pattern is bound to the start alone, so web_search_preview counts as hosted too.
  const isHosted = isObject(choice) && HOSTED_TOOLS.test(String(choice.type))
  // "required" can have meant the search when no other tool was there to choose.
  const isOnlyHosted =
    choice === 'required' &&
    objectsOf(tools).length > 0 &&
    objectsOf(tools).every((t) => HOSTED_TOOLS.test(`${t.type}`))
  const isDropped = isHosted || isOnlyHosted || explicitlySelectsDroppedWebSearch(choice, tools)
  const translated = translateToolChoice(choice, isDropped, context)
  // Turns "required" or a named tool into "auto" for services that need it, but leaves "none" and
  // a missing choice alone.
  return capabilities.forceAutoToolChoice && translated !== undefined && translated !== 'none' ? 'auto' : translated
}

function responseFormat(text: unknown): JsonObject | undefined {
  const format = isObject(text) && isObject(text.format) ? text.format : {}
  if (format.type === 'json_object') return { type: 'json_object' }
  if (format.type !== 'json_schema') return undefined
  const { name, schema, strict, description } = format
  const parts = { name: textOr(name, 'answer'), schema, ...(isText(description) ? { description } : {}) }
  // An explicit false for strict is passed on; anything but a boolean is left out.
  return { type: 'json_schema', json_schema: { ...parts, ...(typeof strict === 'boolean' ? { strict } : {}) } }
}

function applyReasoning(body: JsonObject, request: JsonObject, { reasoningField }: ChatCapabilities): void {
  const effort = isObject(request.reasoning) ? request.reasoning.effort : undefined
  // The effort is dropped for services that don't take it in this field.
  if (typeof effort === 'string' && reasoningField === 'reasoning_effort') body.reasoning_effort = effort
}
