import type { AgentKind } from '../agentKinds'
import type {
  AuthStrategy,
  CatalogModel,
  ModelCost,
  ModelRoute,
  ProviderAccess,
  ProviderAuth,
  ProviderPreset,
  ProviderRouting,
  ProviderSource,
  SharedBy,
  UserModelConfig,
  WireProtocol,
} from '../modelCatalog'
import type { DataOwnerPushStamp } from '../owner'
import { forDevices, push, request } from './define'

/** A provider as windows and linked devices see it. It never holds a key. */
export interface ProviderView {
  readonly id: string
  readonly name: string
  readonly source: ProviderSource
  readonly agents: readonly AgentKind[]
  /** The provider has working credentials. */
  readonly connected: boolean
  /** The user has switched it off. */
  readonly suspended: boolean
  /** At the last request the provider didn't take its key or login. */
  readonly loginRefused?: boolean
  /** What the last request came back with, until one succeeds. */
  readonly problem?: UpstreamProblem
  readonly auth: ProviderAuth
  readonly sharedBy?: SharedBy
  readonly access?: ProviderAccess
  /** Whose subscription it is, where the agent's own program tells it. */
  readonly subscriptionAccount?: SubscriptionAccount
  /** The user can also sign in with a code, on any device. */
  readonly hasCodeLogin?: boolean
  readonly models: Readonly<Partial<Record<AgentKind, readonly CatalogModel[]>>>
  readonly routing: Readonly<Partial<Record<AgentKind, Partial<ProviderRouting>>>>
  /** The account's other computers may use it, by way of this one. */
  readonly remoteInvocationEnabled?: boolean
  readonly sortOrder?: number
}

/** A provider can't do its work at the moment. */
export interface UpstreamProblem {
  /** Whose request it was. */
  readonly agent: AgentKind
  readonly code: 'quota' | 'rate-limit' | 'overloaded' | 'server-error'
  /** It may pass by itself. */
  readonly retryable: boolean
  readonly status: number
  /** In the provider's own words. */
  readonly detail: string
  readonly errorType?: string | undefined
}

export interface SubscriptionAccount {
  readonly email?: string
  readonly plan?: string
}

/** "code": typed into a page that may be open on any device. */
export const LOGIN_MODES = ['browser', 'code'] as const
export type LoginMode = (typeof LOGIN_MODES)[number]

/** Where the user signs in. */
export interface LoginPage {
  readonly address: string
  /** What the page asks for. */
  readonly userCode?: string
}

export type ProviderLoginResult =
  { readonly ok: true } | { readonly ok: false; readonly reason: 'cancelled' | 'failed'; readonly detail?: string }

export interface ProviderList extends DataOwnerPushStamp {
  readonly providers: readonly ProviderView[]
  readonly modelVisibilityOverrides?: Readonly<Record<string, boolean>>
}

/** A model of a provider that the user added, for one agent. */
export interface CustomProviderModel extends UserModelConfig {
  readonly id: string
  readonly name: string
  readonly contextWindowMax?: number
  /** What the provider itself asks for it. */
  readonly discoveredCost?: ModelCost
  readonly mode?: string
  readonly modalities?: { readonly input: readonly string[]; readonly output: readonly string[] }
  readonly api?: string
  readonly piApi?: string
  readonly defaultEnabled?: boolean
  readonly route?: ModelRoute
}

export interface CustomProviderRuntime {
  readonly baseUrl: string
  readonly wireProtocol?: WireProtocol
  readonly requestPath?: string
  readonly modelsUrl?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly headersState?: 'configured' | 'unknown'
  readonly piCatalogProviderId?: string
  readonly catalogPresetId?: string
  readonly supportsImageGeneration?: boolean
  readonly models: readonly CustomProviderModel[]
}

/** A provider that the user configures, as it is stored and edited. */
export interface CustomProviderConfig {
  readonly id: string
  readonly name: string
  readonly auth?: { readonly method: 'apiKey' | 'none' | 'oauth' }
  readonly runtimes: Readonly<Partial<Record<AgentKind, CustomProviderRuntime>>>
}

/** What a save carries beside the configuration: new keys by agent. An absent key keeps the stored one. */
export interface CustomProviderSave {
  readonly provider: CustomProviderConfig
  readonly apiKeys?: Readonly<Partial<Record<AgentKind, string>>>
}

export interface CustomProviderSaved {
  readonly ok: true
  readonly id: string
}

/** Enough of a provider to try it or to ask for its models before it is saved. */
export interface ProviderProbe {
  /** A stored provider whose key and headers are used where none are given. */
  readonly providerId?: string
  readonly agent: AgentKind
  readonly baseUrl: string
  readonly wireProtocol?: WireProtocol
  readonly requestPath?: string
  readonly modelsUrl?: string
  readonly authStrategy?: AuthStrategy
  readonly apiKey?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly modelId?: string
  /** Only looks whether anybody is there: silence is no fault. */
  readonly isScan?: boolean
}

/** Why a provider can't be reached or refuses; each has a text of its own in the pages. */
export type ProviderProbeCode =
  | 'AUTH_INVALID'
  | 'ADDRESS_INVALID'
  | 'UNREACHABLE'
  | 'TIMEOUT'
  | 'NOT_FOUND'
  | 'MODEL_NOT_FOUND'
  | 'RATE_LIMITED'
  | 'SERVER_ERROR'
  | 'INVALID_RESPONSE'
  | 'UNKNOWN'

export type ProviderProbeResult =
  | { readonly ok: true; readonly latencyMs: number }
  | { readonly ok: false; readonly code: ProviderProbeCode; readonly status?: number; readonly detail?: string }

export type ProviderModelsResult =
  | { readonly ok: true; readonly models: readonly CustomProviderModel[] }
  | { readonly ok: false; readonly code: ProviderProbeCode; readonly status?: number; readonly detail?: string }

/** What an import would change. The user confirms exactly this. */
export interface ProviderImportPreview {
  readonly previewId: string
  readonly action: 'create' | 'update' | 'replace-key'
  readonly providerId: string
  /** Of the provider that is made or changed. */
  readonly name: string
  /** Its present key gives way. */
  readonly replacesKey: boolean
  /** The ends of the keys, by which the user can tell them. */
  readonly keyEnds: readonly string[]
  /** Everywhere the keys are sent to. */
  readonly addresses: readonly string[]
  readonly headerNames: readonly string[]
  readonly agents: readonly AgentKind[]
  /** Providers of the user with the same addresses, whose keys the import could replace instead. */
  readonly targets: readonly { readonly id: string; readonly name: string }[]
  /** Whether it could also be a new provider. */
  readonly canCreate: boolean
}

export interface LocalCliRow {
  readonly cli: 'claude-cli' | 'codex-cli'
  readonly providerId: string
  readonly installed: boolean
  readonly loggedIn: boolean
  readonly sharedWithMarnu: boolean
}

/**
 * "order": the others only while the provider's limit is reached. All else chooses for each session: "round" in turn,
 * "weight" by chance, "least" whoever has least to do.
 */
export const PROVIDER_GROUP_STRATEGIES = ['order', 'round', 'weight', 'least'] as const
export const MAX_PROVIDER_WEIGHT = 10

/** Providers with the same models that serve a provider's sessions beside it. */
export interface ProviderGroup {
  readonly strategy: (typeof PROVIDER_GROUP_STRATEGIES)[number]
  /** In the order in which they step in. Those of other computers are named by `deviceMemberKey`. */
  readonly members: readonly string[]
  /** How many parts of the sessions each gets by "weight", the provider itself included. Whoever is missing gets one. */
  readonly weights?: Readonly<Record<string, number>>
}

export interface ProviderGroups {
  /** By the provider that the sessions name. */
  readonly groups: Readonly<Record<string, ProviderGroup>>
  /** Until when a provider is passed over because a limit of it is reached, in milliseconds. */
  readonly cooling: Readonly<Record<string, number>>
  /** The same for those on other computers that have failed to answer. */
  readonly failing: Readonly<Record<string, number>>
  /** How many sessions each has served in the last minutes. */
  readonly sessions: Readonly<Record<string, number>>
}

/** A computer of the account with the providers that others may use. */
export interface LendingComputer {
  readonly deviceId: string
  readonly name: string
  readonly lastSeenAt: number | null
  /** Why nobody there can be asked: it is off, it lets nobody in, or it has not answered. */
  readonly away?: 'offline' | 'closed' | 'silent'
  /** As they were last seen. */
  readonly providers: readonly ProviderView[]
}

export type ProviderGroupCommand =
  | { readonly action: 'list' }
  /** A group without members is none. */
  | { readonly action: 'set'; readonly providerId: string; readonly group: ProviderGroup }

export interface ModelContextTarget {
  readonly agent: AgentKind
  readonly providerId: string
  readonly modelId: string
}

/** Model providers, their models and what the user may set about them. */
export const providerChannels = {
  maker: {
    listProviders: request<(options?: { capabilities?: readonly string[] }) => ProviderList>(
      'maker:provider:list',
      forDevices,
    ),
    onProvidersChanged: push('maker:provider:changed', { topics: ['sessions'] }),
    listProviderPresets: request<() => readonly ProviderPreset[]>('maker:provider:list-presets'),
    getCustomProvider: request<(providerId: string) => CustomProviderConfig | null>('maker:provider:get-custom'),
    saveCustomProvider: request<(save: CustomProviderSave) => CustomProviderSaved>('maker:provider:save-custom'),
    disconnectCustomProvider: request<(providerId: string, ownerScope?: DataOwnerPushStamp) => { ok: true }>(
      'maker:provider:disconnect-custom',
    ),
    storeBuiltinApiKey: request<(providerId: string, key: string) => { ok: true }>('maker:provider:store-builtin-key'),
    removeBuiltinApiKey:
      request<(providerId: string, ownerScope?: DataOwnerPushStamp) => { ok: true }>('builtin-api-key-remove'),
    /** Signs in with the agent's own program, which opens the browser; answers when that has ended. Windows share it. */
    providerOAuthLogin:
      request<(providerId: string, mode?: LoginMode) => ProviderLoginResult>('maker:provider:oauth-login'),
    /** It ends when no other window waits for it. */
    cancelProviderOAuthLogin: request<(providerId: string) => void>('maker:provider:cancel-oauth-login'),
    /** Signs out of the program, too. */
    providerOAuthLogout:
      request<(providerId: string, ownerScope?: DataOwnerPushStamp) => { ok: true }>('maker:provider:oauth-logout'),
    onProviderLoginPage: push<LoginPage & { readonly providerId: string }>('maker:provider:login-page'),
    setProviderSuspended: request<(providerId: string, suspended: boolean) => void>('maker:provider:set-suspended'),
    /** Bars models from every agent, or lets them in again. */
    setModelsDisabled: request<(providerId: string, modelIds: readonly string[], disabled: boolean) => void>(
      'maker:provider:set-models-disabled',
    ),
    /** What a provider that ships is called here; without a name as it was. */
    setProviderPresentation: request<(presentation: { readonly providerId: string; readonly name?: string }) => void>(
      'maker:provider:set-presentation',
    ),
    probeProvider: request<(probe: ProviderProbe) => ProviderProbeResult>('maker:provider:probe'),
    fetchProviderModels: request<(probe: ProviderProbe) => ProviderModelsResult>('maker:provider:fetch-models'),
    refreshProviderModels: request<(providerId: string) => { ok: true }>('maker:provider:refresh-models'),
    scanLocalClis: request<() => readonly LocalCliRow[]>('maker:provider:scan-local-clis'),
    syncModelVisibility: request<
      (
        owner: DataOwnerPushStamp,
        overrides: Readonly<Record<string, boolean>>,
        options: { followCatalogKeys?: readonly string[]; pending?: boolean; fallback?: boolean },
      ) => void
    >('maker:provider:sync-model-visibility'),
    getModelContextLimit: request<
      (target: ModelContextTarget) => {
        limit: number | null
        window: number | null
      }
    >('maker:provider:get-context-limit'),
    setModelContextLimit: request<
      (
        target: ModelContextTarget & {
          /** The same model under the other agents of the provider. */
          relatedTargets?: readonly ModelContextTarget[]
        },
        limit: number | null,
      ) => void
    >('maker:provider:set-context-limit'),
  },
  providerGroup: {
    command: request<(command: ProviderGroupCommand) => ProviderGroups>('provider-group:command'),
    /** The account's other computers, as they were last seen. `isAnew`: all of them are asked before. */
    listComputers: request<(isAnew?: boolean) => readonly LendingComputer[]>('provider-group:list-computers'),
    /** Lets the account's other computers use a provider of this one. */
    setLent: request<(providerId: string, isLent: boolean) => void>('provider-group:set-lent'),
    onChanged: push('provider-group:changed'),
  },
  providerImport: {
    /**
     * Reads a link or a pasted configuration; nothing is stored. `target`: a provider whose keys it is to replace, or null for
     * a new one.
     */
    preview: request<(text: string, target?: string | null) => ProviderImportPreview>('provider-import:preview'),
    /** Tries the previewed keys at the previewed address. */
    test: request<(previewId: string) => ProviderProbeResult>('provider-import:test'),
    confirm: request<(previewId: string) => { readonly id: string; readonly name: string }>('provider-import:confirm'),
  },
}
