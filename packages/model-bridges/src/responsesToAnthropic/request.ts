/*
 * Builds the body of a streaming Anthropic Messages request from a Responses request. The tools
 * are converted first, because the mapping of their names is needed to filter them, to read the
 * tool choice and to convert the input; it is returned with the body so that tool names in the
 * answer can be led back. Limit, tool choice and history then decide together whether thinking is
 * asked for, and that in turn whether sampling fields may go along.
 */
import { functionTools } from '../shared/functionTools'
import { instructionsText } from '../shared/instructions'
import { isObject, isText, jsonText, numberOr } from '../shared/json'
import type { ToolMapping } from '../shared/toolMapping'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'
import { applyPromptCaching } from './caching'
import { convertInput } from './inputItems'
import { normalizeMessages, trailingTurnSupportsThinking } from './normalizeMessages'
import { takesForcedToolChoice, takesOutputFormat, takesSampling, thinkingFields } from './thinkingConfig'
import { filterToolsForChoice, mapToolChoice } from './toolChoice'

const DEFAULT_MAX_TOKENS = 32_000

export interface AnthropicRequestOptions {
  /** The upstream's name of the model. */
  readonly model: string
  /**
   * Used when the body sets no limit of its own; without it the default of 32,000 holds.
   */
  readonly maxOutputTokens?: number
  readonly promptCaching: boolean | 'top-level'
}

export function buildAnthropicRequest(
  body: JsonObject,
  { model, maxOutputTokens, promptCaching }: AnthropicRequestOptions,
): { body: JsonObject; mapping: ToolMapping } {
  if (isText(body.previous_response_id)) throw new UnsupportedResponsesFeatureError('previous_response_id')
  const converted = functionTools(body)
  const { mapping } = converted
  const tools = filterToolsForChoice(converted.tools, body.tool_choice, mapping)
  const choice = toolChoice(body, mapping, takesForcedToolChoice(model))
  const input = convertInput(body.input, { mapping, model })
  // Has to come before the thinking check below, which looks for results in the last user turn and
  // for their calls in the turn before it.
  const messages = normalizeMessages(input.messages)
  const format = outputFormat(body.text, model)
  const system = [instructionsText(body.instructions), ...input.system, ...format.system].filter((text) => text.trim())

  const maxTokens = numberOr(body.max_output_tokens, maxOutputTokens ?? DEFAULT_MAX_TOKENS)
  // A model that must call a tool can't think first.
  const isForced = tools.length > 0 && (choice.type === 'any' || choice.type === 'tool')
  // output_config is taken out because the answer's format may add to it; spread one after the
  // other, the second would replace the first.
  const { output_config, ...thinking } = thinkingFields(
    body.reasoning,
    model,
    maxTokens,
    !isForced && trailingTurnSupportsThinking(messages),
  )
  const outputConfig = { ...(isObject(output_config) ? output_config : {}), ...format.config }
  // Tools that were declared but filtered away leave an empty list in the request, and no
  // tool_choice.
  const request: JsonObject = {
    model,
    max_tokens: maxTokens,
    stream: true,
    ...(system.length ? { system: system.map((text) => ({ type: 'text', text })) } : {}),
    messages,
    ...(converted.tools.length ? { tools } : {}),
    ...(tools.length ? { tool_choice: choice } : {}),
    ...thinking,
    ...(Object.keys(outputConfig).length ? { output_config: outputConfig } : {}),
    ...(thinking.thinking || !takesSampling(model) ? {} : sampling(body)),
  }
  return { body: applyPromptCaching(request, promptCaching !== false, promptCaching === 'top-level'), mapping }
}

function toolChoice(body: JsonObject, mapping: ToolMapping, canForce: boolean): JsonObject {
  const asked = mapToolChoice(body.tool_choice, mapping)
  // For 'claude-opus-5-6', which can't be forced, 'required' turns from any into auto, so it
  // doesn't keep the model from thinking.
  const choice = canForce || asked.type === 'none' ? asked : { type: 'auto' }
  const oneByOne = body.parallel_tool_calls === false && choice.type !== 'none'
  return oneByOne ? { ...choice, disable_parallel_tool_use: true } : choice
}

/** An answer in JSON: newer models are held to the schema, others are asked to follow it. */
function outputFormat(text: unknown, model: string): { config: JsonObject; system: string[] } {
  const format = isObject(text) && isObject(text.format) ? text.format : {}
  if (format.type !== 'json_schema' && format.type !== 'json_object') return { config: {}, system: [] }
  if (isObject(format.schema) && takesOutputFormat(model)) {
    return { config: { format: { type: 'json_schema', schema: format.schema } }, system: [] }
  }
  // Without a schema the sentence just ends: 'Answer with nothing but one JSON value.'
  const schema = isObject(format.schema) ? ` that follows this JSON schema:\n${jsonText(format.schema)}` : '.'
  return { config: {}, system: [`Answer with nothing but one JSON value${schema}`] }
}

function sampling({ temperature, top_p }: JsonObject): JsonObject {
  // A temperature of 1.5 is lowered to 1. top_p counts when there is no number for the
  // temperature; the two don't go together.
  if (typeof temperature === 'number') return { temperature: Math.min(temperature, 1) }
  return typeof top_p === 'number' ? { top_p } : {}
}
