import type { AgentKind } from './agentKinds'

/** How requests of a model are spoken. */
export type WireProtocol = 'anthropic-messages' | 'openai-responses' | 'openai-chat' | 'google-generative-ai'

/** The company's own gateway, for whoever has an account with it. */
export const GATEWAY_PROVIDER_ID = 'pelim'

export type AuthStrategy = 'api-key-header' | 'oauth-token' | 'provider-oauth-header' | 'oauth-passthrough' | 'none'

/** From the least on. "none" turns reasoning off, which few models allow. */
export const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number]

/** Claude Code marks the variant with the large context window so; the catalog knows the plain id. */
export const withoutContextMark = (modelId: string): string => modelId.replace(/\[1m\]$/i, '')

/** The merged, active catalog: immutable once installed, replaced whole. */
export interface ModelCatalog {
  readonly providers: readonly CatalogProvider[]
  readonly presets: readonly ProviderPreset[]
  readonly modelRegistry?: ModelRegistry
}

/** "shared": it is somebody else's, whose computer asks it. */
export type ProviderSource = 'builtin' | 'user' | 'organization' | 'shared'

export interface SharedBy {
  readonly name: string
  readonly isPaused: boolean
}

export interface CatalogProvider {
  readonly id: string
  readonly name: string
  readonly source: ProviderSource
  /** The registry's name for whom this provider reaches, where it isn't the provider's own id. */
  readonly catalogId?: string
  readonly agents: readonly AgentKind[]
  readonly auth: ProviderAuth
  readonly sharedBy?: SharedBy
  readonly access?: ProviderAccess
  readonly routing: Readonly<Partial<Record<AgentKind, ProviderRouting>>>
  readonly models: Readonly<Partial<Record<AgentKind, readonly CatalogModel[]>>>
  readonly imageModels?: readonly CatalogModel[]
  readonly videoModels?: readonly CatalogModel[]
}

export interface ProviderAuth {
  readonly method: 'apiKey' | 'oauth' | 'none' | 'managed'
  readonly native?: 'claude' | 'codex' | 'xai'
}

export interface ProviderAccess {
  readonly kind: 'subscription' | 'api' | 'managed'
  readonly product?: string
}

/** How one agent reaches one provider. */
export interface ProviderRouting {
  readonly upstream: string
  readonly authStrategy: AuthStrategy
  /** Missing means the agent's default: "anthropic-messages" for Claude Code, "openai-responses" for Codex. */
  readonly wireProtocol?: WireProtocol
  readonly requestPath?: string
  readonly headerOverride?: Readonly<Record<string, string>>
  readonly headerOverrideState?: 'configured' | 'unknown'
  readonly modelsUrl?: string
  readonly piCatalogProviderId?: string
  readonly modelIdRewrite?: { readonly stripPrefix: string }
  readonly supportsResponsesCustomTools?: boolean
  readonly supportsImageGeneration?: boolean
  readonly disabled?: boolean
}

export interface ModelCost {
  /** Each in US dollars per million tokens. */
  readonly input: number
  readonly output: number
  readonly cacheRead?: number
  readonly cacheWrite?: number
  /** From one hour to another by UTC, Monday to Friday. At all other times everything costs half. */
  readonly fullPriceHours?: readonly (readonly [from: number, to: number])[]
}

/** What a model costs at a time. */
export function costAt({ fullPriceHours, ...cost }: ModelCost, time: Date): Omit<ModelCost, 'fullPriceHours'> {
  const [day, hour] = [time.getUTCDay(), time.getUTCHours()]
  const isWeekday = day > 0 && day < 6
  if (!fullPriceHours || (isWeekday && fullPriceHours.some(([from, to]) => from <= hour && hour < to))) return cost
  const { input, output, cacheRead, cacheWrite } = cost
  return {
    input: input / 2,
    output: output / 2,
    ...(cacheRead !== undefined && { cacheRead: cacheRead / 2 }),
    ...(cacheWrite !== undefined && { cacheWrite: cacheWrite / 2 }),
  }
}

/** What somebody really charges for a million tokens, before their discount. */
export interface ChargedPrice {
  readonly currency: 'USD' | 'CNY'
  readonly input: number
  readonly output: number
  readonly cacheRead?: number
  readonly cacheCreate?: number
  /** The part that the account doesn't pay. */
  readonly discount?: number
  /** Of long requests that were answered sooner. */
  readonly fastBands?: readonly FastBand[]
}

export interface FastBand {
  readonly minInputTokens: number
  readonly input?: number
  readonly output?: number
  readonly cacheRead?: number
}

export interface ModelRoute {
  readonly baseUrl: string
  readonly wireProtocol?: WireProtocol
  readonly requestPath?: string
}

/** What is known of a model, whoever says it. */
export interface ModelMetadata {
  readonly name?: string
  readonly group?: string
  readonly description?: string
  readonly sortOrder?: number
  readonly contextWindow?: number
  readonly contextWindowMax?: number
  readonly maxOutputTokens?: number
  readonly efforts?: readonly ReasoningEffort[]
  readonly defaultEffort?: ReasoningEffort | null
  readonly supportsFastMode?: boolean
  readonly supportsImageInput?: boolean
  readonly modalities?: { readonly input: readonly string[]; readonly output: readonly string[] }
  readonly mode?: string
  /** The model can't answer without reasoning. */
  readonly reasoningRequired?: boolean
  /** The context window was copied from an older generation and is not verified. */
  readonly contextWindowInherited?: boolean
}

export interface CatalogModel {
  readonly id: string
  readonly name: string
  readonly group?: string
  readonly description?: string
  readonly sortOrder?: number
  readonly contextWindow?: number
  readonly contextWindowVerified?: boolean
  readonly contextWindowMax?: number
  /** The window that the user has set; only in what windows are told of a model. */
  readonly contextLimit?: number
  readonly maxOutput?: number
  readonly efforts: readonly ReasoningEffort[]
  readonly defaultEffort?: ReasoningEffort | null
  readonly effortsUnknown?: boolean
  readonly effortDisplayNames?: Readonly<Record<string, string>>
  readonly supportsFastMode?: boolean
  readonly supportsImageInput?: boolean
  readonly modalities?: { readonly input: readonly string[]; readonly output: readonly string[] }
  readonly status?: 'alpha' | 'deprecated' | 'retired'
  readonly defaultEnabled?: boolean
  readonly newSessionDefault?: readonly AgentKind[]
  readonly availability?: 'requires_payment'
  readonly disabled?: boolean
  readonly mode?: string
  /** The model can't answer without reasoning. */
  readonly reasoningRequired?: boolean
  readonly cost?: ModelCost
  /** Set where the bill of the account says it; it holds over every list. */
  readonly charged?: ChargedPrice
  /** The wire API that the pi agent uses for this model. */
  readonly api?: string
  readonly route?: ModelRoute
  readonly discoveredMetadata?: ModelMetadata
  readonly discoveredCost?: ModelCost
  readonly userModelConfig?: UserModelConfig
  readonly nameExplicit?: boolean
  /** The preset that the runtime of this model came from. */
  readonly catalogPresetId?: string
}

/** The user's own settings for a model of a provider that the user added. */
export interface UserModelConfig {
  readonly name?: string
  readonly nameExplicit?: boolean
  readonly discoveredMetadata?: ModelMetadata
  readonly contextWindow?: number
  readonly supportsImageInput?: boolean
  /** False: the model takes no effort. */
  readonly reasoning?: boolean
  readonly reasoningEfforts?: readonly ReasoningEffort[]
  readonly reasoningDefaultEffort?: ReasoningEffort
}

export interface ProviderPreset {
  readonly id: string
  readonly name: string
  readonly nameEn?: string
  readonly nameZhTW?: string
  readonly regionHint?: 'cn' | 'global'
  /** Missing means an API key. */
  readonly auth?: { readonly method: 'apiKey' | 'none' | 'oauth' }
  /** Whose models and prices the registry knows for it. */
  readonly catalogProviderId?: string
  /** Missing where each token is paid for. */
  readonly access?: ProviderAccess
  readonly runtimes: Readonly<Partial<Record<AgentKind, PresetRuntime>>>
}

export interface PresetRuntime {
  /** May hold `{name}` placeholders that are bound from the address the user enters. */
  readonly baseUrl: string
  /** The user may type another address. */
  readonly baseUrlEditable?: boolean
  readonly wireProtocol?: WireProtocol
  readonly requestPath?: string
  readonly piCatalogProviderId?: string
  readonly catalogPresetId?: string
  readonly modelsUrl?: string
  readonly modelDiscovery?: readonly { readonly baseUrl: string; readonly modelsUrl?: string }[]
  readonly models?: readonly PresetModel[]
}

export interface PresetModel extends ModelMetadata {
  readonly id: string
  readonly route?: ModelRoute
  readonly api?: string
  readonly piApi?: string
  readonly reasoning?: boolean
  readonly reasoningEfforts?: readonly ReasoningEffort[]
  readonly reasoningDefaultEffort?: ReasoningEffort
}

/** The registry document, shipped and refreshed; its entries are looked at one by one when the catalog is merged. */
export interface ModelRegistry {
  readonly schemaVersion: number
  readonly updatedAt: string
  readonly models: readonly Readonly<Record<string, unknown>>[]
  readonly baseModels?: readonly Readonly<Record<string, unknown>>[]
  readonly localModels?: readonly Readonly<Record<string, unknown>>[]
}
