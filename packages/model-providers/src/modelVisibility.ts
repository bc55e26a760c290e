import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'

/** What the pages keep of the user's choice of shown models. */
export interface VisibilityMirror {
  /** By agent, provider id and model id, joined by ":". */
  readonly overrides: Readonly<Record<string, boolean>>
  /** A model without an entry is hidden unless it follows the catalog. */
  readonly strict: boolean
  readonly followCatalogKeys: readonly string[]
}

export const modelVisibilityKey = (agent: AgentKind, providerId: string, modelId: string) =>
  `${agent}:${providerId}:${modelId}`

/** The user's word, else the catalog's. */
export function isModelShown(
  overrides: Readonly<Record<string, boolean>>,
  providerId: string,
  agent: AgentKind,
  model: { readonly id: string; readonly defaultEnabled?: boolean },
): boolean {
  return overrides[modelVisibilityKey(agent, providerId, model.id)] ?? model.defaultEnabled !== false
}

export type ProviderWithVisibility = Pick<
  CatalogProvider,
  'id' | 'agents' | 'models' | 'imageModels' | 'videoModels'
> & {
  /** A provider's own word on some of its models, by model id. */
  readonly visibilityOverrides?: Readonly<Record<string, boolean>>
}

/** The whole choice in one map, so that whoever reads it needs no more than the catalog's defaults. */
export function modelVisibilityOverrides(
  { overrides, strict, followCatalogKeys }: VisibilityMirror,
  providers: readonly ProviderWithVisibility[],
): Record<string, boolean> {
  const followed = new Set(followCatalogKeys)
  const result: Record<string, boolean> = { ...overrides }
  for (const provider of providers) {
    const { id, agents, models, imageModels = [], videoModels = [], visibilityOverrides = {} } = provider
    const slots = Object.entries(models).flatMap(([agent, list]) => list.map((model) => [agent, model.id] as const))
    const media = [...imageModels, ...videoModels].map((model) => [agents[0] ?? 'claude-code', model.id] as const)
    for (const [agent, modelId] of [...slots, ...media]) {
      const key = modelVisibilityKey(agent as AgentKind, id, modelId)
      if (Object.hasOwn(visibilityOverrides, modelId)) result[key] = visibilityOverrides[modelId] === true
      else if (strict && !Object.hasOwn(result, key) && !followed.has(key)) result[key] = false
    }
  }
  return result
}
