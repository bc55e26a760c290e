import type { AutoResume, InterruptingError, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { extractUsageLimitRecoveryHint } from '@marnu/maker-shared/usageLimits'
import { createId } from '@paralleldrive/cuid2'
import type { TurnOutcome } from '../contracts'
import { isInterruptedTurnError } from '../interruptedTurn'
import { MAX_RESUMES_OF_A_TURN, MAX_USAGE_LIMIT_WAIT_MS, RESUME_DELAYS_MS, USAGE_LIMIT_MARGIN_MS } from '../limits'
import type { ActiveInputTurn } from './state'

const CONTINUE_AFTER_ERROR_PROMPT =
  'Something outside this conversation interrupted you. Go on where you left off, without repeating what is done.'

const CONTINUE_AFTER_APP_EXIT_PROMPT =
  'The app was closed while you were working. Look at what is done already, then go on where you left off.'

/** When and how a turn goes on that ended like this; undefined when the user has to see to it. */
export function planResumption(
  { entry: { item }, isAnswered }: Pick<ActiveInputTurn, 'entry' | 'isAnswered'>,
  { kind, message = '', reason, error = { message, ...(reason && { reason }) } }: Partial<TurnOutcome>,
  now: number,
): AutoResume | undefined {
  if (kind !== 'error') return undefined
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

function usageLimitEnd(error: InterruptingError, now: number): number | null {
  return extractUsageLimitRecoveryHint(error, now)?.resetAtMs ?? null
}

export function afterAppExit(now: number): AutoResume {
  const error = { message: 'The app was closed before this turn had finished.', reason: 'app-exit' }
  const plan = { attempt: 1, maxAttempts: RESUME_DELAYS_MS.length, sessionTotal: 1 }
  return { kind: 'interrupted', resumeAtMs: now, ...plan, error, isErrorTold: true }
}

/** The input by which an interrupted turn goes on. */
export function createContinuation(
  createOpts: QueuedAgentInput['createOpts'],
  autoResumeInfo: AutoResume,
  now: number,
): QueuedAgentInput {
  const clientId = createId()
  const isAfterExit = autoResumeInfo.error.reason === 'app-exit'
  const text = isAfterExit ? CONTINUE_AFTER_APP_EXIT_PROMPT : CONTINUE_AFTER_ERROR_PROMPT
  const persistedContent = encodePersistedUserContent({ text })
  const createdAt = new Date(now).toISOString()
  return {
    clientId,
    text,
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: text,
      createdAt,
      persistedContent,
      agentMeta: { autoResume: true },
    },
    createOpts,
    autoResume: true,
    autoResumeInfo,
  }
}
