import { generation } from './generation'
import { modelBrand } from './modelBrands'
import { isModelListable } from './modelSelection'

interface FoundModel {
  readonly id: string
  readonly name: string
  readonly mode?: string
  readonly discoveredMetadata?: { readonly mode?: string }
}

/** More than these make a picker unusable. */
const SHORT_LIST = 30
const PER_BRAND = 3

const OTHER_WORK =
  /embed|rerank|moderation|whisper|transcri|tts|audio|speech|realtime|image|dall-e|imagen|video|sora|veo|babbage|davinci|instruct/

/** Model lists seldom say what a model is for; its id usually does. */
function isChatModel(model: FoundModel): boolean {
  const mode = model.mode ?? model.discoveredMetadata?.mode
  if (mode) return isModelListable({ id: model.id, name: model.name, efforts: [], mode }, { userProvider: true })
  return !OTHER_WORK.test(model.id.toLowerCase())
}

/**
 * Those that are worth offering right after a provider was added, the best first: all chat models of a short list, the latest
 * of the well-known makers in a long one.
 */
export function suggestedModels<T extends FoundModel>(models: readonly T[]): readonly T[] {
  const chat = models.filter(isChatModel)
  if (chat.length <= SHORT_LIST) return chat
  const byBrand = new Map<string, T[]>()
  for (const model of chat) {
    const brand = modelBrand(model.id)?.key
    if (brand) byBrand.set(brand, [...(byBrand.get(brand) ?? []), model])
  }
  const latest = [...byBrand.values()].flatMap((list) => list.sort((a, b) => age(a) - age(b)).slice(0, PER_BRAND))
  return latest.length ? latest : chat.slice(0, SHORT_LIST)
}

/** A long list begins with a few models switched on. */
export function withSuggestedOn<T extends FoundModel>(
  models: readonly T[],
): (T & { readonly defaultEnabled?: boolean })[] {
  const suggested = new Set(suggestedModels(models).map(({ id }) => id))
  return models.map((model) => (suggested.has(model.id) ? model : { ...model, defaultEnabled: false }))
}

function age({ id }: FoundModel): number {
  const [major = 0, minor = 0] = generation(id.split('/').at(-1) ?? '')?.version ?? []
  return -(major * 1000 + minor)
}
