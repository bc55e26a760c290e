import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider, ProviderRouting } from '@marnu/maker-shared/modelCatalog'
import { isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import type { ModelCatalogStore } from './catalog/types'

export interface ProviderViewSources {
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'disableOverrides' | 'presentations'>
  readonly isConnected: (provider: CatalogProvider) => boolean
}

/** Every provider of the catalog as a window may see it. */
export function listProviderViews({ catalog, isConnected }: ProviderViewSources): ProviderView[] {
  const disabled = catalog.disableOverrides.read()
  return catalog.getActiveCatalog().providers.map((provider, sortOrder) => {
    const { id, source, agents, auth, access, models } = provider
    const { name = provider.name } = source === 'builtin' ? catalog.presentations.readProviderPresentation(id) : {}
    const routing = agents.map((agent) => [agent, withoutHeaders(provider.routing[agent])])
    return {
      id,
      name,
      source,
      agents,
      connected: isConnected(provider),
      suspended: isProviderDisabled(disabled, id),
      auth,
      ...(access ? { access } : {}),
      models,
      routing: Object.fromEntries(routing),
      sortOrder,
    }
  })
}

/** They may hold credentials; that there are any can still be seen. */
function withoutHeaders({ headerOverride: _, ...routing }: Partial<ProviderRouting> = {}): Partial<ProviderRouting> {
  return routing
}
