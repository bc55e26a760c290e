import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { unbridgedModelId } from '@marnu/model-providers/bridgedModels'
import { modelBrand } from '@marnu/model-providers/modelBrands'
import { isModelListable } from '@marnu/model-providers/modelSelection'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import type { ModelTarget, VisibilityOverrides } from '../../stores/modelVisibility'

/** One model of a provider, whichever agents can use it. */
export interface ProviderModelRow {
  /** Without what a login puts in front of it for some agents. */
  readonly id: string
  readonly model: CatalogModel
  readonly agents: readonly (ModelTarget & { readonly isShown: boolean })[]
  /** For one agent at least. */
  readonly isShown: boolean
  /** False for models that make images, videos or other things. */
  readonly isForSessions: boolean
  /** No agent may use it. */
  readonly isBarred: boolean
}

export interface ProviderModelGroup {
  readonly key: string
  /** Absent for models whose maker is not known. */
  readonly label?: string
  readonly rows: readonly ProviderModelRow[]
}

/** Everything that the provider offers now. */
export function modelRows(provider: ProviderView, overrides: VisibilityOverrides): ProviderModelRow[] {
  const userProvider = provider.source === 'user'
  const rows = new Map<string, { model: CatalogModel; agents: ProviderModelRow['agents'][number][] }>()
  for (const agent of AGENT_KINDS) {
    for (const model of provider.models[agent] ?? []) {
      if (model.status === 'retired') continue
      const id = unbridgedModelId(provider.routing[agent], model.id)
      const row = rows.get(id) ?? { model, agents: [] }
      row.agents.push({
        agent,
        modelId: model.id,
        isShown: !model.disabled && isModelShown(overrides, provider.id, agent, model),
      })
      rows.set(id, row)
    }
  }
  return [...rows].map(([id, row]) => ({
    id,
    ...row,
    isShown: row.agents.some(({ isShown }) => isShown),
    isBarred: row.model.disabled === true,
    isForSessions: isModelListable(row.model, { userProvider }),
  }))
}

export const targetsOf = (rows: readonly ProviderModelRow[]): ModelTarget[] =>
  rows.flatMap(({ agents }) => agents.map(({ agent, modelId }) => ({ agent, modelId })))

export function searchRows(rows: readonly ProviderModelRow[], query: string): readonly ProviderModelRow[] {
  const words = query.trim().toLowerCase().split(/\s+/)
  return rows.filter(({ id, model }) => {
    const text = `${model.name} ${id}`.toLowerCase()
    return words.every((word) => text.includes(word))
  })
}

/** A list of many makers is easier to read by maker. Models that are not for sessions stand at the end. */
export function groupRows(all: readonly ProviderModelRow[]): readonly ProviderModelGroup[] {
  const rows = all.filter(({ isForSessions }) => isForSessions)
  const others = all.filter(({ isForSessions }) => !isForSessions)
  const last: ProviderModelGroup[] = others.length ? [{ key: OTHER_WORK, rows: others }] : []
  const groups = new Map<string, { label?: string; rows: ProviderModelRow[] }>()
  for (const row of rows) {
    const { key = UNKNOWN_MAKER, label } = modelBrand(row.id) ?? {}
    const group = groups.get(key) ?? { ...(label ? { label } : {}), rows: [] }
    group.rows.push(row)
    groups.set(key, group)
  }
  if (groups.size < 2 || rows.length < 12) return rows.length ? [{ key: ALL, rows }, ...last] : last
  const byMaker = [...groups]
    .map(([key, group]) => ({ key, ...group }))
    .sort((a, b) => Number(!a.label) - Number(!b.label) || (a.label ?? '').localeCompare(b.label ?? ''))
  return [...byMaker, ...last]
}

const ALL = 'all'
export const UNKNOWN_MAKER = 'unknown-maker'
export const OTHER_WORK = 'other-work'
