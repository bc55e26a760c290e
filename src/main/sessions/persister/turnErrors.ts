import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** An error as it may be stored and shown: agents quote requests, and requests hold keys. */
export function redactTurnError(data: AgentErrorData): AgentErrorData {
  return {
    ...data,
    message: redactSensitiveText(data.message),
    ...(data.sdkError && { sdkError: redactSensitiveText(data.sdkError) }),
  }
}

export function turnErrorContent({
  message,
  reason,
  sdkError,
  resetAtMs,
  toolLoop,
  isTerminal = true,
}: AgentErrorData): string {
  return JSON.stringify({
    message,
    ...(reason && { reason }),
    ...(sdkError && { sdkError }),
    ...(resetAtMs && { resetAtMs }),
    ...(toolLoop && { toolLoop }),
    isTerminal,
  })
}

/** Reasons that say of themselves that the turn only has to go on. */
const PASSING_REASONS = new Set(['upstream-overload', 'empty-response'])
const PASSING_STATUSES = new Set([502, 503, 504, 529])
const LASTING_SDK_ERRORS = new Set([
  'authentication_failed',
  'authentication_error',
  'billing_error',
  'rate_limit',
  'invalid_request',
  'permission_error',
  'insufficient_quota',
  'context_length_exceeded',
])
const PASSING_MESSAGE =
  /overloaded|socket hang up|ECONNRESET|ETIMEDOUT|ECONNREFUSED|ENETUNREACH|EAI_AGAIN|fetch failed|network error|connection (?:reset|closed|error)|stream (?:ended|closed|disconnected)|terminated early/i

/** The failure may pass by itself: a connection that broke off, a model that is overloaded. The first rule decides. */
export function isResumableError({ message, reason, sdkError, errorStatus = 0 }: AgentErrorData): boolean {
  if (reason) return PASSING_REASONS.has(reason)
  if ((errorStatus >= 400 && errorStatus < 500) || (sdkError && LASTING_SDK_ERRORS.has(sdkError))) return false
  return PASSING_STATUSES.has(errorStatus) || PASSING_MESSAGE.test(message)
}
