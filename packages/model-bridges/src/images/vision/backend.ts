import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider, ProviderRouting, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { joinUpstreamAddress } from '../../shared/addresses'
import { readBodyWithLimit } from '../../shared/bodies'
import { parseJson } from '../../shared/json'
import type { FetchFunction } from '../../types'
import { VisionBackendError } from './backendError'
import { buildVisionRequestBody, extractVisionAnswer } from './messages'

/** A model that can see, and the way to it. */
export interface VisionBackend {
  readonly baseUrl: string
  readonly requestPath: string
  readonly model: string
  readonly headers: Readonly<Record<string, string>>
  readonly wireProtocol: WireProtocol
}

export interface VisionCredentials {
  readonly apiKey: (providerId: string, agent: AgentKind) => Promise<string | undefined>
  readonly gatewayKey: () => Promise<string | undefined>
  /** As for any other request of this route. */
  readonly headersOf: (routing: ProviderRouting, key: string) => Readonly<Record<string, string>>
}

/** The maker's own gateway has a key of the account, not of the provider. */
const GATEWAY = 'pelim'

export async function applyAuthStrategy(
  provider: CatalogProvider,
  agent: AgentKind,
  { apiKey, gatewayKey, headersOf }: VisionCredentials,
): Promise<Readonly<Record<string, string>>> {
  const routing = provider.routing[agent]
  if (!routing) return {}
  if (provider.id === GATEWAY) {
    const key = await gatewayKey()
    if (!key) throw new VisionBackendError('unavailable', 'gateway key unavailable')
    return headersOf(routing, key)
  }
  if (routing.authStrategy === 'none') return {}
  if (routing.authStrategy !== 'api-key-header') {
    const message = `provider ${provider.id} uses auth strategy ${routing.authStrategy}, not supported as vision backend yet`
    throw new VisionBackendError('unsupported-auth', message)
  }
  const key = await apiKey(provider.id, agent)
  if (!key) throw new VisionBackendError('unavailable', `no api key for provider ${provider.id}`)
  return headersOf(routing, key)
}

const MAX_ANSWER_BYTES = 4 * 1024 * 1024

export async function askVisionBackend(
  backend: VisionBackend,
  prompt: string,
  image: string,
  { fetch, signal }: { readonly fetch: FetchFunction; readonly signal?: AbortSignal },
): Promise<string> {
  const { baseUrl, requestPath, model, headers, wireProtocol } = backend
  const address = joinUpstreamAddress(baseUrl, requestPath, { invalidPath: 'invalid vision path', sharesVersion: true })
  const answer = await fetch(address, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: JSON.stringify(buildVisionRequestBody(wireProtocol, model, prompt, image)),
    signal,
  })
  const text = await readBodyWithLimit(answer.body, MAX_ANSWER_BYTES, 'the vision answer is too long')
  const description = answer.status < 400 ? extractVisionAnswer(wireProtocol, parseJson(text)) : undefined
  if (!description) {
    throw new VisionBackendError('unavailable', `the vision model gave no description (HTTP ${answer.status})`)
  }
  return description
}
