/** "blocked": a turn failed. "complete" and "exhausted": it is over, reached or at one of its limits. */
export type GoalStatus = 'active' | 'paused' | 'blocked' | 'complete' | 'exhausted'

/** What a session works towards by itself, turn after turn. */
export interface GoalState {
  readonly sessionId: string
  readonly objective: string
  readonly status: GoalStatus
  readonly budgetTokens: number | null
  readonly maxTurns: number | null
  /** So many turns in a row without progress end it. */
  readonly noProgressLimit: number | null
  readonly turnsUsed: number
  readonly tokensUsed: number
  readonly noProgressStreak: number
  /** Of the last change of its status. */
  readonly lastReason: string | null
  readonly startedAt: number
  readonly updatedAt: number
}

export interface GoalLimits {
  readonly maxTurns?: number | null
  readonly budgetTokens?: number | null
  readonly noProgressLimit?: number | null
}

export type GoalPatch = GoalLimits & { readonly objective?: string }

/** The `lastReason` where the agent itself has said how far it is, since no other model could judge. */
export const OWN_WORD = 'No other model could judge: the agent itself says how far it is.'

/** Marks the messages by which the app lets a session go on. */
export const GOAL_TRIGGER = 'goal'
