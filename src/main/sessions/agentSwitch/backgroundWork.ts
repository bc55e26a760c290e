import { randomUUID } from 'node:crypto'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { AGENT_NAMES } from './agentNames'
import type { AgentSwitchOptions } from './types'

export interface BackgroundQuestion {
  readonly sessionId: string
  /** The input that waits for the answer. */
  readonly inputClientId: string
  readonly from: AgentKind
  readonly to: AgentKind
}

type Answer = 'end' | 'keep' | 'withdrawn'

/** Commands and subagents end with their agent: whether they may is the user's decision. */
export async function askToEndBackgroundWork(
  { questions, coordinator, text }: Pick<AgentSwitchOptions, 'questions' | 'coordinator' | 'text'>,
  { sessionId, inputClientId, from, to }: BackgroundQuestion,
): Promise<Answer> {
  const requestId = randomUUID()
  const names = { from: AGENT_NAMES[from], to: AGENT_NAMES[to] }
  const question = text('composer.agentSwitch.backgroundWork', names)
  const end = text('composer.agentSwitch.endWork', names)
  const keep = text('composer.agentSwitch.keepWork', names)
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
    if (isWithdrawn) return 'withdrawn'
    return decision.kind === 'ask_user_question' && decision.answers[question] === end ? 'end' : 'keep'
  } finally {
    stopWatching()
  }
}
