import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider, ModelRoute, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { parseUrl } from './addresses'

/** What an agent speaks where nothing else is said. A catalog route of pi always says it. */
export const DEFAULT_WIRE_PROTOCOL: Readonly<Record<AgentKind, WireProtocol>> = {
  'claude-code': 'anthropic-messages',
  codex: 'openai-responses',
  pi: 'openai-chat',
}

const WIRE_PROTOCOLS: Readonly<Record<AgentKind, readonly WireProtocol[]>> = {
  'claude-code': ['anthropic-messages', 'openai-responses', 'openai-chat'],
  codex: ['anthropic-messages', 'openai-responses', 'openai-chat'],
  pi: ['anthropic-messages', 'openai-responses', 'openai-chat', 'google-generative-ai'],
}

export function isWireProtocolForAgent(agent: AgentKind, value: unknown): value is WireProtocol {
  return WIRE_PROTOCOLS[agent].some((protocol) => protocol === value)
}

/** APIs that pi speaks by itself and that the model proxy can't carry. */
const NATIVE_ONLY_APIS = new Set([
  'google-generative-ai',
  'bedrock-converse-stream',
  'azure-openai-responses',
  'google-vertex',
  'mistral-conversations',
])

interface PiModel {
  readonly api?: string
  readonly piApi?: string
  readonly route?: ModelRoute
}

/** The protocol through which the proxy can serve a model to pi; nothing when it can't. */
function resolvePiModelWireProtocol(model: PiModel, runtimeProtocol?: WireProtocol): WireProtocol | undefined {
  const api = model.api ?? model.piApi
  if (api === 'anthropic-messages' || api === 'openai-responses') return api
  if (api === 'openai-completions') return 'openai-chat'
  if (api !== undefined && NATIVE_ONLY_APIS.has(api)) return undefined
  const protocol = model.route?.wireProtocol ?? runtimeProtocol
  return protocol === 'google-generative-ai' ? undefined : protocol
}

/** Where pi finds a model: its own route only when that one speaks the protocol that was resolved for it. */
export function resolvePiModelRoute(
  model: PiModel,
  runtime: { readonly baseUrl: string; readonly wireProtocol?: WireProtocol },
): (ModelRoute & { readonly wireProtocol: WireProtocol }) | undefined {
  const wireProtocol = resolvePiModelWireProtocol(model, runtime.wireProtocol)
  if (!wireProtocol) return undefined
  const { route } = model
  const own = route && (route.wireProtocol ?? runtime.wireProtocol) === wireProtocol ? route : undefined
  return {
    baseUrl: own?.baseUrl ?? runtime.baseUrl,
    wireProtocol,
    ...(own?.requestPath === undefined ? {} : { requestPath: own.requestPath }),
  }
}

export type ProtocolFamily = 'openai-responses' | 'openai-chat' | 'anthropic' | 'google'

const FAMILIES: Readonly<Record<string, ProtocolFamily>> = {
  'openai-responses': 'openai-responses',
  'azure-openai-responses': 'openai-responses',
  'openai-chat': 'openai-chat',
  'openai-completions': 'openai-chat',
  anthropic: 'anthropic',
  'anthropic-messages': 'anthropic',
  google: 'google',
  'google-generative-ai': 'google',
  'google-vertex': 'google',
}

export function compatibilityProtocol(api: string | undefined): ProtocolFamily | undefined {
  return api !== undefined && Object.hasOwn(FAMILIES, api) ? FAMILIES[api] : undefined
}

const GEMINI_ORIGIN = 'https://generativelanguage.googleapis.com'

/** The Gemini API speaks OpenAI's protocol below a path of its own. Every other address stays as it is. */
export function providerBaseUrlForApi(baseUrl: string, api: string): string {
  const url = parseUrl(baseUrl)
  const version = url?.origin === GEMINI_ORIGIN && /^\/(v1|v1beta)(?:\/openai)?\/*$/.exec(url.pathname)?.[1]
  if (!version) return baseUrl
  if (api === 'google-generative-ai') return `${GEMINI_ORIGIN}/${version}`
  if (api === 'openai-completions') return `${GEMINI_ORIGIN}/${version}/openai`
  return baseUrl
}

/** The registry's name for whom a provider reaches; its models and prices are kept there. */
export function providerCatalogId(provider: Pick<CatalogProvider, 'id' | 'catalogId'>): string {
  return provider.catalogId ?? provider.id
}
