import type { CustomProviderModel } from '@marnu/maker-shared/channels/providers'

const DATED_SNAPSHOT = /-\d{4}-\d{2}-\d{2}$/

/** Models that make pictures, each once, and under the name by which users know it where the list says none. */
export function tidyImageModels(models: readonly CustomProviderModel[]): readonly CustomProviderModel[] {
  const ids = new Set(models.map(({ id }) => id))
  return models.flatMap((model) => {
    const { id, name, discoveredMetadata } = model
    if (discoveredMetadata?.mode !== 'image_generation') return [model]
    const undated = id.replace(DATED_SNAPSHOT, '')
    if (undated !== id && ids.has(undated)) return []
    const title = displayName(id)
    if (name !== id || title === id) return [model]
    return [{ ...model, name: title, discoveredMetadata: { ...discoveredMetadata, name: title } }]
  })
}

function displayName(id: string): string {
  const bare = id.replace(/^openai\//, '')
  if (/^dall-e-/i.test(bare)) return `DALL·E ${bare.slice('dall-e-'.length)}`
  if (!/^gpt-image-/i.test(bare)) return id
  return ['GPT Image', ...bare.slice('gpt-image-'.length).split('-').map(capitalised)].join(' ')
}

const capitalised = (word: string) => word.slice(0, 1).toUpperCase() + word.slice(1)
