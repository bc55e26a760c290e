/*
 * Turns the providers that users configure into catalog entries and checks the stored parts of
 * such configurations. For each configured agent, customProviderToCatalog builds a route and then
 * the models, filling gaps from the shipped document: presets, providers and the registry. What is
 * known of a model is layered, from shipped facts through discovered ones to the user's own
 * settings. Stored routes and efforts are parsed from unknown values, and what doesn't hold is
 * dropped without an error.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type {
  CustomProviderConfig,
  CustomProviderModel,
  CustomProviderRuntime,
} from '@marnu/maker-shared/channels/providers'
import type {
  AuthStrategy,
  CatalogModel,
  CatalogProvider,
  ModelCatalog,
  ModelCost,
  ModelMetadata,
  ModelRoute,
  PresetModel,
  ProviderPreset,
  ProviderRouting,
  ReasoningEffort,
} from '@marnu/maker-shared/modelCatalog'
import { isLoopbackProviderUrl, isProviderRequestPath, normalizedUpstream, parseProviderUrl } from './addresses'
import { effortsForAgent } from './agentEfforts'
import { bindProviderPresetRuntime } from './endpointBinding'
import { localModelName } from './localModelName'
import { applyModelMetadata, mergeModelMetadata, runtimeUserModelMetadata } from './modelMetadata'
import { presetRuntimesForCatalog } from './presets'
import { providerModelFinder, providerModelMetadata } from './providerModels'
import { costOfReferencePrice } from './referencePrices'
import { isReasoningEffort } from './registry'
import { registryModelMetadata, registryModelPrice } from './registryModels'
import { DEFAULT_WIRE_PROTOCOL, isWireProtocolForAgent } from './wireProtocols'

const STRATEGIES = { apiKey: 'api-key-header', none: 'none', oauth: 'provider-oauth-header' } as const

/** A provider that the user configured, as the catalog offers it. The document below it supplies what is known anyway. */
export function customProviderToCatalog(
  config: CustomProviderConfig,
  document: ModelCatalog,
  today: string,
): CatalogProvider {
  // A configuration without auth counts as one with an API key.
  const method = config.auth?.method ?? 'apiKey'
  const agents = AGENT_KINDS.filter((agent) => config.runtimes[agent])
  const routing: Partial<Record<AgentKind, ProviderRouting>> = {}
  const models: Partial<Record<AgentKind, readonly CatalogModel[]>> = {}
  // Agents can point to different presets. The first one in the order of AGENT_KINDS that supplies
  // a value settles it, separately for catalogId and access.
  let catalogId: string | undefined
  let presetAccess: CatalogProvider['access']
  for (const agent of agents) {
    const runtime = config.runtimes[agent]
    if (!runtime) continue
    const preset = document.presets.find(({ id }) => id === runtime.catalogPresetId)
    catalogId ??= preset?.catalogProviderId
    presetAccess ??= preset?.access
    // The upstream comes last, after the spread runtime, so that it is always the configured base
    // address.
    const route = toRouting({ agent, authStrategy: STRATEGIES[method], ...runtime, upstream: runtime.baseUrl })
    routing[agent] = withShippedToolSupport(route, agent, method, document)
    const protocol = runtime.wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent]
    const findRecord = providerModelFinder(runtime.baseUrl, protocol, preset?.catalogProviderId)
    // A disabled route offers no models, so the provider stays visible in the catalog but has
    // nothing to choose for this agent.
    models[agent] = route.disabled ? [] : readModels(runtime, { agent, preset, document, today, findRecord })
  }
  const provider: CatalogProvider = {
    id: config.id,
    name: config.name,
    source: 'user',
    ...(catalogId && catalogId !== config.id ? { catalogId } : {}),
    agents,
    auth: { method },
    routing,
    models,
  }
  // Access named by a preset wins. Only without it are the finished routes compared with the
  // shipped providers, which is why the provider has to be built first.
  const access = presetAccess ?? inheritedAccess(provider, document)
  return access ? { ...provider, access } : provider
}

interface RoutingInput extends Omit<CustomProviderRuntime, 'models' | 'baseUrl' | 'catalogPresetId'> {
  readonly agent: AgentKind
  readonly upstream: string
  readonly authStrategy: AuthStrategy
}

/** A provider without credentials may only run on this computer. */
function toRouting(input: RoutingInput): ProviderRouting {
  const { agent, upstream, authStrategy, wireProtocol, requestPath, modelsUrl, piCatalogProviderId } = input
  const fallback = DEFAULT_WIRE_PROTOCOL[agent]
  // An unset protocol means the agent's default, so codex can speak Responses without the
  // configuration saying so.
  const speaksResponses = (wireProtocol ?? fallback) === 'openai-responses'
  const headers = Object.entries(input.headers ?? {})
  // One address elsewhere is enough: a local upstream with a remote modelsUrl is foreign too, and
  // without credentials the route is then disabled.
  const foreign = !isLoopbackProviderUrl(upstream) || (!!modelsUrl && !isLoopbackProviderUrl(modelsUrl))
  // Optional fields are left out rather than set to undefined. For pi the protocol is always
  // written down; for the others only when it differs from their default. Configured headers take
  // precedence over a header state of 'unknown', so the two states never meet. Custom tools start
  // as false for codex on Responses, and withShippedToolSupport may still correct that.
  return {
    upstream,
    authStrategy,
    ...(agent === 'codex' && authStrategy !== 'oauth-passthrough' && speaksResponses
      ? { supportsResponsesCustomTools: false }
      : {}),
    ...(agent === 'codex' && input.supportsImageGeneration ? { supportsImageGeneration: true } : {}),
    ...(authStrategy === 'none' && foreign ? { disabled: true } : {}),
    ...(requestPath ? { requestPath } : {}),
    ...(agent === 'pi' ? { wireProtocol: wireProtocol ?? fallback } : {}),
    ...(agent !== 'pi' && wireProtocol && wireProtocol !== fallback ? { wireProtocol } : {}),
    ...(headers.length
      ? { headerOverride: Object.fromEntries(headers), headerOverrideState: 'configured' as const }
      : {}),
    ...(!headers.length && input.headersState === 'unknown' ? { headerOverrideState: 'unknown' as const } : {}),
    ...(modelsUrl ? { modelsUrl } : {}),
    ...(piCatalogProviderId ? { piCatalogProviderId } : {}),
  }
}

/**
 * A missing route equals nothing, not even another missing one.
 */
const sameRoute = (a: ProviderRouting | undefined, b: ProviderRouting | undefined) =>
  !!a && !!b && a.authStrategy === b.authStrategy && normalizedUpstream(a.upstream) === normalizedUpstream(b.upstream)

function withShippedToolSupport(
  route: ProviderRouting,
  agent: AgentKind,
  method: string,
  document: ModelCatalog,
): ProviderRouting {
  // Undefined means that toRouting saw no reason to set the flag, for instance because the agent
  // isn't codex. Then there is nothing to correct.
  if (route.supportsResponsesCustomTools === undefined) return route
  // The first shipped provider with the same login method, strategy and upstream decides. If it
  // says nothing about custom tools, the cautious false from toRouting stays.
  const shipped = document.providers.find(
    (provider) => provider.auth.method === method && sameRoute(provider.routing[agent], route),
  )?.routing[agent]?.supportsResponsesCustomTools
  return shipped === undefined ? route : { ...route, supportsResponsesCustomTools: shipped }
}

/** Whoever reaches a shipped provider in the same way for every agent has the same kind of access. */
function inheritedAccess(provider: CatalogProvider, document: ModelCatalog): CatalogProvider['access'] {
  return document.providers.find((shipped) => {
    // Only agents that both sides have are compared. If the shipped provider has codex and pi, and
    // the user's has pi and claude-code, the route of pi alone decides.
    const shared = shipped.agents.filter((agent) => provider.agents.includes(agent))
    // The length check is needed because every() is true for an empty list: without it a provider
    // with no common agent would match.
    return (
      shipped.access?.kind !== 'managed' &&
      shipped.auth.method === provider.auth.method &&
      shared.length > 0 &&
      shared.every((agent) => sameRoute(shipped.routing[agent], provider.routing[agent]))
    )
  })?.access
}

/**
 * What the model readers share while they work through one agent of one provider.
 */
interface ModelContext {
  readonly agent: AgentKind
  readonly preset: ProviderPreset | undefined
  readonly document: ModelCatalog
  /** A calendar date, for the prices in force. */
  readonly today: string
  /**
   * Already tied to the runtime's address, protocol and catalog provider, so that a lookup needs
   * only the model id.
   */
  readonly findRecord: ReturnType<typeof providerModelFinder>
}

function readModels(runtime: CustomProviderRuntime, context: ModelContext): CatalogModel[] {
  const { agent, preset } = context
  const template = preset && presetRuntimesForCatalog(preset)[agent]
  // The preset is bound to the user's address before its models are indexed. Otherwise their
  // routes would still point at the template, and parseStoredModelRoute would drop them for having
  // another origin.
  const shipped = new Map(
    (template && bindProviderPresetRuntime(template, runtime.baseUrl).models)?.map((model) => [model.id, model]),
  )
  const seen = new Set<string>()
  return runtime.models.flatMap((model) => {
    // Models without an id are skipped, and of several with the same id the first one counts.
    if (!model.id || seen.has(model.id)) return []
    seen.add(model.id)
    // Efforts are narrowed before the model is read, so the userModelConfig in the result holds
    // the adapted copy and not the stored text.
    return [readModel(adaptCustomProviderModelEfforts(model, agent), shipped.get(model.id), runtime, context)]
  })
}

/** How a preset's model is reached stays the preset's affair, unless the user has said another way. */
function readModel(
  model: CustomProviderModel,
  shipped: PresetModel | undefined,
  runtime: CustomProviderRuntime,
  context: ModelContext,
): CatalogModel {
  const { agent } = context
  // These three fields come from one source and are never mixed. With a route of the user's own,
  // all are the user's; otherwise all are the preset's, if it knows the model.
  const { api, piApi, route: storedRoute } = model.route ? model : (shipped ?? model)
  const route = parseStoredModelRoute(agent, runtime.baseUrl, storedRoute)
  const known = knownModel(model.id, context)
  // The order matters, as the layers are applied one after the other: shipped knowledge, then what
  // the provider reported, then the user's settings.
  const layers = [known.metadata, model.discoveredMetadata ?? {}, runtimeUserModelMetadata(model)]
  const { name, nameExplicit, discoveredMetadata } = model
  const cost = model.discoveredCost ?? known.cost
  // An empty effort list in a layer is an answer too, since an empty array is truthy. Only when no
  // layer has a list are the efforts marked as unknown, which tells "none" apart from "not known".
  const base: CatalogModel = {
    id: model.id,
    name: name || model.id,
    efforts: [],
    ...(layers.some(({ efforts }) => efforts) ? {} : { effortsUnknown: true }),
    ...(model.defaultEnabled === undefined ? {} : { defaultEnabled: model.defaultEnabled }),
    ...(cost ? { cost } : {}),
    ...((api ?? piApi) ? { api: api ?? piApi } : {}),
    ...(route ? { route } : {}),
    ...(discoveredMetadata ? { discoveredMetadata } : {}),
    ...(nameExplicit ? { nameExplicit } : {}),
    ...(runtime.catalogPresetId ? { catalogPresetId: runtime.catalogPresetId } : {}),
    userModelConfig: model,
  }
  const merged = layers.reduce(applyModelMetadata, base)
  // A name equal to the id means that no layer supplied a better one. Such models get a readable
  // name if their preset needs no login, but a name that the user set on purpose stays even when
  // it equals the id.
  const isNameless = merged.name === model.id && !nameExplicit && context.preset?.auth?.method === 'none'
  const named = isNameless ? { name: localModelName(model.id) } : {}
  // Efforts are cut to what the agent takes only after merging, because any layer may have brought
  // in others.
  return applyModelMetadata(merged, { ...named, efforts: effortsForAgent(agent, merged.efforts) })
}

/** pi's own list says best how pi can drive a model; of everything else the registry knows more. */
function knownModel(
  modelId: string,
  { agent, preset, document, today, findRecord }: ModelContext,
): { readonly metadata: ModelMetadata; readonly cost: ModelCost | undefined } {
  // Without a catalog provider the registry can't be asked for the model, and only the record from
  // findRecord remains.
  const source = preset?.catalogProviderId
  const registry = source ? document.modelRegistry : undefined
  const record = findRecord(modelId)
  const fromRecord = record ? providerModelMetadata(record) : {}
  const fromRegistry = registryModelMetadata(registry, source ?? '', modelId, agent) ?? {}
  const price = registryModelPrice(registry, source ?? '', modelId, { date: today, currency: 'USD' })
  const metadata = mergeModelMetadata(fromRecord, fromRegistry)
  // The list and its default travel together. If pi's record has efforts but no default, null
  // replaces the registry's default, which might not be in that list.
  const { efforts, defaultEffort = null } = fromRecord
  return {
    metadata: agent === 'pi' && efforts ? { ...metadata, efforts, defaultEffort } : metadata,
    cost: price ? costOfReferencePrice(price) : record?.cost,
  }
}

/** A stored route of a single model; nothing unless it stays on the provider's own server. */
export function parseStoredModelRoute(agent: AgentKind, baseUrl: string, value: unknown): ModelRoute | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { baseUrl: own, wireProtocol, requestPath } = value as Readonly<Record<string, unknown>>
  if (typeof own !== 'string' || !isWireProtocolForAgent(agent, wireProtocol)) return undefined
  const url = parseProviderUrl(own)
  // The origin covers scheme, host and port, so the same host on port 8443 instead of 443 is
  // refused. An unreadable base address has no origin and matches nothing.
  if (!url || url.origin !== parseProviderUrl(baseUrl)?.origin) return undefined
  if (requestPath !== undefined && !isProviderRequestPath(requestPath)) return undefined
  // Built anew from the checked fields, so other stored properties don't get through.
  return { baseUrl: own, wireProtocol, ...(requestPath === undefined ? {} : { requestPath }) }
}

/**
 * Without reasoning nothing is known, and false rules it out. True without a list means that the
 * model reasons but its efforts weren't named.
 */
export interface ReasoningCapability {
  readonly reasoning?: boolean
  readonly reasoningEfforts?: readonly ReasoningEffort[]
  readonly reasoningDefaultEffort?: ReasoningEffort
}

export function parseStoredReasoningCapability(agent: AgentKind, value: unknown): ReasoningCapability {
  if (typeof value !== 'object' || value === null) return {}
  const { reasoning, reasoningEfforts: efforts, reasoningDefaultEffort: preferred } = value as Record<string, unknown>
  if (reasoning === false) return { reasoning }
  if (reasoning !== true) return {}
  if (efforts === undefined) return { reasoning }
  // A list is taken whole or not at all: one unknown or repeated effort discards the entire
  // answer, including the true for reasoning.
  if (!Array.isArray(efforts) || !efforts.every(isReasoningEffort) || new Set(efforts).size !== efforts.length)
    return {}
  // The same goes for an effort that the agent doesn't take. If three are stored and
  // effortsForAgent leaves two, the result is empty.
  if (effortsForAgent(agent, efforts).length !== efforts.length) return {}
  // A default outside the list is dropped on its own, and the list remains.
  const offered = efforts.find((effort) => effort === preferred)
  return { reasoning, reasoningEfforts: efforts, ...(offered ? { reasoningDefaultEffort: offered } : {}) }
}

/** Only pi takes every effort that a provider may name. */
function adaptCustomProviderModelEfforts<T extends CustomProviderModel>(model: T, agent: AgentKind): T {
  if (agent === 'pi') return model
  // The efforts of claude-code are the measure for codex as well.
  const allowed = (efforts: readonly ReasoningEffort[]) => effortsForAgent('claude-code', efforts)
  // The changes below are made on a deep copy, because the model belongs to the caller's
  // configuration.
  const adapted: { -readonly [K in keyof CustomProviderModel]: CustomProviderModel[K] } = structuredClone(model)
  const { reasoningEfforts, reasoningDefaultEffort, discoveredMetadata } = adapted
  if (reasoningEfforts) adapted.reasoningEfforts = allowed(reasoningEfforts)
  // The default must be allowed and also be in the narrowed list. Without a list it is removed as
  // well.
  if (reasoningDefaultEffort) {
    const offered =
      allowed([reasoningDefaultEffort]).length && adapted.reasoningEfforts?.includes(reasoningDefaultEffort)
    if (!offered) delete adapted.reasoningDefaultEffort
  }
  if (discoveredMetadata?.efforts) {
    // The old default is taken out first, so that it returns only if the narrowed list still
    // contains it.
    const { defaultEffort, ...metadata } = discoveredMetadata
    const efforts = allowed(discoveredMetadata.efforts)
    const kept = defaultEffort && efforts.includes(defaultEffort) ? { defaultEffort } : {}
    adapted.discoveredMetadata = { ...metadata, efforts, ...kept }
  }
  return adapted as T
}

/** The first address that would need credentials although the provider has none; nothing when all is well. */
export function validateNoAuthLoopbackBoundary(
  auth: CustomProviderConfig['auth'],
  runtimes: CustomProviderConfig['runtimes'],
): string | undefined {
  if (auth?.method !== 'none') return undefined
  const rule = 'must be loopback when auth method is none'
  for (const [agent, runtime] of Object.entries(runtimes)) {
    if (!isLoopbackProviderUrl(runtime.baseUrl)) return `runtime '${agent}' baseUrl ${rule}`
    if (runtime.modelsUrl && !isLoopbackProviderUrl(runtime.modelsUrl)) return `runtime '${agent}' modelsUrl ${rule}`
    // Models can carry addresses of their own, so a local base address alone doesn't prove that
    // all requests stay on this computer.
    const model = runtime.models.find(({ route }) => route && !isLoopbackProviderUrl(route.baseUrl))
    if (model) return `runtime '${agent}' model '${model.id}' route.baseUrl ${rule}`
  }
  return undefined
}
