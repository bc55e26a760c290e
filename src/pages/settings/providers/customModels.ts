import type { CustomProviderConfig, CustomProviderModel } from '@marnu/maker-shared/channels'

/** "inherit": the model is what the provider or the registry says. */
export const MODEL_MODES = ['inherit', 'chat', 'image_generation', 'video_generation'] as const
export type ModelMode = (typeof MODEL_MODES)[number]

/** Ids in a text, one a line or between commas. A known model only takes the mode. */
export function addModelIds(config: CustomProviderConfig, text: string, mode: ModelMode): CustomProviderConfig {
  const ids = new Set(text.split(/[,\n]/).flatMap((part) => part.trim() || []))
  const withMode = ({ mode: _, ...model }: CustomProviderModel): CustomProviderModel =>
    mode === 'inherit' ? model : { ...model, mode }
  const runtimes = Object.entries(config.runtimes).map(([agent, runtime]) => {
    const kept = runtime.models.filter(({ id }) => id).map((model) => (ids.has(model.id) ? withMode(model) : model))
    const added = [...ids]
      .filter((id) => !kept.some((model) => model.id === id))
      .map((id) => withMode({ id, name: id }))
    return [agent, { ...runtime, models: [...kept, ...added] }]
  })
  return { ...config, runtimes: Object.fromEntries(runtimes) }
}

export function removeModel(config: CustomProviderConfig, modelId: string): CustomProviderConfig {
  const runtimes = Object.entries(config.runtimes).map(([agent, runtime]) => [
    agent,
    { ...runtime, models: runtime.models.filter(({ id }) => id !== modelId) },
  ])
  return { ...config, runtimes: Object.fromEntries(runtimes) }
}
