/*
 * Turns the error text of a model into data that can be shown and acted on. The text is split into
 * status, type and message, then matched against usage limits, a full context and broken-off
 * answers. The notice of a retry is built from the same result, so both tell of an error alike.
 */
import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { CONTEXT_OVERFLOW, CONTEXT_OVERFLOW_REASON } from '@marnu/maker-shared/contextOverflow'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { extractNonSecretErrorSignals } from '@marnu/maker-shared/redactSensitiveText'
import { extractUsageLimitRecoveryHint } from '@marnu/maker-shared/usageLimits'
import type { PiEvent } from './protocol'
import { redactCredentialText } from './rpc/diagnostics'

/** pi has tried it again by then, several times. */
const STREAM_INTERRUPTED =
  /answer broke off|(?:^|: )terminated\b|premature close|request (?:was )?aborted|ended without|stream (?:was |has )?(?:ended|interrupted|closed|disconnected)/i

/** What the answer of a model says that is an error. Whether a pause mends it is read from the text. */
export function piAssistantErrorOf(text: string): AgentErrorData {
  const { status, type, message } = unwrap(redactCredentialText(text))
  const { errorStatus = status, usageLimit } = extractNonSecretErrorSignals(text)
  // A 429 alone isn't enough: without a recovery hint this stays null, and insufficient_quota
  // keeps its own type as sdkError.
  const limit = usageLimit || status === 429 ? extractUsageLimitRecoveryHint({ message: text, status: 429 }) : null
  // The first match wins, and a usage limit is never taken for a broken stream.
  const reason =
    (CONTEXT_OVERFLOW.test(text) && CONTEXT_OVERFLOW_REASON) ||
    (type === 'overloaded_error' && 'upstream-overload') ||
    (!limit && STREAM_INTERRUPTED.test(message) && 'upstream_stream_interrupted')
  return {
    message,
    sdkError: limit ? 'rate_limit' : (type ?? message),
    ...(errorStatus && { errorStatus }),
    ...(limit?.resetAtMs && { resetAtMs: limit.resetAtMs }),
    ...(reason && { reason }),
  }
}

/** pi often tells the whole answer of the provider: "401 {"error":{"type":"…","message":"…"}}". */
function unwrap(text: string) {
  // "503 status code (no body)" gives 503 and a rest that is no JSON, so the message falls back to
  // the whole text.
  const [, status, answer] = /^(?:([45]\d\d)\s+)?(.*)$/s.exec(text) ?? []
  const { error, ...rest } = parseJsonRecord(answer) ?? {}
  const { type, code, message } = isRecord(error) ? error : rest
  return {
    status: status ? Number(status) : undefined,
    type: textOf(type) || textOf(code) || undefined,
    message: textOf(message) || text,
  }
}

/** pi sends the request again by itself. */
export function retryNotice({ attempt = 1, maxAttempts = attempt, delayMs = 0, errorMessage = '' }: PiEvent) {
  const { message: cause, ...about } = piAssistantErrorOf(errorMessage)
  // A delay of 200 ms rounds to 0 and is told as 1 s.
  const seconds = Math.max(1, Math.round(delayMs / 1000))
  const again = `Trying again in ${seconds} s (${attempt}/${maxAttempts}).`
  const message = `The model request failed${cause ? ` (${cause})` : ''}. ${again}`
  return { ...about, message, isTerminal: false, willRetry: true }
}
