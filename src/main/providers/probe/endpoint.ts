import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { joinUpstreamAddress } from '@marnu/model-bridges/shared/upstreamAddress'

/** Everything that is needed to ask a provider, its key among the headers. */
export interface ProviderEndpoint {
  readonly agent: AgentKind
  readonly baseUrl: string
  readonly wireProtocol: WireProtocol
  readonly requestPath?: string
  readonly modelsUrl?: string
  readonly headers: Readonly<Record<string, string>>
}

const PATHS: Readonly<Record<WireProtocol, { readonly request: string; readonly models: string }>> = {
  'anthropic-messages': { request: '/v1/messages', models: '/v1/models' },
  'openai-responses': { request: '/responses', models: '/models' },
  'openai-chat': { request: '/chat/completions', models: '/models' },
  'google-generative-ai': { request: '', models: '/models' },
}

export function messageAddress(endpoint: ProviderEndpoint, modelId: string): string {
  const { wireProtocol, requestPath } = endpoint
  const path =
    wireProtocol === 'google-generative-ai'
      ? `/models/${encodeURIComponent(modelId)}:streamGenerateContent?alt=sse`
      : PATHS[wireProtocol].request
  return join(endpoint, requestPath ?? path)
}

export function modelListAddress(endpoint: ProviderEndpoint): string {
  return endpoint.modelsUrl ?? join(endpoint, PATHS[endpoint.wireProtocol].models)
}

function join({ baseUrl, wireProtocol }: ProviderEndpoint, path: string): string {
  // Anthropic's base address is known with and without its "/v1".
  const sharesVersion = wireProtocol === 'anthropic-messages'
  return joinUpstreamAddress(baseUrl, path, { invalidPath: 'invalid provider request path', sharesVersion })
}
