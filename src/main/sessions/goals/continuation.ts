/*
 * Builds the message that starts or continues work on a goal, from the goal's stored state and the
 * options of its session. The text closes with the two marks that goalJudge looks for in the
 * answer when no model can judge, so both sides have to use the same constants. Every call makes a
 * new clientId.
 */
import { createAppInput } from '@marnu/maker-shared/appInput'
import { authorityOf, passOn } from '@marnu/maker-shared/authority'
import { GOAL_TRIGGER, type GoalState, OWN_WORD } from '@marnu/maker-shared/goals'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { createId } from '@paralleldrive/cuid2'
import { BLOCKED_MARK, DONE_MARK } from './goalJudge'

/** The message by which a session goes on towards its goal. */
export function createGoalInput(
  { objective, lastReason, turnsUsed }: GoalState,
  createOpts: SessionCreateOptions,
): QueuedAgentInput {
  // With turnsUsed 0 the goal is introduced, from 1 on it is continued. OWN_WORD is the reason set
  // when no model judged, so it is not passed on as a judgement.
  const text = [
    turnsUsed
      ? 'Go on towards the goal that the user has set for this session:'
      : 'The user has set a goal for this session:',
    `<goal>\n${objective}\n</goal>`,
    ...(lastReason && lastReason !== OWN_WORD
      ? [`What is left, as it was judged after your last turn: ${lastReason}`]
      : []),
    `Work until it is reached, and check that it is. You are called again after each turn until then. When it is reached, say how you checked it and end with the line ${DONE_MARK}, which the user does not see. Ask the user only for what nobody else can decide or give you: then say what you need, and end with the line ${BLOCKED_MARK}.`,
  ].join('\n\n')
  return createAppInput({
    // Only the user sets goals.
    authority: passOn('app', authorityOf('user')),
    clientId: createId(),
    text,
    // The user's words.
    kept: objective,
    createOpts,
    originalSyntheticTrigger: GOAL_TRIGGER,
  })
}
