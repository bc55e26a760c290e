/*
 * Turns catalog models into the rows that an agent is offered, and works out which context window
 * applies to a model. Offers are gathered provider by provider in catalog order, filtered for the
 * agent, reduced to descriptors and joined by model id. The window functions look the model up in
 * the catalog anew and differ in what they do with one that is ambiguous or not verified. The
 * catalog itself is left unchanged.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import {
  type CatalogModel,
  type CatalogProvider,
  type ModelCatalog,
  withoutContextMark,
} from '@marnu/maker-shared/modelCatalog'
import { getModel, isModelSelectableForNewRoute } from './modelSelection'

/** A model as agents and pages are offered it. */
export interface ModelDescriptor
  extends Pick<
    CatalogModel,
    | 'id'
    | 'contextWindow'
    | 'efforts'
    | 'description'
    | 'effortDisplayNames'
    | 'supportsFastMode'
    | 'group'
    | 'sortOrder'
    | 'mode'
    | 'defaultEnabled'
    | 'newSessionDefault'
    | 'cost'
  > {
  readonly displayName: string
  readonly defaultEffort: NonNullable<CatalogModel['defaultEffort']> | null
  readonly effortsUnknown: boolean
  readonly maxOutputTokens?: number
  readonly supportsImageInput?: boolean
}

const OPTIONAL_FIELDS = [
  'description',
  'effortDisplayNames',
  'supportsFastMode',
  'group',
  'sortOrder',
  'mode',
  'defaultEnabled',
  'newSessionDefault',
  'cost',
] as const satisfies readonly (keyof CatalogModel)[]

function toDescriptor(model: CatalogModel): ModelDescriptor {
  // A field without a value is left out, not copied as undefined, while false, 0 and null are
  // kept.
  const optional = OPTIONAL_FIELDS.flatMap((field) => (model[field] === undefined ? [] : [[field, model[field]]]))
  // An explicit flag wins over the modalities, even when it is false. With neither of them the
  // result stays undefined, so that unknown is not reported as no.
  const supportsImageInput = model.supportsImageInput ?? model.modalities?.input.includes('image')
  return {
    id: model.id,
    displayName: model.name,
    ...(model.contextWindow === undefined ? {} : { contextWindow: model.contextWindow }),
    efforts: model.efforts,
    defaultEffort: model.defaultEffort ?? null,
    effortsUnknown: model.effortsUnknown === true,
    ...Object.fromEntries(optional),
    ...(model.maxOutput === undefined ? {} : { maxOutputTokens: model.maxOutput }),
    ...(supportsImageInput === undefined ? {} : { supportsImageInput }),
  }
}

const isUsers = (provider: CatalogProvider) => provider.source === 'user'

function selectableModels(provider: CatalogProvider, agent: AgentKind): CatalogModel[] {
  if (provider.routing[agent]?.disabled) return []
  // For a user's provider the check on the mode is looser: a mode outside the chat modes passes
  // unless it names media, embedding or reranking.
  const userProvider = isUsers(provider)
  return (provider.models[agent] ?? []).filter((model) => isModelSelectableForNewRoute(model, { userProvider }))
}

/** Each model once. Since pi can change the provider below a model, it gets only the efforts that all of them take. */
export function deriveAvailableModels(catalog: ModelCatalog, agent: AgentKind): ModelDescriptor[] {
  // A Map keeps the order of insertion, so a model stands where the first provider that offers it
  // put it.
  const rows = new Map<string, { descriptor: ModelDescriptor; fromUser: boolean }>()
  for (const provider of catalog.providers) {
    for (const model of selectableModels(provider, agent)) {
      const descriptor = toDescriptor(model)
      const first = rows.get(model.id)
      if (!first) rows.set(model.id, { descriptor, fromUser: isUsers(provider) })
      else if (agent === 'pi' && (first.fromUser || isUsers(provider))) {
        // This replaces the efforts, their default and the unknown flag. Name, window, cost and
        // the rest stay those of the first provider.
        first.descriptor = { ...first.descriptor, ...intersectPiEffortCapabilities(first.descriptor, descriptor) }
      }
    }
  }
  return [...rows.values()].map(({ descriptor }) => descriptor)
}

type EffortCapabilities = Pick<ModelDescriptor, 'efforts' | 'defaultEffort' | 'effortsUnknown'>

/**
 * The order of the first list is kept. The default is the first one's if it survived, else the
 * second's, else the first effort left, else null. For example, [low, medium, high] with default
 * low and [medium, high] without a default give [medium, high] with default medium.
 */
function intersectPiEffortCapabilities(a: EffortCapabilities, b: EffortCapabilities): EffortCapabilities {
  const efforts = a.efforts.filter((effort) => b.efforts.includes(effort))
  const kept = [a.defaultEffort, b.defaultEffort].find((effort) => effort && efforts.includes(effort))
  return { efforts, defaultEffort: kept ?? efforts[0] ?? null, effortsUnknown: a.effortsUnknown && b.effortsUnknown }
}

/**
 * Zero, negative numbers, NaN and infinity count as no value, just like null.
 */
const isPositive = (value: number | null | undefined): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

/**
 * Without a provider id all providers are searched. Two offers of the same model give undefined,
 * as nothing tells which of their windows would apply.
 */
function onlyOffer(catalog: ModelCatalog, agent: AgentKind, providerId: string | null | undefined, modelId: string) {
  const models = catalog.providers
    .filter(({ id, routing }) => (!providerId || id === providerId) && !routing[agent]?.disabled)
    .flatMap((provider) => provider.models[agent]?.filter(({ id }) => id === modelId) ?? [])
  return models.length === 1 ? models[0] : undefined
}

/** The limit, as far as the model is known to go. */
export function limitedContextWindow(
  {
    contextWindow,
    contextWindowMax,
    contextWindowVerified,
  }: Pick<CatalogModel, 'contextWindow' | 'contextWindowMax' | 'contextWindowVerified'>,
  limit: number,
): number {
  // A missing or unusable maximum falls back to the window itself. With a verified window of
  // 200000, a limit of 500000 becomes 200000; with a maximum of 1000000 beside it, the 500000
  // stays.
  const maximum = isPositive(contextWindowMax) ? contextWindowMax : contextWindow
  return contextWindowVerified && isPositive(maximum) ? Math.min(limit, maximum) : limit
}

/**
 * The user's limit lowers a window that the catalog vouches for, or raises it as far as the model goes. For any other
 * window the limit is the best that is known.
 */
export function resolveConfiguredContextWindow(
  catalog: ModelCatalog,
  agent: AgentKind,
  providerId: string | null | undefined,
  modelId: string,
  configuredLimit?: number | null,
): number | null {
  const model = onlyOffer(catalog, agent, providerId, modelId)
  const limit = isPositive(configuredLimit) ? configuredLimit : null
  // Without a single matching offer the answer is null, even if the user has set a limit.
  if (!model?.contextWindowVerified) return model ? limit : null
  return isPositive(model.contextWindow) ? limitedContextWindow(model, limit ?? model.contextWindow) : null
}

export function resolveModelDefaultContextWindow(
  catalog: ModelCatalog,
  agent: AgentKind,
  providerId: string,
  modelId: string,
): number | undefined {
  const provider = catalog.providers.find(({ id }) => id === providerId.trim())
  // Unlike the configured window, this one need not be verified, but the provider must be named
  // and its route for the agent must not be disabled.
  const window =
    provider && !provider.routing[agent]?.disabled ? getModel(provider, modelId, agent)?.contextWindow : undefined
  return Number.isSafeInteger(window) && isPositive(window) ? window : undefined
}

/** Claude Code marks a longer window by a suffix of the id. */
export function getCatalogModelContextWindow(
  catalog: ModelCatalog,
  providerId: string,
  agent: AgentKind,
  modelId: string,
  prefix?: string,
): number | undefined {
  const bare = prefix && modelId.startsWith(prefix) ? [modelId.slice(prefix.length)] : []
  // The id is tried as given and without the prefix, each also without its context mark. If
  // several candidates are in the list, the provider's order decides, not the order of the
  // candidates.
  const candidates = [modelId, ...bare].flatMap((id) => [id, withoutContextMark(id)])
  const provider = catalog.providers.find(({ id }) => id === providerId)
  return provider?.models[agent]?.find(({ id }) => candidates.includes(id))?.contextWindow
}
