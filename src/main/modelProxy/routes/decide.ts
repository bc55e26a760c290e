/*
 * Turns one agent request into either a refusal, a local translator, or the overrides for sending
 * it on directly. `decideRoute` finds the model's name, then the provider, then the routing
 * between them, and stops at the first thing that rules the request out. Credentials are read only
 * after those checks have passed. A provider that the session names is binding; one is derived
 * from the model only when none is named. Because the work waits on other parts, the decision also
 * carries a function that tells later whether it still holds.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isObject, isText } from '@marnu/model-bridges/shared/json'
import type { BridgeLogger, FetchFunction, JsonObject, RouteDecision } from '@marnu/model-bridges/types'
import { decodedPart } from '../callers'
import type { ImageRoute } from '../imagesInWords'
import { isImageRequest } from '../protocols'
import type { ModelProxyOptions, SessionRoute } from '../types'
import { authModeOf, createBridge, upstreamModelId } from './bridges'
import {
  claudeSubscriptionCodexRefusalDecision,
  disabledProviderRouteDecision,
  refuseAmbiguousImplicitProviderRoute,
  refuseClaudeSubscriptionViaProxy,
  refuseForGood,
  unavailablePiProviderRoute,
  unroutableModelDecision,
  updatingProviderRouteDecision,
} from './localErrors'
import { defaultProviderForModel, findModel, providerRoutingForModel, upstreamProtocol } from './providerRouting'
import { describeMissingModel, describeMissingProvider } from './rejections'
import { readRouteHeaders } from './routeCredentials'

export interface RoutedRequest {
  readonly agent: AgentKind
  readonly url: string
  /** What the agent speaks. */
  readonly protocol: WireProtocol
  readonly body: JsonObject | undefined
  /** What the session runs on. */
  readonly session: SessionRoute
}

/**
 * Apart from refusals it comes in two forms: with `localHandler` when a translator takes the
 * request, or with the overrides, `authMode` and `takesCustomTools` when it goes on in the agent's
 * own protocol.
 */
export interface Decided extends RouteDecision {
  readonly providerId?: string
  /** Where the request ends up, also by way of a translator. */
  readonly upstreamBase?: string
  /** The name under which the upstream knows the requested model, where it differs. */
  readonly upstreamModel?: string
  readonly takesCustomTools?: boolean
  readonly authMode?: string
  /** What the catalog knows of the requested model. */
  readonly model?: CatalogModel
  /** Set for a model that is known to see no images. */
  readonly withoutImages?: ImageRoute
}

export interface WaysOut {
  readonly plain: FetchFunction
  /** For translators: what the upstream refuses of a request is left out of it. */
  readonly recovering: FetchFunction
}

export interface DecideOptions extends Pick<ModelProxyOptions, 'accounts' | 'providers' | 'catalog'> {
  readonly fetchFor: (providerId: string) => WaysOut
  readonly log: BridgeLogger
}

/** Where a request goes. Each one is decided afresh, so a change of catalog or credentials holds from the next one on. */
export async function decideRoute(request: RoutedRequest, options: DecideOptions): Promise<Decided> {
  const { agent, url, protocol, body, session } = request
  // The request's own model wins over the session's, so one session can send single calls to
  // another model. It may still be undefined, which is enough when the session names a provider.
  const modelId = requestedModel(url, body) ?? session.model
  const found = findProvider(request, modelId, options)
  if ('refusal' in found) return found.refusal
  const { provider } = found
  const { id } = provider
  // A function and not a value, because the state can change during the awaits below and is asked
  // for again afterwards.
  const isChanging = () => options.providers.isProviderRouteMutationInProgress(id)
  if (isChanging()) return updatingProviderRouteDecision(id)
  // A known outage is reported at once; `startServer` runs only when there is none, and what it
  // returns counts as an outage as well.
  const outage =
    options.providers.findOutage(id) ??
    (await options.providers.startServer({ providerId: id, modelId, hasRefused: false }))
  if (outage) return refuseForGood(agent, outage)
  const routing = providerRoutingForModel(provider, agent, modelId)
  if (!routing) return missingRoute(agent, `provider '${id}' has no route for model '${modelId ?? ''}'`)
  if (routing.disabled) return disabledProviderRouteDecision(id)
  // Refused here, before any headers are read, because this strategy isn't served through the
  // proxy for any agent. Only the wording depends on the agent.
  if (routing.authStrategy === 'oauth-passthrough') {
    return agent === 'codex' ? claudeSubscriptionCodexRefusalDecision() : refuseClaudeSubscriptionViaProxy()
  }

  // What the upstream speaks, in contrast to `protocol`, which is the agent's. Headers depend on
  // this one, as providers take their key in different places.
  const spoken = upstreamProtocol(agent, routing)
  const headers = await readRouteHeaders({ provider, agent, routing, protocol: spoken }, options)
  const fetch = options.fetchFor(id)
  const model = modelId === undefined ? undefined : findModel(provider, agent, modelId)
  const shared = {
    providerId: id,
    upstreamBase: routing.upstream,
    // Checks both conditions afresh at each call, so a decision made before the provider began to
    // change, or went down, stops being valid.
    dispatchGenerationValid: () => !isChanging() && !options.providers.findOutage(id),
    ...(model ? { model } : {}),
    ...(model?.supportsImageInput === false ? { withoutImages: { provider, agent, fetch: fetch.plain } } : {}),
  }
  const route = { agent, provider, routing, protocol: spoken, headers, fetch: fetch.recovering, log: options.log }
  // Image requests are never translated; they fall through to the direct route even when the
  // protocols differ.
  const localHandler = isImageRequest(url) ? undefined : createBridge(route, protocol, modelId ?? '')
  if (localHandler) return { ...shared, localHandler }
  // Reported below only when it differs: with the prefix 'x/', 'x/m1' yields 'm1', while 'm1'
  // yields no `upstreamModel` at all.
  const upstreamModel = modelId && upstreamModelId(modelId, routing.modelIdRewrite?.stripPrefix ?? '')
  return {
    ...shared,
    upstreamOverride: routing.upstream,
    pathOverride: upstreamPath(url, protocol, routing.requestPath),
    headerOverride: headers,
    authMode: authModeOf(routing),
    takesCustomTools: routing.supportsResponsesCustomTools !== false,
    ...(upstreamModel && upstreamModel !== modelId ? { upstreamModel } : {}),
  }
}

function findProvider(
  { agent, session }: RoutedRequest,
  modelId: string | undefined,
  { catalog, accounts, providers: connections }: DecideOptions,
): { readonly provider: CatalogProvider } | { readonly refusal: Decided } {
  const { providers } = catalog.getActiveCatalog()
  // An id made only of spaces becomes empty here and counts as no provider named.
  const wanted = session.providerId?.trim()
  if (wanted) {
    // Without the capability this provider is treated like one that doesn't exist. There is no
    // falling back to another provider, so a session doesn't change its provider unnoticed.
    const isUsable = wanted !== 'pelim' || accounts.getAppCapabilities().canUseMarnuGateway
    const provider = isUsable ? providers.find(({ id }) => id === wanted) : undefined
    return provider ? { provider } : { refusal: refuseForGood(agent, describeMissingProvider(wanted)) }
  }
  if (!modelId) return { refusal: missingRoute(agent, 'the request names neither a provider nor a model') }
  // Chooses from the selectable catalog, while a named provider is looked up in the active one.
  // Several candidates end in a refusal, not in a guess.
  const implicit = defaultProviderForModel(catalog.getSelectableCatalog(), agent, modelId, connections.isConnected)
  if (implicit.kind === 'provider') return implicit
  if (implicit.kind === 'ambiguous') return { refusal: refuseAmbiguousImplicitProviderRoute(modelId) }
  return { refusal: missingRoute(agent, describeMissingModel(catalog.getActiveCatalog(), agent, modelId)) }
}

/**
 * Each agent gets the refusal in a form of its own: 'pi' has a separate decision, and only 'codex'
 * passes 'openai' along.
 */
const missingRoute = (agent: AgentKind, detail: string): Decided =>
  agent === 'pi'
    ? unavailablePiProviderRoute(detail)
    : unroutableModelDecision(agent === 'codex' ? 'openai' : undefined, detail)

function requestedModel(url: string, body: JsonObject | undefined): string | undefined {
  if (isObject(body) && isText(body.model)) return body.model
  // Some protocols name the model in the path, before a colon: '/models/m1:run' gives 'm1', but
  // '/models/m1' gives nothing, and the session's model is used.
  const named = /\/models\/([^/:?]+):/.exec(url)?.[1]
  return named && decodedPart(named)
}

/** The provider's own path stands for the one of a model request; whatever else the agent asks for keeps its path. */
function upstreamPath(url: string, protocol: WireProtocol, own: string | undefined): string {
  // With the Google protocol the path carries the model and the action, so a fixed path can't take
  // its place.
  if (!own || protocol === 'google-generative-ai') return url
  // Matches model requests with or without '/v1', with at most one further segment. Anything else,
  // such as '/v1/models', returns unchanged below.
  const rest = /^(?:\/v1)?\/(?:messages|responses|chat\/completions)(\/\w+)?(\?.*)?$/.exec(url)
  if (!rest) return url
  const [path = '', query] = own.split('?', 2)
  // Both queries are kept, the provider's first. With `own` as '/api/messages?k=1', the request
  // '/v1/messages/count_tokens?beta=true' becomes '/api/messages/count_tokens?k=1&beta=true'.
  const queries = [query, rest[2]?.slice(1)].filter(Boolean).join('&')
  return `${path}${rest[1] ?? ''}${queries ? `?${queries}` : ''}`
}
