import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type CatalogModel, type ProviderRouting, withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import { effortsForAgent } from './agentEfforts'
import { applyModelMetadata } from './modelMetadata'

/** Carried by the models of a ChatGPT login when Claude Code runs them. */
export const CHATGPT_MODEL_PREFIX = 'chatgpt/'
export const XAI_MODEL_PREFIX = 'xai/'

/** One agent runs the models of another one's login, under ids of their own. */
export interface BridgePolicy {
  readonly agent: AgentKind
  readonly from: AgentKind
  readonly prefix: typeof CHATGPT_MODEL_PREFIX | typeof XAI_MODEL_PREFIX
}

export function projectModelsToBridge(
  models: readonly CatalogModel[],
  present: readonly CatalogModel[],
  { agent, prefix }: BridgePolicy,
  excluded: ReadonlySet<string>,
): CatalogModel[] {
  const bareModels = new Map(models.map((model) => [model.id, model]))
  const renamed = present.map((model) => {
    const original = model.id.startsWith(prefix) ? bareModels.get(model.id.slice(prefix.length)) : undefined
    if (!original) return model
    const { name, sortOrder } = original
    return { ...model, name, ...(sortOrder === undefined ? {} : { sortOrder }) }
  })
  const ids = new Set(present.map(({ id }) => id))
  const bridged = models
    .filter(({ id }) => !excluded.has(id) && !ids.has(prefix + id))
    .map(({ newSessionDefault: _, ...model }) =>
      applyModelMetadata({ ...model, id: prefix + model.id }, { efforts: effortsForAgent(agent, model.efforts) }),
    )
  return [...renamed, ...bridged]
}

/** The model's own id, for whatever agent it was found. */
export function unbridgedModelId(routing: Partial<ProviderRouting> | undefined, modelId: string): string {
  const prefix = routing?.modelIdRewrite?.stripPrefix ?? ''
  return modelId.startsWith(prefix) ? modelId.slice(prefix.length) : modelId
}

/** The id under which the catalog keeps a model that only xAI serves. */
export function exclusiveXaiCatalogModelId(modelId: string): string | undefined {
  const bare = withoutContextMark(modelId).replace(/^xai\//i, '')
  return /^grok-/i.test(bare) ? XAI_MODEL_PREFIX + bare.toLowerCase() : undefined
}
