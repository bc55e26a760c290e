import type { AgentKind } from '@marnu/maker-shared/agentKinds'

/** One small text job, done outside of every session of an agent. */
export interface TextRequest {
  /** What the text is for, in a word or two, for the log and for the account of what was used. */
  readonly purpose: string
  readonly system: string
  readonly prompt: string
  readonly maxTokens: number
  readonly signal?: AbortSignal
  /** For each model that is asked. */
  readonly timeoutMs?: number
  /** An answer that it refuses counts as none, and the next model is asked. */
  readonly accepts?: (text: string, isWhole?: boolean) => boolean
  /**
   * Has the answer while it grows; each text replaces the one before. False: it is of no use already, and the next model is
   * asked.
   */
  readonly onText?: (text: string) => boolean
  /** Whose conversation it is about. Unless the user has chosen models, only its provider is asked. */
  readonly session?: SessionModel
}

export interface SessionModel {
  readonly agentKind: AgentKind
  readonly providerId: string | null
  readonly model: string
}

/**
 * "no_candidate": no model may be asked. "model_unavailable": the user has switched it off or hidden it, it has no key, or
 * it has refused before. "refused": the provider takes no such request with this key. "invalid_answer": it said nothing
 * that is of use.
 */
export type TextFailure =
  | 'no_candidate'
  | 'model_unavailable'
  | 'refused'
  | 'rate_limited'
  | 'invalid_answer'
  | 'timeout'
  | 'unreachable'
  | 'failed'
  | 'aborted'

export interface TextAttempt {
  readonly providerId: string
  readonly model: string
  readonly reason: TextFailure
  readonly httpStatus?: number
}

export type TextAnswer =
  | { readonly ok: true; readonly text: string; readonly providerId: string; readonly model: string }
  | { readonly ok: false; readonly reason: TextFailure; readonly attempts: readonly TextAttempt[] }

export type RequestText = (request: TextRequest) => Promise<TextAnswer>

/** What one request has used, also when its answer was of no use. */
export interface UsedTokens {
  readonly purpose: string
  readonly agentKind: AgentKind
  readonly providerId: string
  readonly model: string
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens: number
  readonly cacheCreateTokens: number
}
