/*
 * Puts a question with two options to the user and turns the reply into an Answer. While it waits,
 * a watcher on the coordinator's projections checks that the session's active input is still the
 * one given; once it isn't, the question is dismissed and the answer is 'withdrawn'.
 */
import { randomUUID } from 'node:crypto'
import type { InputCoordinator } from '../../engine'
import type { AgentSwitchOptions } from './types'

export interface BackgroundQuestion {
  readonly sessionId: string
  /** The input that waits for the answer. */
  readonly inputClientId: string
  readonly question: string
  readonly end: string
  readonly keep: string
}

type Answer = 'end' | 'keep' | 'withdrawn'

/** Commands and subagents end with their agent: whether they may is the user's decision. */
export async function askToEndBackgroundWork(
  {
    questions,
    coordinator,
  }: Pick<AgentSwitchOptions, 'questions'> & { readonly coordinator: Pick<InputCoordinator, 'onProjection'> },
  { sessionId, inputClientId, question, end, keep }: BackgroundQuestion,
): Promise<Answer> {
  const requestId = randomUUID()
  let isWithdrawn = false
  const stopWatching = coordinator.onProjection((projection) => {
    if (projection.sessionId !== sessionId || projection.activeClientId === inputClientId) return
    isWithdrawn = true
    questions.dismiss(sessionId, requestId, 'session_aborted')
  })
  try {
    const decision = await questions.ask(sessionId, {
      kind: 'ask_user_question',
      requestId,
      questions: [{ question, options: [{ label: end }, { label: keep }] }],
    })
    // Must come before the decision is read: a dismissed question would otherwise pass for 'end'
    // or 'keep'.
    if (isWithdrawn) return 'withdrawn'
    return decision.kind === 'ask_user_question' && decision.answers[question] === end ? 'end' : 'keep'
  } finally {
    // Runs too when the question fails, so the watcher doesn't outlive it.
    stopWatching()
  }
}
