import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'

const ANTHROPIC_VERSION = '2023-06-01'

export interface ProviderRequest {
  readonly wireProtocol: WireProtocol
  /** The base address of the provider. */
  readonly upstream: string
  readonly apiKey?: string | null
  /** The user's own headers, which win over ours. */
  readonly headers?: Readonly<Record<string, string>>
}

/** What a provider is sent with every request: the protocol's headers, the key and what the user added, in lower case. */
export function providerRequestHeaders(request: ProviderRequest): Record<string, string> {
  const headers: Record<string, string> = {
    ...(request.wireProtocol === 'anthropic-messages' ? { 'anthropic-version': ANTHROPIC_VERSION } : {}),
    ...(request.apiKey ? keyHeaders(request, request.apiKey) : {}),
  }
  for (const [name, value] of Object.entries(request.headers ?? {})) headers[name.toLowerCase()] = value
  return headers
}

function keyHeaders({ wireProtocol, upstream }: ProviderRequest, key: string): Record<string, string> {
  if (wireProtocol === 'google-generative-ai') return { 'x-goog-api-key': key }
  const bearer = { authorization: `Bearer ${key}` }
  if (wireProtocol !== 'anthropic-messages') return bearer
  // Others that speak this protocol take the key in either place. Anthropic itself reads a login from the second one.
  const official = hostMatches(parseProviderUrl(upstream)?.hostname ?? '', 'anthropic.com')
  return { 'x-api-key': key, ...(official ? {} : bearer) }
}
