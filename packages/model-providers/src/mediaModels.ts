import type { CatalogModel, CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { normalizedUpstream } from './addresses'
import { applyModelMetadata, pickModelMetadata } from './modelMetadata'

export type MediaKind = 'imageModels' | 'videoModels'

/** The account decides which of a provider's media models there are. A provider without any gets none this way. */
export function applyMediaDiscovery(
  provider: CatalogProvider,
  kind: MediaKind,
  discovered: readonly CatalogModel[],
): CatalogProvider {
  const configured = provider[kind] ?? []
  if (!configured.length) return provider
  const found = new Map(discovered.map((model) => [model.id, model]))
  const kept = configured.flatMap((model) => {
    const news = found.get(model.id)
    if (!news) return []
    found.delete(model.id)
    const discoveredMetadata = pickModelMetadata(news)
    return [{ ...applyModelMetadata(model, discoveredMetadata), discoveredMetadata }]
  })
  return { ...provider, [kind]: [...kept, ...found.values()] }
}

/** A key for the official xAI API reaches the same image models as the subscription. */
export function projectXaiApiImageModels(
  provider: CatalogProvider,
  builtin: readonly CatalogProvider[],
): CatalogProvider {
  const xai = builtin.find(({ id }) => id === 'xai')
  const official = normalizedUpstream(xai?.routing.codex?.upstream ?? '')
  const reaches = Object.values(provider.routing).some(({ upstream }) => normalizedUpstream(upstream) === official)
  if (!xai?.imageModels || provider.imageModels || provider.auth.method !== 'apiKey' || !reaches) return provider
  return { ...provider, imageModels: structuredClone(xai.imageModels) }
}
