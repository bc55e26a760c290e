import { passOn, type TurnRights } from '@marnu/maker-shared/authority'
import { CONTEXT_OVERFLOW_REASON, hasOutgrownModel } from '@marnu/maker-shared/contextOverflow'
import type { AutoResume, InterruptingError, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { extractUsageLimitRecoveryHint } from '@marnu/maker-shared/usageLimits'
import { createId } from '@paralleldrive/cuid2'
import type { TurnOutcome } from '../contracts'
import { isInterruptedTurnError } from '../interruptedTurn'
import { MAX_RESUMES_OF_A_TURN, MAX_USAGE_LIMIT_WAIT_MS, RESUME_DELAYS_MS, USAGE_LIMIT_MARGIN_MS } from '../limits'
import { isAgentCommand } from './agentMessage'
import type { ActiveInputTurn } from './state'

const LOOK_FIRST = 'Where it is open how a step ended, look before you do it again.'

const CONTINUE_AFTER_ERROR_PROMPT = `Something outside this conversation interrupted you. Go on where you left off, without repeating what is done. ${LOOK_FIRST}`

const CONTINUE_AFTER_APP_EXIT_PROMPT =
  'The app was closed while you were working. Look at what is done already, then go on where you left off.'

const CONTINUE_AFTER_OVERFLOW_PROMPT =
  'The conversation no longer fitted your context while you were working, so this is a new one. Go on where you left off, without repeating what is done. Where the account leaves open how a step ended, look before you do it again.'

/** When and how a turn goes on that ended like this; undefined when the user has to see to it. */
export function planResumption(
  { entry: { item }, isAnswered }: Pick<ActiveInputTurn, 'entry' | 'isAnswered'>,
  outcome: Partial<TurnOutcome>,
  now: number,
): AutoResume | undefined {
  if (outcome.kind !== 'error') return undefined
  const error = errorOf(outcome)
  const before = item.autoResumeInfo
  const attempt = isAnswered ? 1 : (before?.attempt ?? 0) + 1
  const sessionTotal = (before?.sessionTotal ?? 0) + 1
  const delay = RESUME_DELAYS_MS[attempt - 1]
  if (delay === undefined || sessionTotal > MAX_RESUMES_OF_A_TURN) return undefined
  const plan = { attempt, maxAttempts: RESUME_DELAYS_MS.length, sessionTotal, error }
  if (isInterruptedTurnError(error)) return { kind: 'interrupted', resumeAtMs: now + delay, ...plan }
  const resetAtMs = usageLimitEnd(error, now)
  if (resetAtMs === null || resetAtMs > now + MAX_USAGE_LIMIT_WAIT_MS) return undefined
  return { kind: 'usage-limit', resumeAtMs: resetAtMs + USAGE_LIMIT_MARGIN_MS, ...plan }
}

const errorOf = ({ message = '', reason, error = { message, ...(reason && { reason }) } }: Partial<TurnOutcome>) =>
  error

/** Once, and only while nothing can have been done about the input: then it goes to a new conversation. */
export function canRepeatAfresh(turn: ActiveInputTurn, outcome: Partial<TurnOutcome>): boolean {
  const { item } = turn.entry
  const isFirst = !item.needsFreshContext && !item.autoResume && !turn.steered.length
  return isFirst && hasOutgrown(outcome) && !hasBegunWork(turn) && !isAgentCommand(item)
}

/** The turn's work goes on in a new conversation. What is done must not be done again. */
export const goesOnAfresh = (turn: ActiveInputTurn, outcome: Partial<TurnOutcome>): boolean =>
  hasOutgrown(outcome) && hasBegunWork(turn)

const hasOutgrown = (outcome: Partial<TurnOutcome>) => outcome.kind === 'error' && hasOutgrownModel(errorOf(outcome))

const hasBegunWork = ({ isAnswered, entry }: ActiveInputTurn) => isAnswered || entry.mayHaveArrived === true

function usageLimitEnd(error: InterruptingError, now: number): number | null {
  return extractUsageLimitRecoveryHint(error, now)?.resetAtMs ?? null
}

export const afterAppExit = (now: number): AutoResume =>
  atOnce(now, { message: 'The app was closed before this turn had finished.', reason: 'app-exit' })

export const afterOverflow = (now: number): AutoResume =>
  atOnce(now, { message: 'The conversation was too long for the model.', reason: CONTEXT_OVERFLOW_REASON })

/** The conversation tells of the error already. */
function atOnce(now: number, error: InterruptingError): AutoResume {
  const plan = { attempt: 1, maxAttempts: RESUME_DELAYS_MS.length, sessionTotal: 1 }
  return { kind: 'interrupted', resumeAtMs: now, ...plan, error, isErrorTold: true }
}

const PROMPTS: Readonly<Record<string, string>> = {
  'app-exit': CONTINUE_AFTER_APP_EXIT_PROMPT,
  [CONTEXT_OVERFLOW_REASON]: CONTINUE_AFTER_OVERFLOW_PROMPT,
}

/** What goes on. A guest can stop it as he could before. It ends when he leaves, or when its device is shut out. */
export type Interrupted = Pick<QueuedAgentInput, 'createOpts' | 'sharedTaskAuthor' | 'sourceDevice'>

/** The input by which an interrupted turn goes on. */
export function createContinuation(
  { createOpts, sharedTaskAuthor, sourceDevice }: Interrupted,
  autoResumeInfo: AutoResume,
  rights: TurnRights,
  now: number,
): QueuedAgentInput {
  const clientId = createId()
  const { reason = '' } = autoResumeInfo.error
  const text = PROMPTS[reason] ?? CONTINUE_AFTER_ERROR_PROMPT
  // The conversation has a line of its own for that.
  const synthetic = reason === CONTEXT_OVERFLOW_REASON && { originalSyntheticTrigger: reason }
  const persistedContent = encodePersistedUserContent({ text })
  const createdAt = new Date(now).toISOString()
  return {
    authority: passOn('app', rights),
    clientId,
    text,
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: text,
      createdAt,
      persistedContent,
      agentMeta: { autoResume: true, ...synthetic },
    },
    createOpts,
    ...(sharedTaskAuthor && { sharedTaskAuthor }),
    ...(sourceDevice && { sourceDevice }),
    ...synthetic,
    autoResume: true,
    autoResumeInfo,
  }
}
