import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider, ProviderRouting, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { providerRequestHeaders } from '../../providers'
import type { HeaderMap, ModelProxyOptions } from '../types'

const FOREIGN =
  /^(authorization|proxy-authorization|cookie2?|x-api-key|api-key|x-goog-api-key|x-goog-user-project|chatgpt-account-id|openai-(organization|project)|x-openai-actor-authorization|x-marnu-.*)$/

/** Whether a header of the agent's request belongs to the agent's own login, or to us. None of these goes on. */
export const isCredentialHeader = (name: string): boolean => FOREIGN.test(name.toLowerCase())

export interface CredentialRequest {
  readonly provider: CatalogProvider
  readonly agent: AgentKind
  readonly routing: ProviderRouting
  readonly protocol: WireProtocol
}

/** The headers with which a route's requests are sent. A missing credential is the upstream's to complain about. */
export async function readRouteHeaders(
  { provider, agent, routing, protocol }: CredentialRequest,
  { accounts, providers }: Pick<ModelProxyOptions, 'accounts' | 'providers'>,
): Promise<HeaderMap> {
  const { upstream, authStrategy, headerOverride } = routing
  const withKey = (apiKey: string | null) =>
    providerRequestHeaders({ wireProtocol: protocol, upstream, apiKey, headers: headerOverride })
  if (authStrategy === 'none') return withKey(null)
  if (authStrategy === 'provider-oauth-header') {
    const login = await providers.readLoginHeaders(provider.id, agent)
    return { ...login, ...withKey(null) }
  }
  const key =
    provider.source === 'builtin'
      ? accounts.secrets.providerKeys.get(provider.id)
      : accounts.secrets.readCustomProviderKey(provider.id, agent)
  return authStrategy === 'oauth-token' && key ? { authorization: `Bearer ${key}`, ...withKey(null) } : withKey(key)
}
