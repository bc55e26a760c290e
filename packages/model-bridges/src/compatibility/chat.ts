/*
 * Applies a provider's profile to Chat Completions at two moments: chatCompatibilityCapabilities
 * guides the translator while it builds a body, and normalizeChatRequest rewrites the finished
 * body. chatRouteCompatibility binds both to one target. They depend on each other for the effort:
 * takesEffort decides whether the translator is given a field for it, and withReasoning later
 * rewords, moves or removes that field.
 */
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import type { ChatCapabilities, ResponsesChatOptions } from '../responsesToChat'
import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText, objectsOf } from '../shared/json'
import { shortId } from '../shared/shortHash'
import type { JsonObject } from '../types'
import { composeProperties } from './composeSchemas'
import { forModel, listsModel } from './modelLists'
import type { CompatibilityProfile } from './profiles'
import { clampEffort, configuredReasoningEfforts, mapReasoningEffort } from './reasoningEffort'
import { type CompatibilityTarget, resolveProviderCompatibilityProfile } from './resolveProfile'

interface ChatEndpoint extends CompatibilityTarget {
  /** The efforts that the catalog knows of the model; missing when it can't tell. */
  readonly efforts?: readonly string[]
}

export interface ChatTarget extends ChatEndpoint {
  readonly protocol: WireProtocol
  readonly model: string
}

/** What the endpoint's profile says of its Chat Completions. What is given explicitly wins. */
export function chatCompatibilityCapabilities(target: ChatTarget, explicit: ChatCapabilities = {}): ChatCapabilities {
  const { protocol, model, efforts } = target
  if (protocol !== 'openai-chat') return explicit
  const profile = resolveProviderCompatibilityProfile(target)
  const effort = takesEffort(profile, model, efforts) ? { reasoningField: 'reasoning_effort' as const } : {}
  if (!profile) return { ...effort, ...explicit }
  const keepsReasoning = listsModel(profile.preserveReasoningContentModels, model)
  // A placeholder list in the profile decides alone, even when it is empty. Only a profile without
  // one falls back to the models that keep their reasoning.
  const needsPlaceholder = profile.requiresReasoningPlaceholderModels
    ? listsModel(profile.requiresReasoningPlaceholderModels, model)
    : keepsReasoning
  // The order of the spreads sets the priority: explicit comes last, so even an explicit false
  // replaces what the profile says.
  return {
    ...effort,
    ...(profile.parallelToolCalls === undefined ? {} : { parallelToolCalls: profile.parallelToolCalls }),
    ...(keepsReasoning ? { reasoningHistoryField: 'reasoning_content' } : {}),
    ...(needsPlaceholder ? { toolCallReasoningPlaceholder: true } : {}),
    ...(listsModel(profile.autoToolChoiceOnlyModels, model) ? { forceAutoToolChoice: true } : {}),
    ...(profile.wantsThoughtSignatures ? { googleThoughtSignaturePlaceholder: true } : {}),
    ...(profile.takesFiles ? { fileInput: 'file' } : {}),
    ...explicit,
  }
}

/** What the profile says of the very model counts most, then the catalog, then what it says of all others. */
function takesEffort(
  profile: CompatibilityProfile | undefined,
  model: string,
  efforts: readonly string[] | undefined,
): boolean {
  if (profile) {
    if (listsModel(profile.noReasoningModels, model)) return false
    // Being named in one of these tables is enough, even when the catalog lists no efforts for the
    // model.
    const isNamed =
      forModel(profile.modelReasoningEffortMap, model) !== undefined ||
      forModel(profile.modelReasoningEfforts, model) !== undefined ||
      listsModel(profile.thinkingToggleModels, model) ||
      listsModel(profile.thinkingBudgetModels, model)
    if (isNamed) return true
  }
  // An empty list says that the model takes no effort and ends the search with false. Only a
  // missing list lets the profile's general fields decide.
  if (efforts) return efforts.length > 0
  return (
    profile?.reasoningEffortMap !== undefined ||
    profile?.reasoningEfforts !== undefined ||
    profile?.reasoningWireFormat === 'gateway-object'
  )
}

/** Both halves of what a route to Chat Completions needs, ready for the translator's options. */
export function chatRouteCompatibility(
  target: ChatEndpoint,
  explicit?: ChatCapabilities,
): Required<Pick<ResponsesChatOptions, 'capabilities' | 'normalizeBody'>> & { readonly sessionHeader?: string } {
  const sessionHeader = resolveProviderCompatibilityProfile(target)?.sessionHeader
  return {
    capabilities: (model) => chatCompatibilityCapabilities({ ...target, protocol: 'openai-chat', model }, explicit),
    normalizeBody: (body) => normalizeChatRequest(body, target),
    ...(sessionHeader ? { sessionHeader } : {}),
  }
}

/** The last changes to a Chat request: the effort in the endpoint's own words, and what its validators refuse. */
export function normalizeChatRequest(body: JsonObject, target: ChatEndpoint): JsonObject {
  const profile = resolveProviderCompatibilityProfile(target)
  const { max_tokens, stream_options, ...others } = withReasoning(body, profile, target.efforts)
  // max_tokens keeps its value but may change its name: { max_tokens: 5 } becomes {
  // max_completion_tokens: 5 } where maxTokensField says so.
  const said = {
    ...others,
    ...(stream_options === undefined || profile?.refusesStreamOptions ? {} : { stream_options }),
    ...(max_tokens === undefined ? {} : { [profile?.maxTokensField ?? 'max_tokens']: max_tokens }),
  }
  const withIds = profile?.toolCallIdLength ? withToolCallIds(said, profile.toolCallIdLength) : said
  return profile?.refusesAllOf ? withoutComposedSchemas(withIds) : withIds
}

/**
 * An effort without an entry here, such as xhigh, gets LARGEST_BUDGET.
 */
const THINKING_BUDGETS: Readonly<Record<string, number>> = { minimal: 1024, low: 4096, medium: 8192, high: 16_384 }
const LARGEST_BUDGET = 32_768

function withReasoning(
  body: JsonObject,
  profile: CompatibilityProfile | undefined,
  efforts: readonly string[] | undefined,
): JsonObject {
  const { reasoning_effort: asked, ...others } = body
  if (!isText(asked)) return body
  const model = String(body.model)
  const isOff = /^(none|off|disabled)$/i.test(asked)
  const wanted = isOff ? 'none' : clampEffort(asked, efforts)
  // "none" is a value of its own that an endpoint may not know, so without a mapping from the
  // profile it is sent only when the catalog lists it. Otherwise turning the effort off means
  // leaving the field out.
  const canTurnOff = isOff && efforts?.includes('none') === true
  if (!profile) return isOff && !canTurnOff ? others : { ...others, reasoning_effort: wanted }
  const effort = mapReasoningEffort(profile, model, wanted) ?? (canTurnOff ? 'none' : undefined)
  if (listsModel(profile.thinkingToggleModels, model)) {
    // A model that always thinks stays enabled even when the effort is off; the effort itself is
    // then left out, as the last condition below asks for !isOff.
    const thinking = { type: isOff && !listsModel(profile.alwaysThinkingModels, model) ? 'disabled' : 'enabled' }
    // A switchable model gets an effort beside the switch only if the profile has a map or levels
    // for it. Without them the switch is all that is sent.
    const isLeveled = profile.reasoningEffortMap || configuredReasoningEfforts(profile, model)?.length
    return { ...others, thinking, ...(isLeveled && !isOff && effort ? { reasoning_effort: effort } : {}) }
  }
  if (listsModel(profile.thinkingBudgetModels, model)) {
    if (isOff) return { ...others, enable_thinking: false }
    // The budget follows the mapped effort, or the wanted one when the mapping gives nothing: low
    // becomes 4096.
    return { ...others, enable_thinking: true, thinking_budget: THINKING_BUDGETS[effort ?? wanted] ?? LARGEST_BUDGET }
  }
  if (effort === undefined) return others
  return { ...others, ...(profile.reasoningWireFormat ? { reasoning: { effort } } : { reasoning_effort: effort }) }
}

/** A session that has changed its provider brings the ids of the former one. */
function withToolCallIds(body: JsonObject, length: number): JsonObject {
  const fitting = new RegExp(`^[a-zA-Z0-9]{${length}}$`)
  // An id that fits is kept, so a second pass changes nothing. Any other is derived from its own
  // text alone, which lets a call and its result, rewritten separately below, still name the same
  // id.
  const idOf = (id: unknown) => (fitting.test(String(id)) ? id : shortId(String(id), length))
  return withList(body, 'messages', (message) => {
    const { tool_call_id: id } = message
    const answering = id === undefined ? message : withField(message, 'tool_call_id', idOf(id))
    return withList(answering, 'tool_calls', (call) => withField(call, 'id', idOf(call.id)))
  })
}

function withoutComposedSchemas(body: JsonObject): JsonObject {
  // A search in the text spares most requests the rebuilding. It also hits an allOf deeper down,
  // but withoutAllOf folds in only one at the root of the parameters.
  if (!JSON.stringify(body.tools ?? null).includes('"allOf"')) return body
  const tools = objectsOf(body.tools).map((tool) => {
    const { parameters, ...own } = isObject(tool.function) ? tool.function : ({} as JsonObject)
    return { ...tool, function: { ...own, parameters: withoutAllOf(parameters) } }
  })
  return { ...body, tools }
}

function withoutAllOf(schema: unknown): unknown {
  if (!isObject(schema) || !Array.isArray(schema.allOf)) return schema
  const { allOf, ...own } = schema
  // The schema's own keys are the start value and the parts are merged onto them in order, so
  // where composeProperties has no rule for a key, the later part wins.
  return objectsOf(allOf).reduce((merged, part) => composeProperties(merged, part), own)
}
