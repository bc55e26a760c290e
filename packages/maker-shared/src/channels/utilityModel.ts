import type { AgentKind } from '../agentKinds'
import { forDevices, request } from './define'
import type { CustomizableSettings } from './settings'

/** In the place of a model: a small one of the provider that the session uses anyway. */
export const SESSION_PROVIDER_MODEL = 'session-provider'

export interface AuxiliaryModelSettings {
  /** Asked in this order, each when those before it gave no answer. Without any the app asks no model by itself. */
  readonly models: readonly string[]
  /** Pictures in requests to a model that sees none are described by another one of its provider, which costs tokens. */
  readonly describesImages: boolean
}

export interface AuxiliaryModelOption {
  /** What `models` holds. */
  readonly id: string
  readonly label: string
}

export interface AuxiliaryModelState extends CustomizableSettings<AuxiliaryModelSettings> {
  readonly options: readonly AuxiliaryModelOption[]
  /** The name of the one that would be asked now, for what belongs to no session; null: nobody can be. */
  readonly next: string | null
}

/**
 * "kept": the user has named the session meanwhile. "no-model": there is none that may be asked. "failed": none has given
 * a title.
 */
export type RenewedTitle =
  { readonly title: string } | { readonly title: null; readonly reason: 'kept' | 'no-model' | 'failed' }

/** A turn that came to its end, after which the user may want to say something. */
export interface PredictionCompletion {
  readonly sessionId: string
  readonly agentKind: AgentKind
  /** When the turn ended. */
  readonly completionRevision: number
  readonly workingDir: string
}

/** The small model that the app asks for its own texts, and titles. */
export const utilityModelChannels = {
  auxiliaryModels: {
    get: request<() => AuxiliaryModelState>('auxiliary-model-settings:get'),
    set: request<(patch: Partial<AuxiliaryModelSettings>) => AuxiliaryModelState>('auxiliary-model-settings:set'),
  },
  maker: {
    /** Makes a title of the whole conversation. */
    renewTitle: request<(sessionId: string) => RenewedTitle>('maker:renew-title', forDevices),
    /** Where the conversation stands, in a sentence; null when nobody can say. It is made once after each turn at most. */
    summarizeSession: request<(sessionId: string) => string | null>('maker:summarize-session', forDevices),
    /** What the user may say next; null when there is no telling. */
    predictPrompt: request<(completion: PredictionCompletion) => string | null>('maker:predict-prompt', forDevices),
  },
}
