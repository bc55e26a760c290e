import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { CodexTurnError } from './appServer/protocol'

/** As the rest of the app calls them. */
const NAMES: Readonly<Record<string, string>> = {
  usageLimitExceeded: 'rate_limit',
  rateLimitExceeded: 'rate_limit',
  apiKeySpendLimitExceeded: 'billing_error',
  projectSpendLimitExceeded: 'billing_error',
  organizationSpendLimitExceeded: 'billing_error',
  sessionBudgetExceeded: 'billing_error',
  contextWindowExceeded: 'context_length_exceeded',
  unauthorized: 'authentication_failed',
  badRequest: 'invalid_request',
}

/** Waiting brings no credit. */
const NO_CREDIT = /billing details|insufficient_quota|out of credits/i

const AT_CAPACITY = new Set(['serverOverloaded', 'policyCapacityUnavailable', 'flexUnavailable'])
const REFUSALS: Readonly<Record<number, string>> = { 401: 'authentication_failed', 403: 'permission_error' }

/** What went wrong, in the words of whoever refused. */
export function turnError(error: CodexTurnError | null | undefined, limitResetAtMs?: number): AgentErrorData {
  if (!error) return { message: 'Codex failed.' }
  const { name, status } = readInfo(error.codexErrorInfo)
  const { text, code } = readAnswer(withoutWrapping(error.message))
  const isUnpaid = code === 'insufficient_quota' || (!limitResetAtMs && NO_CREDIT.test(text))
  const sdkError =
    (isUnpaid && 'billing_error') || (status && REFUSALS[status]) || NAMES[name] || (name !== 'other' && name) || code
  return {
    // Providers repeat the key that they refuse.
    message: redactSensitiveText(text) || 'Codex failed.',
    ...(sdkError && { sdkError }),
    ...(status && { errorStatus: status }),
    ...(sdkError === 'rate_limit' && limitResetAtMs && { resetAtMs: limitResetAtMs }),
    ...(AT_CAPACITY.has(name) && { reason: 'upstream-overload' }),
  }
}

/** Codex tries again. */
export function retryNotice(error: CodexTurnError): AgentErrorData {
  const { status } = readInfo(error.codexErrorInfo)
  const [, attempt] = /(\d{1,4}\/\d{1,4})/.exec(error.message) ?? []
  const cause = redactSensitiveText(withoutWrapping(error.additionalDetails ?? ''))
  const again = `Trying again${attempt ? ` (${attempt})` : ''}.`
  return {
    message: `The model request failed${cause ? `: ${cause.replace(/\.$/, '')}` : ''}. ${again}`,
    isTerminal: false,
    willRetry: true,
    ...(status && { errorStatus: status }),
  }
}

/** A refused key or an unknown model is refused again, however often Codex tries. */
export function isRefusal(error: CodexTurnError): boolean {
  // Codex asks over a web socket first, which few gateways know, and then as everybody does.
  if (/, url: wss?:/.test(error.additionalDetails ?? '')) return false
  const { status = 0 } = readInfo(error.codexErrorInfo)
  return status >= 400 && status < 500 && ![408, 409, 425, 429].includes(status)
}

/** Who is logged in may not ask. */
export function isUnauthorized(error: CodexTurnError | null | undefined): boolean {
  const { name, status } = readInfo(error?.codexErrorInfo)
  return name === 'unauthorized' || status === 401
}

function readInfo(info: unknown): { readonly name: string; readonly status?: number } {
  if (typeof info === 'string') return { name: info }
  const [name = '', details] = Object.entries(isRecord(info) ? info : {})[0] ?? []
  const status = isRecord(details) ? details.httpStatusCode : undefined
  return { name, ...(typeof status === 'number' && { status }) }
}

/** Of a request that is refused as a whole, Codex passes on the answer as it came. */
function readAnswer(message: string): { readonly text: string; readonly code?: string | undefined } {
  const { error, detail } = parseJsonRecord(message) ?? {}
  const { message: said, code } = isRecord(error) ? error : {}
  return { text: textOf(said) ?? textOf(detail) ?? message, code: textOf(code) }
}

/** Codex puts the status before what was said, and the address of the app's own proxy behind it. */
const withoutWrapping = (message: string) =>
  message.replace(/^unexpected status \d+ [^:]*: /, '').replace(/, url: \S+(?:, (?:cf-ray|request id): \S+)*$/, '')
