import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import type { ChatCapabilities, ResponsesChatOptions } from '../responsesToChat'
import { isObject, isText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'
import { composeProperties } from './composeSchemas'
import {
  type CompatibilityProfile,
  type CompatibilityTarget,
  forModel,
  listsModel,
  resolveProviderCompatibilityProfile,
} from './profiles'
import { mapReasoningEffort } from './reasoningEffort'

export interface ChatTarget extends CompatibilityTarget {
  readonly protocol: WireProtocol
  readonly model: string
}

/** What the endpoint's profile says of its Chat Completions. What is given explicitly wins. */
export function chatCompatibilityCapabilities(target: ChatTarget, explicit: ChatCapabilities = {}): ChatCapabilities {
  const profile = target.protocol === 'openai-chat' ? resolveProviderCompatibilityProfile(target) : undefined
  if (!profile) return explicit
  const { model } = target
  const keepsReasoning = listsModel(profile.preserveReasoningContentModels, model)
  const needsPlaceholder = profile.requiresReasoningPlaceholderModels
    ? listsModel(profile.requiresReasoningPlaceholderModels, model)
    : keepsReasoning
  return {
    ...(takesEffort(profile, model) ? { reasoningField: 'reasoning_effort' } : {}),
    ...(profile.parallelToolCalls === undefined ? {} : { parallelToolCalls: profile.parallelToolCalls }),
    ...(keepsReasoning ? { reasoningHistoryField: 'reasoning_content' } : {}),
    ...(needsPlaceholder ? { toolCallReasoningPlaceholder: true } : {}),
    ...(listsModel(profile.autoToolChoiceOnlyModels, model) ? { forceAutoToolChoice: true } : {}),
    ...explicit,
  }
}

function takesEffort(profile: CompatibilityProfile, model: string): boolean {
  return (
    !listsModel(profile.noReasoningModels, model) &&
    (profile.reasoningEffortMap !== undefined ||
      forModel(profile.modelReasoningEffortMap, model) !== undefined ||
      listsModel(profile.thinkingToggleModels, model) ||
      listsModel(profile.thinkingBudgetModels, model) ||
      profile.reasoningWireFormat === 'gateway-object')
  )
}

/** Both halves of what a route to Chat Completions needs, ready for the translator's options. */
export function chatRouteCompatibility(
  target: CompatibilityTarget,
  explicit?: ChatCapabilities,
): Required<Pick<ResponsesChatOptions, 'capabilities' | 'normalizeBody'>> {
  return {
    capabilities: (model) => chatCompatibilityCapabilities({ ...target, protocol: 'openai-chat', model }, explicit),
    normalizeBody: (body, context) => normalizeChatRequest(body, { ...target, ...context }),
  }
}

/** The last changes to a Chat request: the effort in the endpoint's own words, and what its validators refuse. */
export function normalizeChatRequest(
  body: JsonObject,
  target: CompatibilityTarget & { readonly reasoningEffortAlreadyMapped: boolean },
): JsonObject {
  const profile = resolveProviderCompatibilityProfile(target)
  if (!profile) return body
  const { max_tokens, ...others } = withReasoning(body, profile, target.reasoningEffortAlreadyMapped)
  if (max_tokens === undefined) return withTools(others, profile)
  return withTools(
    { ...others, [profile.id === 'openai' ? 'max_completion_tokens' : 'max_tokens']: max_tokens },
    profile,
  )
}

const THINKING_BUDGETS: Readonly<Record<string, number>> = { minimal: 1024, low: 4096, medium: 8192, high: 16_384 }
const LARGEST_BUDGET = 32_768

function withReasoning(body: JsonObject, profile: CompatibilityProfile, isMapped: boolean): JsonObject {
  const { reasoning_effort: asked, ...others } = body
  if (!isText(asked)) return body
  const model = String(body.model)
  const effort = isMapped ? asked : mapReasoningEffort(profile, model, asked)
  const isOff = /^(none|off|disabled)$/i.test(asked)
  if (listsModel(profile.thinkingToggleModels, model)) {
    const hasLevels = !isOff && effort !== undefined && profile.reasoningEffortMap !== undefined
    const thinking = { type: isOff ? 'disabled' : 'enabled' }
    return { ...others, thinking, ...(hasLevels ? { reasoning_effort: effort } : {}) }
  }
  if (listsModel(profile.thinkingBudgetModels, model)) {
    if (isOff) return { ...others, enable_thinking: false }
    return { ...others, enable_thinking: true, thinking_budget: THINKING_BUDGETS[effort ?? asked] ?? LARGEST_BUDGET }
  }
  if (effort === undefined) return others
  return { ...others, ...(profile.reasoningWireFormat ? { reasoning: { effort } } : { reasoning_effort: effort }) }
}

/** Moonshot refuses schemas that are put together by "allOf". */
function withTools(body: JsonObject, profile: CompatibilityProfile): JsonObject {
  if (!profile.id.startsWith('moonshot') || !JSON.stringify(body.tools ?? null).includes('"allOf"')) return body
  const tools = objectsOf(body.tools).map((tool) => {
    const { parameters, ...own } = isObject(tool.function) ? tool.function : ({} as JsonObject)
    return { ...tool, function: { ...own, parameters: withoutAllOf(parameters) } }
  })
  return { ...body, tools }
}

function withoutAllOf(schema: unknown): unknown {
  if (!isObject(schema) || !Array.isArray(schema.allOf)) return schema
  const { allOf, ...own } = schema
  return objectsOf(allOf).reduce((merged, part) => composeProperties(merged, part), own)
}
