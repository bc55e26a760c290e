/*
 * Builds the active catalog by running each account, shipped and user provider through the same
 * steps, then appending shared providers with just their disabled marks set. For one provider, the
 * agents' own lists come first, bridged lists are derived from them, and media and disabled marks
 * follow. Within an agent's own list, registry data is laid down first, run-time discovery over
 * it, and the user's local entries last. One warnings array is handed down through these steps and
 * collects the entries that were passed over.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type {
  CatalogModel,
  CatalogProvider,
  ModelCatalog,
  ModelCost,
  ModelMetadata,
} from '@marnu/maker-shared/modelCatalog'
import { effortsForAgent } from './agentEfforts'
import { type BridgePolicy, CHATGPT_MODEL_PREFIX, projectModelsToBridge, XAI_MODEL_PREFIX } from './bridgedModels'
import { customProviderToCatalog } from './customProviders'
import { type DisableOverrides, isModelDisabled } from './disableOverrides'
import {
  additionModelFor,
  applyLocalPatch,
  type LocalOverride,
  type LocalOverrides,
  type OverlayResult,
} from './localOverrides'
import { applyMediaDiscovery, type MediaKind, projectXaiApiImageModels } from './mediaModels'
import { applyModelMetadata, pickModelMetadata } from './modelMetadata'
import { indexRegistry } from './registry'
import { applyRegistryOverlay, toMaterializedModel } from './registryModels'
import { providerCatalogId } from './wireProtocols'

/** A model that a provider or an agent reported at run time. */
export interface DiscoveredModel extends ModelMetadata {
  readonly id: string
  readonly name: string
  readonly cost?: ModelCost
  /** False hides the model until the user shows it. */
  readonly defaultEnabled?: boolean
}

/** Everything that the active catalog is made of; what comes later wins. */
export interface CatalogLayers {
  readonly document: ModelCatalog
  /**
   * Keyed by discoveryKey with an agent as the slot; discoveredMedia uses a media kind instead.
   */
  readonly discovered: ReadonlyMap<string, readonly DiscoveredModel[]>
  readonly discoveredMedia: ReadonlyMap<string, readonly CatalogModel[]>
  /** Those that come with the owner's account, complete as they are. */
  readonly accountProviders: readonly CatalogProvider[]
  readonly userProviders: readonly CustomProviderConfig[]
  /** Those of others, whose own computers know all about them. */
  readonly sharedProviders?: readonly CatalogProvider[]
  readonly overrides: LocalOverrides
  readonly disabled: DisableOverrides
  /** A calendar date, for the prices in force. */
  readonly today: string
}

export interface ModelPlaneWarning {
  readonly source: 'registry' | 'local'
  readonly providerId?: string
  readonly agent?: AgentKind
  readonly modelId: string
  readonly reason: string
}

interface ModelPlanePolicy {
  /** The agents whose model lists are the provider's own. */
  readonly roots: readonly AgentKind[]
  /**
   * Each one fills an agent's list from the finished list of another agent.
   */
  readonly bridges: readonly BridgePolicy[]
  /** What the login offers is all there is; otherwise the known models stay beside it. */
  readonly accountDecides: boolean
}

/**
 * A provider without a policy has no bridges, keeps its known models beside discovered ones, and
 * gives an addition without agents to all its agents.
 */
const POLICIES: Readonly<Record<string, ModelPlanePolicy>> = {
  anthropic: { roots: ['claude-code'], bridges: [], accountDecides: false },
  openai: {
    roots: ['codex'],
    bridges: [{ agent: 'claude-code', from: 'codex', prefix: CHATGPT_MODEL_PREFIX }],
    accountDecides: true,
  },
  xai: {
    roots: ['codex'],
    bridges: [{ agent: 'claude-code', from: 'codex', prefix: XAI_MODEL_PREFIX }],
    accountDecides: true,
  },
}

/**
 * Whoever fills the discovery maps has to build the keys with this function, or the lookups here
 * find nothing.
 */
export const discoveryKey = (providerId: string, slot: AgentKind | MediaKind) => `${providerId}\n${slot}`

/** The one catalog out of all layers. A wrong entry is passed over with a warning and never spoils the rest. */
export function computeMerged(layers: CatalogLayers): {
  readonly catalog: ModelCatalog
  readonly warnings: readonly ModelPlaneWarning[]
} {
  const { document, accountProviders, userProviders, sharedProviders = [], disabled } = layers
  const { problems } = indexRegistry(document.modelRegistry)
  // Problems of the registry itself are reported here once; the later calls of indexRegistry read
  // only its entries.
  const warnings: ModelPlaneWarning[] = problems.map(({ id, reason }) => ({ source: 'registry', modelId: id, reason }))
  const merge = (provider: CatalogProvider) => mergeProvider(provider, layers, warnings)
  const ofAccount = new Set(accountProviders.map(({ id }) => id))
  // An account provider replaces the shipped one of the same id, and account providers come first.
  const builtin = [...accountProviders, ...document.providers.filter(({ id }) => !ofAccount.has(id))].map(merge)
  const taken = new Set(builtin.map(({ id }) => id))
  // A user provider whose id is already taken is left out without a warning. The built-in ones
  // must be merged before this step, because the xAI image models are copied from the merged
  // result.
  const own = userProviders
    .filter(({ id }) => !taken.has(id))
    .map((config) => merge(projectXaiApiImageModels(customProviderToCatalog(config, document, layers.today), builtin)))
  const shared = sharedProviders.map((provider) => withDisabledModels(provider, disabled))
  return { catalog: { ...document, providers: [...builtin, ...own, ...shared] }, warnings }
}

function mergeProvider(
  provider: CatalogProvider,
  layers: CatalogLayers,
  warnings: ModelPlaneWarning[],
): CatalogProvider {
  const bridges = POLICIES[provider.id]?.bridges ?? []
  const models: Partial<Record<AgentKind, readonly CatalogModel[]>> = {}
  // An agent without an active route gets an empty list. Bridged agents are skipped here, since
  // their source list may not be ready yet.
  for (const agent of provider.agents) {
    if (!isRouted(provider, agent)) models[agent] = []
    else if (!bridges.some((bridge) => bridge.agent === agent))
      models[agent] = ownModels(provider, agent, layers, warnings)
  }
  // The account's codex list also rules pi, but only when it is not empty. models.codex already
  // holds the registry's, the login's and the user's data at this point, so both lists must be
  // built before.
  const account = layers.discovered.get(discoveryKey('openai', 'codex'))
  if (provider.id === 'openai' && account?.length && models.pi && models.codex) {
    models.pi = alignOpenAiPiWithAccount(models.pi, models.codex)
  }
  // Has to follow the loop above, because a bridge reads the finished list of its source agent,
  // including the user's changes to it.
  for (const bridge of bridges.filter(({ agent }) => isRouted(provider, agent))) {
    const excluded = bridgeExclusions(provider, bridge, layers)
    const projected = projectModelsToBridge(
      models[bridge.from] ?? [],
      provider.models[bridge.agent] ?? [],
      bridge,
      excluded,
    )
    models[bridge.agent] = withLocalOverrides(projected, provider, bridge, layers.overrides, warnings)
  }
  // Disabled marks come last so that they cover bridged models too. Media lists are not marked.
  return withDisabledModels(withMedia({ ...provider, models }, layers), layers.disabled)
}

function withDisabledModels(provider: CatalogProvider, disabled: DisableOverrides): CatalogProvider {
  // A disabled model stays in the list and is only marked. It is looked up by its id in this list,
  // which for a bridged model includes the prefix.
  const mark = (models: readonly CatalogModel[]) =>
    models.map((model) => (isModelDisabled(disabled, provider.id, model.id) ? { ...model, disabled: true } : model))
  const models = Object.entries(provider.models).map(([agent, list]) => [agent, mark(list)])
  return { ...provider, models: Object.fromEntries(models) }
}

const isRouted = (provider: CatalogProvider, agent: AgentKind) => {
  const route = provider.routing[agent]
  return !!route && !route.disabled
}

function ownModels(
  provider: CatalogProvider,
  agent: AgentKind,
  layers: CatalogLayers,
  warnings: ModelPlaneWarning[],
): CatalogModel[] {
  const stated = provider.models[agent] ?? []
  // A user's provider takes its models as stated; the registry is not consulted for it here.
  const known = provider.source === 'user' ? [...stated] : withRegistryModels(stated, provider, agent, layers, warnings)
  const found = layers.discovered.get(discoveryKey(provider.id, agent)) ?? []
  // An empty answer never counts as complete, so a login that reported nothing leaves the known
  // models in place.
  const complete = found.length > 0 && POLICIES[provider.id]?.accountDecides === true
  const offered = withDiscovered(known, found, agent, complete)
  // The filter runs after the local entries, so a patch that sets the status to retired also
  // removes the model for agents other than pi.
  return withLocalOverrides(offered, provider, { agent, prefix: '' }, layers.overrides, warnings).filter(
    // Agents that bring a model list of their own would offer a retired model again; pi keeps it for old sessions.
    (model) => agent === 'pi' || model.status !== 'retired' || provider.source === 'user',
  )
}

function withRegistryModels(
  stated: readonly CatalogModel[],
  provider: CatalogProvider,
  agent: AgentKind,
  { document, overrides, today }: CatalogLayers,
  warnings: ModelPlaneWarning[],
): CatalogModel[] {
  const models = new Map(stated.map((model) => [model.id, model]))
  const catalogId = providerCatalogId(provider)
  const routes = indexRegistry(document.modelRegistry).entries.flatMap((entry) => entry.routes)
  // A route updates a model that the provider states itself, or else creates a new one.
  for (const route of routes) {
    if (route.providerId !== catalogId || !route.agents.includes(agent)) continue
    const local = overrides.baseModels.get(route.entry.baseModelId ?? '')
    const existing = models.get(route.modelId)
    const model = existing ? applyRegistryOverlay(existing, route.fields) : toMaterializedModel(route, agent, today)
    // A route that fails leaves a stated model of the same id as it was.
    if ('reason' in model) {
      warnings.push({
        source: 'registry',
        providerId: provider.id,
        agent,
        modelId: route.modelId,
        reason: model.reason,
      })
    } else {
      // The user's fields for a base model are laid over the registry's result, and so reach each
      // model that shares this base.
      models.set(route.modelId, local ? applyRegistryOverlay(model, local) : model)
    }
  }
  return augmentModels([], [...models.values()], true)
}

/** Appends what is new. Models without a place come last, in the order in which they came. */
function augmentModels(models: readonly CatalogModel[], more: readonly CatalogModel[], sorted = false): CatalogModel[] {
  const ids = new Set(models.map(({ id }) => id))
  // ids.add returns the set, which is truthy, so the filter also records each id it lets through.
  // With [a] and then [b, b, a] the result is [a, b].
  const all = [...models, ...more.filter(({ id }) => !ids.has(id) && ids.add(id))]
  const place = ({ sortOrder = Number.MAX_SAFE_INTEGER }: CatalogModel) => sortOrder
  // The array is a fresh copy, so sorting leaves the callers' lists alone; equal places keep their
  // order because the sort is stable.
  return sorted ? all.sort((a, b) => place(a) - place(b)) : all
}

function withDiscovered(
  known: readonly CatalogModel[],
  found: readonly DiscoveredModel[],
  agent: AgentKind,
  complete: boolean,
): CatalogModel[] {
  // The result follows the order of the discovered list, and a known model serves as the base for
  // what was reported about it.
  const byId = new Map(known.map((model) => [model.id, model]))
  const offered = found.map((discovered): CatalogModel => {
    const { id, name, cost, defaultEnabled } = discovered
    // For an unknown model without reported efforts, the empty list means "not known" rather than
    // "none", which effortsUnknown records.
    const base: CatalogModel = byId.get(id) ?? {
      id,
      name,
      efforts: [],
      ...(discovered.efforts ? {} : { effortsUnknown: true }),
    }
    const discoveredMetadata = pickModelMetadata(discovered)
    // Efforts are fitted to the agent: for pi, a reported ["low", "ultra"] becomes ["low"].
    const efforts = effortsForAgent(agent, discovered.efforts ?? base.efforts)
    // The flag is taken off and put back only if the discovery is silent about efforts too, so it
    // can't outlive a real answer.
    const { effortsUnknown, ...model } = applyModelMetadata(base, { ...discoveredMetadata, efforts })
    return {
      ...model,
      ...(effortsUnknown && !discovered.efforts ? { effortsUnknown } : {}),
      discoveredMetadata,
      ...(cost ? { cost, discoveredCost: cost } : {}),
      ...(defaultEnabled === false && base.defaultEnabled === undefined ? { defaultEnabled } : {}),
    }
  })
  // Without a complete list, the known models that were not reported follow the reported ones.
  return complete ? offered : augmentModels(offered, known)
}

/** The ChatGPT login decides for pi as well, in its own order. */
function alignOpenAiPiWithAccount(models: readonly CatalogModel[], account: readonly CatalogModel[]): CatalogModel[] {
  const byId = new Map(models.map((model) => [model.id, model]))
  // Models that are new to pi borrow the api of the first pi model that has one.
  const api = models.find((model) => model.api)?.api
  return account.map((offered) => {
    // The default for new sessions belongs to the codex list and is not carried over to a model
    // that pi doesn't know.
    const { newSessionDefault: _, ...model } = offered
    const own = byId.get(offered.id)
    // Only a false is passed on; a true from the account doesn't switch on a model that pi's own
    // entry switches off.
    const enabled = offered.defaultEnabled === false ? { defaultEnabled: false } : {}
    // pi's own entry keeps its fields, and the account decides just its presence, its place and
    // whether it is hidden.
    if (own) return { ...own, ...enabled }
    return applyModelMetadata({ ...model, ...(api ? { api } : {}) }, { efforts: effortsForAgent('pi', model.efforts) })
  })
}

/** An entry names a model by its own id, also where a bridge gives it another one. */
function withLocalOverrides(
  models: readonly CatalogModel[],
  provider: CatalogProvider,
  { agent, prefix }: { readonly agent: AgentKind; readonly prefix: string },
  overrides: LocalOverrides,
  warnings: ModelPlaneWarning[],
): CatalogModel[] {
  const byId = new Map(models.map((model) => [model.id, model]))
  // An addition without agents goes to the roots only; a bridged agent gets it through the
  // projection instead of a second time here.
  const roots = POLICIES[provider.id]?.roots ?? provider.agents
  // For the claude-code bridge, "own" becomes "chatgpt/own", while an id that already has the
  // prefix stays. With an empty prefix nothing changes.
  const entriesFor = (entries: readonly LocalOverride[], usual: readonly AgentKind[]) =>
    entries
      .filter((entry) => entry.providerId === provider.id && (entry.agents ?? usual).includes(agent))
      .map((entry) => (entry.modelId.startsWith(prefix) ? entry : { ...entry, modelId: prefix + entry.modelId }))
  // A refused result leaves the map untouched, so the model keeps its former state.
  const take = (modelId: string, result: OverlayResult) => {
    if ('model' in result) byId.set(modelId, result.model)
    else warnings.push({ source: 'local', providerId: provider.id, agent, modelId, reason: result.reason })
  }
  // Additions go first so that a patch can change an added model. One with a known id replaces
  // that model in its place, since a Map keeps the position of an existing key.
  for (const entry of entriesFor(overrides.additions, roots)) take(entry.modelId, additionModelFor(entry, agent))
  for (const entry of entriesFor(overrides.patches, provider.agents)) {
    // A patch for a model that isn't in this list is passed over without a warning, as the model
    // may belong to other agents only.
    const model = byId.get(entry.modelId)
    if (model) take(entry.modelId, applyLocalPatch(model, entry, agent))
  }
  return [...byId.values()]
}

/** The models that stay with their own agent: the registry says it first, the user's entries last. */
function bridgeExclusions(
  provider: CatalogProvider,
  { agent }: BridgePolicy,
  layers: CatalogLayers,
): ReadonlySet<string> {
  // Holds ids without the bridge's prefix, as the routes and the user's entries write them.
  const excluded = new Set<string>()
  for (const entry of indexRegistry(layers.document.modelRegistry).entries) {
    // An entry that lists the bridged agent may cross; otherwise its routes at this provider are
    // excluded.
    if (entry.agents.includes(agent)) continue
    for (const route of entry.routes) if (route.providerId === provider.id) excluded.add(route.modelId)
  }
  const roots = POLICIES[provider.id]?.roots ?? []
  const { additions, patches } = layers.overrides
  // Only entries that name a root agent have a say. With codex as the root, ["codex"] keeps a
  // model from claude-code, ["codex", "claude-code"] lets it through even against the registry,
  // and ["pi"] changes nothing.
  for (const entry of [...additions, ...patches]) {
    if (entry.providerId !== provider.id || !entry.agents?.some((member) => roots.includes(member))) continue
    if (entry.agents.includes(agent)) excluded.delete(entry.modelId)
    else excluded.add(entry.modelId)
  }
  return excluded
}

function withMedia(provider: CatalogProvider, { discoveredMedia }: CatalogLayers): CatalogProvider {
  return (['imageModels', 'videoModels'] as const).reduce((merged, kind) => {
    // An empty list still counts as an answer and empties the configured models; only a missing
    // one leaves them as they are.
    const found = discoveredMedia.get(discoveryKey(provider.id, kind))
    return found ? applyMediaDiscovery(merged, kind, found) : merged
  }, provider)
}
