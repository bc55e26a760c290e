import {
  type CatalogModel,
  type CatalogProvider,
  costAt,
  type ModelCatalog,
  type ModelCost,
  REASONING_EFFORTS,
  type WireProtocol,
} from '@marnu/maker-shared/modelCatalog'
import { profileOf } from '@marnu/model-bridges/compatibility/index'
import { effortsForAgent } from '@marnu/model-providers/agentEfforts'
import { findProviderModel } from '@marnu/model-providers/providerModels'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { PI_SESSION_ID_HEADER, PI_SESSION_TOKEN_HEADER, piAddress } from '../callers'
import { providerRoutingForModel } from '../routes/providerRouting'

/** pi reads the values of its proxy headers from these variables, named with a "$" before them. */
export const PI_SESSION_ID_ENV = 'MARNU_PI_SESSION_ID'
export const PI_SESSION_TOKEN_ENV = 'MARNU_PI_SESSION_TOKEN'

/** The content of pi's "models.json". */
export interface PiModelsFile {
  readonly providers: Readonly<Record<string, PiProvider>>
}

interface PiProvider {
  readonly name: string
  readonly baseUrl: string
  readonly apiKey: string
  readonly headers: Readonly<Record<string, string>>
  readonly models: readonly PiModel[]
}

interface PiModel {
  readonly id: string
  readonly name: string
  readonly api: string
  readonly baseUrl: string
  readonly reasoning: boolean
  readonly thinkingLevelMap?: Readonly<Record<string, string | null>>
  readonly input: readonly ('text' | 'image')[]
  readonly cost: Required<Omit<ModelCost, 'fullPriceHours'>>
  readonly contextWindow?: number
  readonly maxTokens?: number
  readonly compat?: Readonly<Record<string, unknown>>
}

/** pi knows many providers by itself, and a name of theirs would mix their models with ours. */
export const piProviderName = (providerId: string): string => `marnu-byom-${providerId}`

/** Every model that the catalog offers to pi, reached through the proxy. */
export function buildPiModelsFile(catalog: ModelCatalog, endpoint: string): PiModelsFile {
  const entries = catalog.providers.flatMap((provider) => {
    const { pi: routing } = provider.routing
    if (!routing || routing.disabled || routing.authStrategy === 'oauth-passthrough') return []
    const models = (provider.models.pi ?? []).flatMap((model) => toPiModel(provider, model, endpoint) ?? [])
    if (!models.length) return []
    const entry: PiProvider = {
      name: provider.name || provider.id,
      baseUrl: piAddress(endpoint, provider.id, routing.upstream),
      apiKey: profileOf(routing.upstream)?.piApi === CHATGPT_API ? PLACEHOLDER_LOGIN : 'marnu',
      headers: {
        [PI_SESSION_ID_HEADER]: `$${PI_SESSION_ID_ENV}`,
        [PI_SESSION_TOKEN_HEADER]: `$${PI_SESSION_TOKEN_ENV}`,
      },
      models,
    }
    return [[piProviderName(provider.id), entry] as const]
  })
  return { providers: Object.fromEntries(entries) }
}

const CHATGPT_API = 'openai-codex-responses'

/** pi looks for an account in the token of a ChatGPT login. The real token is set on the way out. */
const PLACEHOLDER_LOGIN = ['{"alg":"none"}', '{"https://api.openai.com/auth":{"chatgpt_account_id":"marnu"}}', 'marnu']
  .map((part) => Buffer.from(part).toString('base64url'))
  .join('.')

const APIS: Readonly<Record<WireProtocol, string>> = {
  'anthropic-messages': 'anthropic-messages',
  'openai-responses': 'openai-responses',
  'openai-chat': 'openai-completions',
  'google-generative-ai': 'google-generative-ai',
}

function toPiModel(provider: CatalogProvider, model: CatalogModel, endpoint: string): PiModel | undefined {
  const routing = providerRoutingForModel(provider, 'pi', model.id)
  if (!routing || model.disabled) return undefined
  const { upstream, wireProtocol = DEFAULT_WIRE_PROTOCOL.pi } = routing
  const known = findProviderModel(model.id, upstream, wireProtocol, provider.catalogId ?? provider.id)
  const { compat, thinkingLevelMap } = known?.execution.pi ?? {}
  const isKnownRoute = known?.execution.pi.api === APIS[wireProtocol]
  const { contextWindow, maxOutput, efforts } = model
  const cost = model.cost && costAt(model.cost, new Date())
  return {
    id: model.id,
    name: model.name,
    api: profileOf(upstream)?.piApi ?? APIS[wireProtocol],
    baseUrl: piAddress(endpoint, provider.id, upstream),
    reasoning: efforts.length > 0,
    ...(efforts.length ? { thinkingLevelMap: (isKnownRoute && thinkingLevelMap) || levelsOf(efforts) } : {}),
    // pi would leave pictures out for a model that sees none; the proxy puts them into words.
    input: ['text', 'image'],
    cost: {
      input: cost?.input ?? 0,
      output: cost?.output ?? 0,
      cacheRead: cost?.cacheRead ?? 0,
      cacheWrite: cost?.cacheWrite ?? 0,
    },
    ...(contextWindow ? { contextWindow } : {}),
    ...(maxOutput ? { maxTokens: maxOutput } : {}),
    ...(wireProtocol === 'openai-chat'
      ? // Some services close their answers without one. Where an answer broke off, the proxy says so.
        { compat: { ...(isKnownRoute ? compat : {}), supportsFinishReason: false } }
      : isKnownRoute && compat
        ? { compat }
        : {}),
  }
}

function levelsOf(efforts: CatalogModel['efforts']) {
  const [none, ...levels] = effortsForAgent('pi', REASONING_EFFORTS)
  return {
    ...(none && efforts.includes(none) ? { off: none } : {}),
    ...Object.fromEntries(levels.map((level) => [level, efforts.includes(level) ? level : null])),
  }
}
