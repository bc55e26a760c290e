/*
 * Keeps the last plan that was noted and puts it before the user once. Taking the plan out and
 * asking are separate: begin answers at once whether there is a plan, while the question runs on
 * by itself. The decision then either sends a text to Codex or finishes the turn.
 */
import type { PendingInteractions } from '../shared/pendingInteractions'
import type { AgentTurns } from '../shared/turns'
import type { CodexInput } from './thread'

export interface PlanReviewOptions {
  readonly turns: AgentTurns<CodexInput>
  readonly interactions: PendingInteractions
  readonly send: (text: string) => void
  readonly leavePlanMode: () => void
}

/** Codex ends a turn with its plan. The user decides what comes of it before the turn is over. */
export class PlanReview {
  readonly #options: PlanReviewOptions
  #plan: { readonly id: string; readonly text: string } | undefined

  constructor(options: PlanReviewOptions) {
    this.#options = options
  }

  note(id: string, text: string): void {
    // A blank text also wipes an earlier plan, so that begin then returns false.
    this.#plan = text.trim() ? { id, text } : undefined
  }

  /** False when there is nothing to decide on. */
  begin(): boolean {
    const plan = this.#plan
    // Taken out before asking: a second begin doesn't ask about the same plan again.
    this.#plan = undefined
    if (!plan) return false
    void this.#ask(plan.id, plan.text)
    return true
  }

  async #ask(requestId: string, plan: string): Promise<void> {
    const { turns, interactions, send, leavePlanMode } = this.#options
    const turn = turns.current
    const asked = interactions.ask({ kind: 'plan_review', requestId, plan, planFilePath: '' })
    turns.awaitModel()
    const decision = await asked
    // Another turn may have begun while the user was thinking. The decision then concerns nobody
    // and is dropped.
    if (!turn || turns.current !== turn) return
    const review = decision.kind === 'plan_review' ? decision : undefined
    if (turn.isCancelled) turns.finish(turn)
    else if (review?.behavior === 'allow') {
      leavePlanMode()
      send('Implement the plan.')
    } else if (review?.reason && !review.dismissed) send(review.reason)
    else turns.finish(turn)
  }
}
