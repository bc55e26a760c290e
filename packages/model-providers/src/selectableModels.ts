/*
 * Turns the providers' model lists into what a picker shows for one agent. Providers are first
 * narrowed to the scope, then each model passes the exclusions, the eligibility check, the
 * visibility check and the search, and is stamped with its source. The grouped list keeps a model
 * under each provider that offers it; the flat list is built from those groups and reduces them to
 * one entry per id.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel, ProviderAccess } from '@marnu/maker-shared/modelCatalog'
import { connectedProvidersForAgent, isModelListable, isModelSelectableForNewRoute } from './modelSelection'

// The models that a picker offers.

export interface ListedModel extends CatalogModel {
  readonly sourceProviderId: string
  readonly sourceConnected: boolean
  readonly sourceAccess?: ProviderAccess
}

export interface ListedModelGroup {
  readonly provider: ProviderView
  readonly models: readonly ListedModel[]
}

export interface ModelListOptions {
  readonly providers: readonly ProviderView[]
  readonly agent: AgentKind
  /** "connected" leaves out whoever can't answer now, and puts the agent's own login first. */
  readonly providerScope?: 'all-for-agent' | 'connected'
  /**
   * Without this callback each model counts as visible. The kept choice isn't put to it.
   */
  readonly isVisible?: (providerId: string, model: CatalogModel) => boolean
  /**
   * Asked before the provider's models are looked at; true drops the whole group.
   */
  readonly excludeProvider?: (provider: ProviderView) => boolean
  readonly excludeModel?: (model: CatalogModel, provider: ProviderView) => boolean
  /** The choice that is in force stays in the list whatever speaks against it. */
  readonly keepSelected?: { readonly providerId: string; readonly modelId: string }
  /**
   * Moves models that require payment from the new-route check to the listable check; the other
   * filters still apply to them.
   */
  readonly includePaymentRequired?: boolean
}

/** Every model once, from the first provider that offers it. `firstProviderId` goes before all others. */
export function listSelectableModels(
  options: ModelListOptions & { readonly firstProviderId?: string | null },
): ListedModel[] {
  // Yields 1 or 0, so the descending sort lifts the named provider to the front. The sort is
  // stable, so the rest keep their order.
  const isFirst = ({ provider }: ListedModelGroup) => Number(provider.id === options.firstProviderId)
  const groups = listSelectableModelGroups(options).toSorted((a, b) => isFirst(b) - isFirst(a))
  const all = groups.flatMap(({ models }) => models)
  const byId = new Map<string, ListedModel>()
  // The first provider wins, except that the kept choice overwrites it. Setting a key that a Map
  // already has leaves its position alone: a, b from one provider and a kept b from another still
  // list as a, b.
  for (const model of all) if (!byId.has(model.id) || isKept(options, model)) byId.set(model.id, model)
  return [...byId.values()]
}

/**
 * With nothing kept, the id is compared with undefined and no model matches.
 */
const isKept = ({ keepSelected }: ModelListOptions, model: ListedModel) =>
  model.id === keepSelected?.modelId && model.sourceProviderId === keepSelected.providerId

/** The same by provider, each with all its models; `query` looks in names and ids. */
export function listSelectableModelGroups(options: ModelListOptions & { readonly query?: string }): ListedModelGroup[] {
  const { agent, isVisible, excludeProvider, excludeModel, includePaymentRequired } = options
  // An empty query is contained in every string, so no search means no filtering.
  const query = options.query?.trim().toLowerCase() ?? ''
  return providersInScope(options).flatMap((provider) => {
    if (excludeProvider?.(provider)) return []
    const userProvider = provider.source === 'user'
    const models = (provider.models[agent] ?? []).flatMap((entry) => {
      const model = listed(entry, provider)
      const kept = isKept(options, model)
      // A kept or payable model needs only to be listable, not selectable for a new route.
      const lenient = kept || (includePaymentRequired && entry.availability === 'requires_payment')
      const isEligible = lenient ? isModelListable : isModelSelectableForNewRoute
      const fits =
        !excludeModel?.(entry, provider) &&
        isEligible(entry, { userProvider }) &&
        (kept || (isVisible?.(provider.id, entry) ?? true)) &&
        (entry.name.toLowerCase().includes(query) || entry.id.toLowerCase().includes(query))
      return fits ? [model] : []
    })
    // A provider with no fitting model gets no group, so a picker shows no empty heading.
    return models.length ? [{ provider, models }] : []
  })
}

function providersInScope({ providers, agent, providerScope }: ModelListOptions): readonly ProviderView[] {
  if (providerScope === 'connected') return connectedProvidersForAgent(providers, agent)
  // An unset scope acts like "all-for-agent": disconnected providers stay in, and a route disabled
  // for this agent takes its provider out.
  return providers.filter(({ agents, routing }) => agents.includes(agent) && !routing[agent]?.disabled)
}

const listed = (model: CatalogModel, { id, connected, access }: ProviderView): ListedModel => ({
  ...model,
  sourceProviderId: id,
  sourceConnected: connected,
  ...(access ? { sourceAccess: access } : {}),
})
