import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type {
  CustomProviderConfig,
  CustomProviderModel,
  ProviderModelsResult,
} from '@marnu/maker-shared/channels/providers'
import { mergeDiscoveredRuntimeModels } from '@marnu/model-providers/modelMetadata'
import { withSuggestedOn } from '@marnu/model-providers/suggestedModels'

/**
 * The configuration with the models that the provider offers now. A server that doesn't list any is no reason to refuse the
 * import: the user can add them.
 */
export async function withFoundModels(
  config: CustomProviderConfig,
  fetchModels: (agent: AgentKind) => Promise<ProviderModelsResult>,
): Promise<CustomProviderConfig> {
  const runtimes = Object.entries(config.runtimes) as [
    AgentKind,
    NonNullable<CustomProviderConfig['runtimes'][AgentKind]>,
  ][]
  const wantsList = runtimes.filter(([, { models, catalogPresetId }]) => !models.length || catalogPresetId)
  const lists = new Map<AgentKind, readonly CustomProviderModel[]>()
  await Promise.all(
    wantsList.map(async ([agent]) => {
      const result = await fetchModels(agent)
      if (result.ok && result.models.length) lists.set(agent, result.models)
    }),
  )
  const [anyList] = lists.values()
  const filled = runtimes.map(([agent, runtime]) => {
    const found = wantsList.some(([one]) => one === agent) ? (lists.get(agent) ?? anyList ?? []) : []
    const models = mergeDiscoveredRuntimeModels(runtime.models, found) as CustomProviderModel[]
    return [agent, { ...runtime, models: found.length || runtime.catalogPresetId ? withSuggestedOn(models) : models }]
  })
  return { ...config, runtimes: Object.fromEntries(filled) }
}
