/*
 * Turns what is known of a provider into the request that a probe sends, either from the catalog's
 * stored routing or from the values of a form. Both ways settle the wire protocol first, since the
 * headers are built for that protocol, and then find the key and the extra headers. Optional
 * fields are left off altogether when they are empty.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderProbe } from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider, ProviderRouting, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { profileOf } from '@marnu/model-bridges/compatibility/index'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import type { ProbeRequest } from './probe'
import { staysWithinOrigins } from './providerCredentials'
import { providerRequestHeaders } from './requestHeaders'

export type ReadApiKey = (provider: Pick<CatalogProvider, 'id' | 'source'>, agent: AgentKind) => string | null

/** Agents' requests are translated for a service that has nothing but an API of its own. */
function protocolAt(address: string, wanted: WireProtocol): WireProtocol {
  // An address without a profile gives an empty object, so the wanted protocol stands. The native
  // one wins only if the profile both names it and is marked native only.
  const { isNativeOnly, nativeApi } = profileOf(address) ?? {}
  return (isNativeOnly && nativeApi) || wanted
}

/** How a provider of the catalog is asked on behalf of one agent. */
export function storedEndpoint(
  provider: CatalogProvider,
  agent: AgentKind,
  routing: ProviderRouting,
  readKey: ReadApiKey,
): ProbeRequest {
  const { upstream, requestPath, modelsUrl, headerOverride } = routing
  const wireProtocol = protocolAt(upstream, routing.wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent])
  // Without authentication the stored key isn't even read.
  const apiKey = routing.authStrategy === 'none' ? null : readKey(provider, agent)
  return {
    agent,
    baseUrl: upstream,
    wireProtocol,
    ...(requestPath ? { requestPath } : {}),
    ...(modelsUrl ? { modelsUrl } : {}),
    headers: providerRequestHeaders({ wireProtocol, upstream, apiKey, headers: headerOverride ?? {} }),
  }
}

/** What a form holds of a provider. Stored secrets fill the gaps, but only for the servers that they were entered for. */
export function typedEndpoint(
  probe: ProviderProbe,
  stored: CatalogProvider | undefined,
  readKey: ReadApiKey,
): ProbeRequest {
  const { agent, baseUrl, requestPath, modelsUrl, modelId, isScan } = probe
  const wireProtocol = protocolAt(baseUrl, probe.wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent])
  const routing = stored?.routing[agent]
  // Both the base address and the models address count here, so changing either to another origin
  // withholds the stored key and headers.
  const isKnown =
    routing !== undefined && staysWithinOrigins(probe, { baseUrl: routing.upstream, modelsUrl: routing.modelsUrl })
  const wantsKey = (probe.authStrategy ?? 'api-key-header') === 'api-key-header'
  // An empty typed key falls through to the stored one, while below an empty set of typed headers
  // still replaces the stored headers.
  const apiKey = probe.apiKey || (isKnown && stored ? readKey(stored, agent) : null)
  const headers = probe.headers ?? (isKnown ? routing.headerOverride : undefined) ?? {}
  return {
    agent,
    baseUrl,
    wireProtocol,
    ...(requestPath ? { requestPath } : {}),
    ...(modelsUrl ? { modelsUrl } : {}),
    ...(modelId ? { modelId } : {}),
    ...(isScan ? { isScan } : {}),
    headers: providerRequestHeaders({
      wireProtocol,
      upstream: baseUrl,
      apiKey: wantsKey ? apiKey : null,
      headers,
    }),
  }
}
