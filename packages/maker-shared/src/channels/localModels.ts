import { push, request } from './define'

/** Programs that the app can install, and that fetch models for it. */
export const FETCHING_RUNTIMES = ['ollama', 'llama-cpp'] as const
export type FetchingRuntimeKind = (typeof FETCHING_RUNTIMES)[number]

/** The programs that run models on this computer, each with the provider that the app keeps for it. */
export const LOCAL_RUNTIMES = [...FETCHING_RUNTIMES, 'lmstudio'] as const
export type LocalRuntimeKind = (typeof LOCAL_RUNTIMES)[number]

export const isFetchingRuntime = (kind: LocalRuntimeKind): kind is FetchingRuntimeKind =>
  FETCHING_RUNTIMES.some((one) => one === kind)

export const MANAGED_PROVIDER_IDS: Readonly<Record<LocalRuntimeKind, string>> = {
  ollama: 'marnu-ollama',
  'llama-cpp': 'marnu-llama-cpp',
  lmstudio: 'marnu-lmstudio',
}

export const runtimeOfProvider = (providerId: string): LocalRuntimeKind | undefined =>
  LOCAL_RUNTIMES.find((kind) => MANAGED_PROVIDER_IDS[kind] === providerId)

export interface LocalModel {
  /** By which the runtime and its provider know it. */
  readonly id: string
  /** For people. */
  readonly name: string
  readonly sizeBytes: number
  /** It lies in memory, ready to answer. */
  readonly isLoaded: boolean
  /** It forgets what agents tell it: the runtime gives it too little context. */
  readonly hasShortContext?: boolean
}

export type LocalRuntimeProblem =
  /** Something else answers at its port. */
  | 'port-conflict'
  | 'unsupported'
  /** The official list has no program for this computer whose bytes could be checked. */
  | 'release-unavailable'
  | 'install-failed'
  | 'start-failed'
  | 'stop-failed'
  | 'load-failed'
  | 'remove-failed'

export interface LocalRuntimeStatus {
  /** "absent": not installed. "stopped": installed, and started when a session needs it. */
  readonly kind: 'absent' | 'stopped' | 'starting' | 'ready'
  readonly version?: string
  /** The app has started it, and ends it. */
  readonly isOurs: boolean
  /** From 0 to 100 while it is being installed. */
  readonly installPercent?: number
  readonly problem?: { readonly code: LocalRuntimeProblem; readonly detail?: string }
  readonly models: readonly LocalModel[]
}

export type PullPhase =
  'starting' | 'manifest' | 'downloading' | 'verifying' | 'writing' | 'paused' | 'cancelled' | 'error'

/** A download of a model, known by its runtime and the name of the model. */
export interface LocalModelPull {
  readonly runtime: FetchingRuntimeKind
  readonly name: string
  readonly phase: PullPhase
  readonly completed: number
  /** 0 until it is known. */
  readonly total: number
  readonly percent: number
  readonly bytesPerSecond?: number
  readonly error?: string
}

/** A model that works well with agents. */
export interface SuggestedModel {
  readonly runtime: FetchingRuntimeKind
  /** What to pull. */
  readonly reference: string
  readonly name: string
  readonly sizeBytes: number
  /** There is enough memory for it. */
  readonly fits: boolean
  /** The best of those that fit. */
  readonly isRecommended: boolean
}

export interface LocalModelState {
  readonly runtimes: Readonly<Record<LocalRuntimeKind, LocalRuntimeStatus>>
  readonly pulls: readonly LocalModelPull[]
  readonly suggestions: readonly SuggestedModel[]
}

/** Models that run on this computer. Every request that changes something is followed by the push. */
export const localModelChannels = {
  maker: {
    /** Looks afresh: the runtimes are also started and used by others. */
    localModelStatus: request<() => LocalModelState>('maker:local-models:status'),
    onLocalModelStatus: push<LocalModelState>('maker:local-models:changed'),
    /** Fetches a model, or goes on with a paused download. Answers once it has begun. */
    localModelPull: request<(runtime: FetchingRuntimeKind, name: string) => void>('maker:local-models:pull'),
    localModelAbort:
      request<(action: 'pause' | 'cancel', runtime: FetchingRuntimeKind, name: string) => void>(
        'maker:local-models:abort',
      ),
    /** Gives up a download that doesn't run, with what had come. */
    localModelDiscardPaused:
      request<(runtime: FetchingRuntimeKind, name: string) => void>('maker:local-models:discard'),
    localModelRemove: request<(runtime: FetchingRuntimeKind, modelId: string) => void>('maker:local-models:remove'),
    /** Takes a model into memory, or out of it. */
    localModelLoad:
      request<(runtime: LocalRuntimeKind, modelId: string, isLoaded: boolean) => void>('maker:local-models:load'),
    localRuntimeInstall: request<(runtime: FetchingRuntimeKind) => void>('maker:local-models:install'),
    localRuntimeCancelInstall: request<(runtime: FetchingRuntimeKind) => void>('maker:local-models:cancel-install'),
    localRuntimeStart: request<(runtime: LocalRuntimeKind) => void>('maker:local-models:start'),
    localRuntimeStop: request<(runtime: LocalRuntimeKind) => void>('maker:local-models:stop'),
    /** Lets agents use the installed models; from then on the provider follows them. */
    localRuntimeConnect: request<(runtime: LocalRuntimeKind) => void>('maker:local-models:connect'),
  },
}
