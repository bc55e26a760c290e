import { GOAL_TRIGGER, type GoalState } from '@marnu/maker-shared/goals'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { createId } from '@paralleldrive/cuid2'
import { DONE_MARK } from './judge'

/** The message by which a session goes on towards its goal. */
export function createGoalInput(
  { objective, lastReason, turnsUsed }: GoalState,
  createOpts: SessionCreateOptions,
): QueuedAgentInput {
  const clientId = createId()
  const text = [
    turnsUsed
      ? 'Go on towards the goal that the user has set for this session:'
      : 'The user has set a goal for this session:',
    `<goal>\n${objective}\n</goal>`,
    ...(lastReason ? [`What is left, as it was judged after your last turn: ${lastReason}`] : []),
    `Work until it is reached, and check that it is. You are called again after each turn until then. When it is reached, say how you checked it and end with the word ${DONE_MARK}. Ask the user only for what nobody else can decide.`,
  ].join('\n\n')
  // The conversation keeps the user's words.
  const persistedContent = encodePersistedUserContent({ text: objective })
  const createdAt = new Date().toISOString()
  return {
    clientId,
    text,
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: objective,
      createdAt,
      persistedContent,
      agentMeta: { originalSyntheticTrigger: GOAL_TRIGGER },
    },
    createOpts,
    originalSyntheticTrigger: GOAL_TRIGGER,
  }
}
