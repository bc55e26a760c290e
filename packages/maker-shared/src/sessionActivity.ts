import type { InteractionRequest } from './interactions'

/**
 * What a list shows of a session. "waiting": it goes on by itself, once a limit has ended, say. "error" and "completed": so
 * it came to an end that nobody has seen. "background": only beside the turns something goes on.
 */
export const SESSION_PHASES = ['needs-interaction', 'running', 'waiting', 'error', 'completed', 'background'] as const
export type SessionPhase = (typeof SESSION_PHASES)[number]

export type UnseenEnd = Extract<SessionPhase, 'error' | 'completed'>

/** What one session does now, wherever it lives. */
export interface SessionActivity {
  readonly sessionId: string
  /** "idle": there is nothing to show of it any more. */
  readonly phase: SessionPhase | 'idle'
  /** To end its agent now would cut something off. */
  readonly isAtWork: boolean
  /** What it asks the user. */
  readonly interactionKind?: InteractionRequest['kind']
  /** For linked devices that have no words of their own for the phase. */
  readonly currentActionSummary: string | null
}

/** It waits for an answer, has failed or is done, and nobody has seen it. */
export const wantsUser = (phase: SessionActivity['phase'] | undefined): boolean =>
  phase === 'needs-interaction' || phase === 'error' || phase === 'completed'
