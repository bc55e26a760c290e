import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider, ProviderRouting, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import type { HeaderMap, ModelProxyOptions } from '../types'

const FOREIGN =
  /^(authorization|proxy-authorization|cookie2?|x-api-key|api-key|x-goog-api-key|x-goog-user-project|chatgpt-account-id|openai-(organization|project)|x-marnu-.*)$/

/** Whether a header of the agent's request belongs to the agent's own login, or to us. None of these goes on. */
export const isCredentialHeader = (name: string): boolean => FOREIGN.test(name.toLowerCase())

/** Where a provider takes its API key. */
export function apiKeyHeaders(protocol: WireProtocol, upstream: string, key: string): HeaderMap {
  if (protocol === 'google-generative-ai') return { 'x-goog-api-key': key }
  if (protocol !== 'anthropic-messages') return { authorization: `Bearer ${key}` }
  // Services that imitate the API of Anthropic read the one or the other.
  const isOfficial = new URL(upstream).hostname.endsWith('anthropic.com')
  return { 'x-api-key': key, ...(isOfficial ? {} : { authorization: `Bearer ${key}` }) }
}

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
  const own = lowerCase(routing.headerOverride ?? {})
  if (routing.authStrategy === 'none') return own
  if (routing.authStrategy === 'provider-oauth-header') {
    const login = await providers.readLoginHeaders(provider.id, agent).catch(() => null)
    return { ...lowerCase(login ?? {}), ...own }
  }
  const key =
    provider.source === 'builtin'
      ? accounts.secrets.providerKeys.get(provider.id)
      : accounts.secrets.readCustomProviderKey(provider.id, agent)
  if (!key) return own
  const headers =
    routing.authStrategy === 'oauth-token'
      ? { authorization: `Bearer ${key}` }
      : apiKeyHeaders(protocol, routing.upstream, key)
  return { ...headers, ...own }
}

const lowerCase = (headers: HeaderMap): HeaderMap =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
