import { type AgentKind, fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { chooseAgentForModel } from '@marnu/model-providers/agentChoice'
import { unbridgedModelId } from '@marnu/model-providers/bridgedModels'
import type { ModelFavorite } from '@marnu/model-providers/modelFavorites'
import { listSelectableModelGroups, type ModelListOptions } from '@marnu/model-providers/selectableModels'
import { matchesModelSearch } from './modelSearch'

/** What runs a session: a model of a provider under an agent. */
export interface ModelChoice {
  readonly agent: AgentKind
  readonly providerId: string | null
  readonly modelId: string
  /** The computer on which the agent works, where that is another one. */
  readonly deviceId?: string | undefined
}

/** Another computer of the account, on which agents can work for this one. */
export interface ModelComputer {
  readonly deviceId: string
  readonly name: string
}

/** A choice with how the model is to work. */
export interface ModelPick extends ModelChoice {
  readonly effort: string | null
  readonly fastMode: boolean
}

/** One model of one provider, whichever agents can run it. */
export interface ModelRow {
  readonly provider: ProviderView
  /** Where it runs, if not here. */
  readonly computer?: ModelComputer
  /** Without what a login puts in front of it for some agents. */
  readonly modelId: string
  readonly name: string
  /** The agent to use when the user has not said another. */
  readonly recommended: AgentKind
  /** Its entry for each agent that can run it, with the id that this agent has to use. */
  readonly entries: ReadonlyMap<AgentKind, CatalogModel>
}

export interface ModelRowGroup {
  readonly provider: ProviderView
  readonly computer?: ModelComputer
  readonly rows: readonly ModelRow[]
}

export interface ModelRowOptions {
  readonly providers: readonly ProviderView[]
  readonly agents: readonly AgentKind[]
  /** Those whose program is there. Nobody is led to an agent that would have to be fetched first. */
  readonly installed?: readonly AgentKind[]
  readonly selected?: ModelChoice | undefined
  readonly query?: string
  /** Whose providers these are, if not of this computer. */
  readonly computer?: ModelComputer
  readonly isShown: (providerId: string, agent: AgentKind, model: CatalogModel) => boolean
}

/** Everything that can be chosen now, by provider. */
export function listModelRows(options: ModelRowOptions): ModelRowGroup[] {
  const { providers, agents, installed = agents, query = '', computer, isShown } = options
  const selected = options.selected?.deviceId === computer?.deviceId ? options.selected : undefined
  const groups = new Map<ProviderView, Map<string, Map<AgentKind, CatalogModel>>>()
  for (const agent of agents) {
    const listed: ModelListOptions = {
      providers,
      agent,
      providerScope: 'connected',
      excludeModel: (model) => !matchesModelSearch(model, query),
      isVisible: (providerId, model) => isShown(providerId, agent, model),
      ...(selected?.agent === agent && selected.providerId !== null
        ? { keepSelected: { providerId: selected.providerId, modelId: selected.modelId } }
        : {}),
    }
    for (const { provider, models } of listSelectableModelGroups(listed)) {
      const known = groups.get(provider) ?? new Map<string, Map<AgentKind, CatalogModel>>()
      groups.set(provider, known)
      for (const model of models) {
        const id = unbridgedModelId(provider.routing[agent], model.id)
        known.set(id, (known.get(id) ?? new Map()).set(agent, model))
      }
    }
  }
  const ordered = providers
    .filter((provider) => groups.has(provider))
    .map((provider) => [provider, groups.get(provider)] as const)
  return ordered.map(([provider, models = new Map()]) => ({
    provider,
    ...(computer && { computer }),
    rows: [...models].flatMap(([modelId, entries]) => {
      const [first] = entries
      if (!first) return []
      const able = [...entries.keys()]
      const ready = able.filter((agent) => installed.includes(agent))
      const recommended = chooseAgentForModel(provider, modelId, ready.length ? ready : able) ?? first[0]
      return { provider, ...(computer && { computer }), modelId, name: first[1].name, recommended, entries }
    }),
  }))
}

/** What a choice of this row means under an agent. */
export function choiceOf({ provider, computer, modelId, entries }: ModelRow, agent: AgentKind): ModelChoice {
  const choice = { agent, providerId: provider.id, modelId: entries.get(agent)?.id ?? modelId }
  return computer ? { ...choice, deviceId: computer.deviceId } : choice
}

/** The row behind a choice; a choice without a provider stands for the first that offers the model. */
export function findRow(
  groups: readonly ModelRowGroup[],
  { agent, providerId, modelId, deviceId }: ModelChoice,
): ModelRow | undefined {
  const offers = groups
    .filter(({ computer }) => computer?.deviceId === deviceId)
    .flatMap(({ rows }) => rows.filter((row) => row.entries.get(agent)?.id === modelId))
  return offers.find(({ provider }) => provider.id === providerId) ?? (providerId === null ? offers[0] : undefined)
}

/** More than these of one provider are in sight only when they are asked for. */
const SHORT_GROUP = 8

export type ModelListItem =
  | { readonly kind: 'row'; readonly key: string; readonly row: ModelRow }
  | { readonly kind: 'favorite'; readonly key: string; readonly row: ModelRow; readonly favorite: ModelFavorite }
  | { readonly kind: 'more'; readonly key: string; readonly group: string; readonly hidden: number }

export interface ModelListSection {
  readonly key: string
  /** Absent for the favourites. */
  readonly provider?: ProviderView
  readonly computer?: ModelComputer
  readonly items: readonly ModelListItem[]
}

export const groupKey = ({ provider, computer }: Pick<ModelRowGroup, 'provider' | 'computer'>) =>
  computer ? `${computer.deviceId}:${provider.id}` : provider.id

export const rowKey = (row: ModelRow) => `${groupKey(row)}:${row.modelId}`

/** Long groups begin short, with the chosen model among what is shown. */
export function shortenGroups(
  groups: readonly ModelRowGroup[],
  selected: ModelChoice | undefined,
  isOpen: (group: string) => boolean,
): ModelListSection[] {
  const chosen = selected && findRow(groups, selected)
  return groups.map(({ rows, ...group }) => {
    const key = groupKey(group)
    const isShort = rows.length <= SHORT_GROUP + 1 || isOpen(key)
    const shown = isShort ? rows : rows.filter((row, index) => index < SHORT_GROUP || row === chosen)
    const items: ModelListItem[] = shown.map((row) => ({ kind: 'row', key: rowKey(row), row }))
    const hidden = rows.length - shown.length
    return { ...group, key, items: hidden ? [...items, { kind: 'more', key: `${key}:`, group: key, hidden }] : items }
  })
}

/** Those that can be chosen now, in the order in which they were starred. */
export function favoriteItems(groups: readonly ModelRowGroup[], favorites: readonly ModelFavorite[]): ModelListItem[] {
  return favorites.flatMap((favorite): ModelListItem[] => {
    const { providerId, modelId, agent } = favorite
    const row = findRow(groups, { agent: fromStoredAgentKind(agent), providerId, modelId })
    return row ? [{ kind: 'favorite', key: favorite.uid, row, favorite }] : []
  })
}
