import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type {
  ModelContextTarget,
  ProviderView,
  SubscriptionAccount,
  UpstreamProblem,
} from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider, ProviderRouting } from '@marnu/maker-shared/modelCatalog'
import { isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import { limitedContextWindow } from '@marnu/model-providers/modelDescriptors'
import { serviceFacts } from '@marnu/model-providers/presets'
import type { ModelCatalogStore } from './catalog/types'
import type { ContextLimits } from './contextLimits'

export interface ProviderViewSources {
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'disableOverrides' | 'presentations'>
  readonly isConnected: (provider: CatalogProvider) => boolean
  readonly isLoginRefused: (providerId: string) => boolean
  readonly problemOf: (providerId: string) => UpstreamProblem | undefined
  /** The user can sign in to it with the app itself. */
  readonly hasLogin: (providerId: string) => boolean
  /** They can also do it with a code, on any device. */
  readonly hasCodeLogin: (providerId: string) => boolean
  readonly accountOf: (provider: CatalogProvider) => SubscriptionAccount | undefined
  /** The account's other computers may use it. */
  readonly isLent: (providerId: string) => boolean
  readonly contextLimits: Pick<ContextLimits, 'reader'>
}

/** Every provider of the catalog as a window may see it. */
export function listProviderViews(sources: ProviderViewSources): ProviderView[] {
  const { catalog, isConnected, isLoginRefused, problemOf, hasLogin, hasCodeLogin, contextLimits, accountOf, isLent } =
    sources
  const disabled = catalog.disableOverrides.read()
  const limitOf = contextLimits.reader()
  return catalog.getActiveCatalog().providers.map((provider, sortOrder) => {
    const { id, source, agents, auth, access, models, sharedBy } = provider
    const { name = provider.name } = source === 'builtin' ? catalog.presentations.readProviderPresentation(id) : {}
    const routing = agents.map((agent) => [agent, withoutHeaders(provider.routing[agent])])
    const connected = isConnected(provider)
    const problem = problemOf(id)
    const subscriptionAccount = connected ? accountOf(provider) : undefined
    return {
      id,
      name,
      source,
      agents,
      connected,
      suspended: isProviderDisabled(disabled, id),
      ...(connected && isLoginRefused(id) ? { loginRefused: true } : {}),
      ...(connected && problem ? { problem } : {}),
      auth,
      ...(access ? { access } : {}),
      ...(sharedBy ? { sharedBy } : {}),
      ...(subscriptionAccount ? { subscriptionAccount } : {}),
      ...(auth.method === 'oauth' && hasCodeLogin(id) ? { hasCodeLogin: true } : {}),
      models: limitOf ? withLimits(provider, limitOf) : models,
      routing: Object.fromEntries(routing),
      ...(isLent(id) ? { remoteInvocationEnabled: true } : {}),
      sortOrder,
      ...serviceFacts({ ...provider, hasLogin: auth.method === 'oauth' && hasLogin(id) }),
    }
  })
}

function withLimits(
  { id: providerId, models }: CatalogProvider,
  limitOf: (target: ModelContextTarget) => number | undefined,
): CatalogProvider['models'] {
  const limited = AGENT_KINDS.map((agent) => {
    const list = models[agent]?.map((model) => {
      const limit = limitOf({ agent, providerId, modelId: model.id })
      return limit === undefined ? model : { ...model, contextLimit: limitedContextWindow(model, limit) }
    })
    return [agent, list] as const
  })
  return Object.fromEntries(limited.filter(([, list]) => list))
}

/** They may hold credentials; that there are any can still be seen. */
function withoutHeaders({ headerOverride: _, ...routing }: Partial<ProviderRouting> = {}): Partial<ProviderRouting> {
  return routing
}
