/*
 * Chooses and sets up the translator for one route. `createBridge` looks up the model, then takes
 * the first branch that fits: an adapter for a provider's own API, Chat Completions, Messages, and
 * the Responses handler for what remains. In the first two branches the agent's protocol picks
 * between two handlers. The branches draw on the same `shared` and `limits` objects, so a setting
 * changed there reaches several translators. The small helpers for model names and login modes are
 * also used where requests go out untranslated.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import {
  type CatalogModel,
  type CatalogProvider,
  type ProviderRouting,
  type WireProtocol,
  withoutContextMark,
} from '@marnu/maker-shared/modelCatalog'
import { createAnthropicChatHandler } from '@marnu/model-bridges/anthropicToChat/index'
import { createResponsesHandler } from '@marnu/model-bridges/anthropicToResponses/index'
import { chatRouteCompatibility, profileOf } from '@marnu/model-bridges/compatibility/index'
import {
  createAnthropicNativeHandler,
  createResponsesNativeHandler,
  hasNativeAdapter,
  invocationModelRecord,
} from '@marnu/model-bridges/nativeApis/index'
import { createResponsesAnthropicHandler } from '@marnu/model-bridges/responsesToAnthropic/index'
import { createResponsesChatHandler } from '@marnu/model-bridges/responsesToChat/index'
import type { BridgeLogger, FetchFunction, LocalHandler } from '@marnu/model-bridges/types'
import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { findProviderModel } from '@marnu/model-providers/providerModels'
import { providerBaseUrlForApi } from '@marnu/model-providers/wireProtocols'
import type { HeaderMap } from '../types'
import { findModel } from './providerRouting'

/**
 * All that stays the same for a route; the agent's protocol and the model's id are given to
 * `createBridge` separately.
 */
export interface BridgeRoute {
  readonly agent: AgentKind
  readonly provider: CatalogProvider
  readonly routing: ProviderRouting
  /** What the upstream speaks. */
  readonly protocol: WireProtocol
  readonly headers: HeaderMap
  readonly fetch: FetchFunction
  readonly log: BridgeLogger
}

/** The translator between an agent and an upstream that don't speak the same; nothing when they do. */
export function createBridge(route: BridgeRoute, spoken: WireProtocol, modelId: string): LocalHandler | undefined {
  const { agent, provider, routing, protocol, headers, fetch, log: logger } = route
  const { upstream: upstreamBase, requestPath } = routing
  const model = findModel(provider, agent, modelId)
  const api = nativeApi(model, protocol, spoken)
  // The native API is checked first on purpose: a model behind one needs a translator even when
  // the two protocols are equal.
  if (!api && spoken === protocol) return undefined
  const isClaude = spoken === 'anthropic-messages'
  const prefix = routing.modelIdRewrite?.stripPrefix ?? ''
  const upstreamModel = (id: string) => upstreamModelId(id, prefix)
  const limits = {
    supportedReasoningEfforts: () => model?.efforts ?? [],
    // A model missing from the catalog, or one whose efforts are unknown, is taken to reason. Only
    // a known model with an empty list of efforts is not: `efforts: []` without `effortsUnknown`
    // gives false.
    supportsReasoning: () => !model || model.effortsUnknown === true || model.efforts.length > 0,
    maxOutputTokens: () => model?.maxOutput,
  }
  const shared = { upstreamBase, requestPath, headers, fetch, logger, upstreamModel }

  if (api) {
    const base = providerBaseUrlForApi(upstreamBase, api)
    const invocation = (id: string) => {
      // Always looked up under 'google-generative-ai', whatever `api` is. The result fills in what
      // the catalog's model leaves open, such as image support below.
      const known = findProviderModel(id, base, 'google-generative-ai', provider.catalogId ?? provider.id)
      const record = invocationModelRecord(model ?? { id, name: id, efforts: [] }, base, api, known)
      // Thrown when the handler asks for the model, not while the route is being set up.
      if (!record) throw new Error(`nobody knows how '${id}' is called`)
      // All but a few see images, and those few say so.
      const supportsImageInput = model?.supportsImageInput ?? known?.supportsImageInput ?? true
      return { ...record, id, supportsImageInput }
    }
    // `upstreamBase` has to come after the spread of `shared`, which carries the unadapted address
    // under the same name.
    const options = { ...shared, ...limits, upstreamBase: base, model: invocation }
    return isClaude ? createAnthropicNativeHandler(options) : createResponsesNativeHandler(options)
  }
  if (protocol === 'openai-chat') {
    // Unknown efforts are left out instead of passed as an empty list, since an empty list would
    // say that the model offers none.
    const efforts = !model || model.effortsUnknown ? {} : { efforts: model.efforts }
    const target = { upstreamBase, authMode: authModeOf(routing), ...efforts }
    // Only an explicit `false` turns images off; a model that says nothing about them, or is
    // unknown, gets 'image_url'.
    const imageInput = model?.supportsImageInput === false ? 'none' : 'image_url'
    const options = { ...shared, ...limits, ...chatRouteCompatibility(target, { imageInput }) }
    return isClaude ? createAnthropicChatHandler(options) : createResponsesChatHandler(options)
  }
  // An agent that speaks Messages itself doesn't get here: equal protocols without a native API
  // have returned above.
  if (protocol === 'anthropic-messages') {
    return createResponsesAnthropicHandler({ ...shared, maxOutputTokens: limits.maxOutputTokens })
  }
  const profile = profileOf(upstreamBase, authModeOf(routing))
  const configuration = {
    prefix,
    wireProtocol: 'openai-responses',
    upstreamBase,
    ...limits,
    maxOutputTokensSupported: !profile?.refusesOutputLimit,
    fastServiceTier: profile?.fastServiceTier,
    systemInInput: profile?.refusesInstructions,
    strictFunctionTools: profile?.takesStrictTools,
    serverSideTools: profile?.serverSideTools,
    buildHeaders: () => headers,
  } as const
  // Just the text '1' switches these on; 'true' leaves them off. They are read anew for each
  // bridge.
  const { TOVRA_WIRE_DIAGNOSTICS: logs, TOVRA_WIRE_DIAGNOSTICS_STRICT: isStrict } = process.env
  const diagnostics = { wireDiagnostics: logs === '1', wireDiagnosticsStrict: isStrict === '1' }
  // This configuration has no field for `requestPath`, unlike `shared`, so the provider's path is
  // put in by wrapping `fetch`.
  return createResponsesHandler({ providers: [configuration], logger, fetch: atPath(fetch, route), ...diagnostics })
}

/**
 * Takes off the context mark first, then the prefix. With the prefix 'x/', 'x/m1' becomes 'm1',
 * while 'x/' alone stays whole, because an empty name would be left. An empty prefix changes
 * nothing more.
 */
export const upstreamModelId = (id: string, prefix: string): string => {
  const plain = withoutContextMark(id)
  return prefix && plain.startsWith(prefix) && plain.length > prefix.length ? plain.slice(prefix.length) : plain
}

export const authModeOf = ({ authStrategy }: ProviderRouting): string =>
  authStrategy === 'provider-oauth-header' ? 'oauth' : 'key'

/** Set when the model is behind an API of its provider's own that the agent doesn't speak. */
function nativeApi(model: CatalogModel | undefined, protocol: WireProtocol, spoken: WireProtocol): string | undefined {
  if (spoken === 'google-generative-ai') return undefined
  // For a Google upstream the protocol itself is the API, and the model's own `api` isn't looked
  // at. Without an adapter the result is undefined, and the ordinary choice by protocol follows.
  const api = protocol === 'google-generative-ai' ? protocol : model?.api
  return api && hasNativeAdapter(api) ? api : undefined
}

/** The translator appends the protocol's usual path. */
function atPath(fetch: FetchFunction, { routing: { upstream, requestPath } }: BridgeRoute): FetchFunction {
  if (!requestPath) return fetch
  // The address that the translator built is dropped, so every call through this function goes to
  // the one configured path.
  return (_address, init) => fetch(withoutTrailingSlashes(upstream) + requestPath, init)
}
