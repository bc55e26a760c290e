import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import {
  type CatalogModel,
  type CatalogProvider,
  type ModelCatalog,
  type ProviderRouting,
  type WireProtocol,
  withoutContextMark,
} from '@marnu/maker-shared/modelCatalog'
import { profileOf, serviceRouteOf } from '@marnu/model-bridges/compatibility/index'
import { normalizedUpstream } from '@marnu/model-providers/addresses'
import { exclusiveXaiCatalogModelId } from '@marnu/model-providers/bridgedModels'
import { DEFAULT_WIRE_PROTOCOL, providerBaseUrlForApi, resolvePiModelRoute } from '@marnu/model-providers/wireProtocols'

export function findModel(provider: CatalogProvider, agent: AgentKind, modelId: string): CatalogModel | undefined {
  const models = provider.models[agent] ?? []
  return models.find(({ id }) => id === modelId) ?? models.find(({ id }) => id === withoutContextMark(modelId))
}

/** How an agent reaches one model of a provider: the provider's way, unless the model has one of its own. */
export function providerRoutingForModel(
  provider: CatalogProvider,
  agent: AgentKind,
  modelId?: string,
): ProviderRouting | undefined {
  const usual = provider.routing[agent]
  const special = usual && modelId !== undefined && serviceRouteOf(usual.upstream, modelId)
  if (special) return { ...usual, wireProtocol: special.wireProtocol, requestPath: special.requestPath }
  return ownRouting(provider, agent, usual, modelId)
}

function ownRouting(
  provider: CatalogProvider,
  agent: AgentKind,
  routing: ProviderRouting | undefined,
  modelId: string | undefined,
): ProviderRouting | undefined {
  const model = modelId === undefined ? undefined : findModel(provider, agent, modelId)
  if (!routing || !model) return routing
  const route = agent === 'pi' ? piRoute(model, routing) : model.route
  if (!route) return agent === 'pi' ? undefined : routing
  const { requestPath: _, ...shared } = routing
  const wireProtocol = route.wireProtocol ?? routing.wireProtocol
  const isOwn =
    agent !== 'pi' ||
    wireProtocol !== (routing.wireProtocol ?? DEFAULT_WIRE_PROTOCOL.pi) ||
    normalizedUpstream(route.baseUrl) !== normalizedUpstream(routing.upstream)
  if (!isOwn) return routing
  return {
    ...shared,
    upstream: route.baseUrl,
    ...(wireProtocol ? { wireProtocol } : {}),
    ...(route.requestPath ? { requestPath: route.requestPath } : {}),
  }
}

/** pi speaks the Gemini API itself, so the proxy only passes it on. */
function piRoute(model: CatalogModel, { upstream, wireProtocol = DEFAULT_WIRE_PROTOCOL.pi }: ProviderRouting) {
  const spoken = model.api ?? profileOf(model.route?.baseUrl ?? upstream)?.nativeApi ?? model.route?.wireProtocol
  const isGemini = (spoken ?? wireProtocol) === 'google-generative-ai'
  if (!isGemini) return resolvePiModelRoute(model, { baseUrl: upstream, wireProtocol })
  const baseUrl = providerBaseUrlForApi(model.route?.baseUrl ?? upstream, 'google-generative-ai')
  return { baseUrl, wireProtocol: 'google-generative-ai' as const, requestPath: undefined }
}

/** What a route's upstream is spoken to in: what was set, unless the service itself has something better. */
export function upstreamProtocol(
  agent: AgentKind,
  { upstream, requestPath, wireProtocol = DEFAULT_WIRE_PROTOCOL[agent] }: ProviderRouting,
): WireProtocol {
  // pi was told its protocol with its models.
  if (agent === 'pi' || wireProtocol !== 'openai-chat' || requestPath) return wireProtocol
  const profile = profileOf(upstream)
  return profile?.nativeApi ?? (profile?.prefersResponses ? 'openai-responses' : wireProtocol)
}

export type ImplicitProvider =
  { readonly kind: 'provider'; readonly provider: CatalogProvider } | { readonly kind: 'ambiguous' | 'none' }

/** The provider of a session that names none. Only Claude Code insists on there being just one. */
export function defaultProviderForModel(
  catalog: ModelCatalog,
  agent: AgentKind,
  modelId: string,
  isConnected: (providerId: string) => boolean,
): ImplicitProvider {
  const known = catalog.providers.filter(
    (provider) =>
      // Nobody else hears of a session unless the user has chosen that.
      provider.source !== 'shared' &&
      provider.routing[agent] &&
      !provider.routing[agent]?.disabled &&
      findModel(provider, agent, modelId),
  )
  // The only one there is can say itself what it lacks.
  const offering = known.length > 1 ? known.filter(({ id }) => isConnected(id)) : known
  // A model that only xAI has is reached there, whoever else resells it.
  const exclusive = exclusiveXaiCatalogModelId(withoutContextMark(modelId)) && offering.find(({ id }) => id === 'xai')
  if (exclusive) return { kind: 'provider', provider: exclusive }
  const [provider, ...others] = offering
  if (!provider) return { kind: 'none' }
  return others.length && agent === 'claude-code' ? { kind: 'ambiguous' } : { kind: 'provider', provider }
}
