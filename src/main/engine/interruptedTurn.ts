/*
 * Decides whether a turn that broke off is worth going on with by itself. The most specific
 * evidence is asked first: a stated reason, then the status and the SDK's error code, and the free
 * text of the message last.
 */
import type { InterruptingError } from '@marnu/maker-shared/inputQueue'

/** Reasons that say of themselves that the turn only has to go on. */
const PASSING_REASONS = new Set([
  'upstream-overload',
  'empty-response',
  'upstream_idle',
  'upstream_stream_interrupted',
  'agent_process_ended',
  'process_exit',
  'remote_agent_lost',
])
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
const PASSING_MESSAGE = new RegExp(
  [
    /overloaded|internal server error|terminated early|timed? ?out/,
    /\bE(?:CONN(?:RESET|REFUSED|ABORTED)|TIMEDOUT|NETUNREACH|NETDOWN|HOSTUNREACH|HOSTDOWN|NOTFOUND|AI_AGAIN|PIPE)\b/,
    /\b50[234]\b|bad gateway|service (?:is )?(?:temporarily )?unavailable|gateway time-out|upstream unreachable/,
    /model(?:'s)? availability is (?:currently )?degraded|stream ended before a terminal|upstream stream error/,
    /fetch failed|socket hang up|other side closed|UND_ERR_|unable to connect|error sending request/,
    /(?:network|connection|stream)(?: was| is)? (?:error|reset|closed|refused|lost|ended|disconnected|unreachable)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

/** What broke the turn off may be over soon: a connection, an overloaded model, an agent that fell over. */
export function isInterruptedTurnError({ message, reason, sdkError, errorStatus = 0 }: InterruptingError): boolean {
  // A given reason settles it alone: an unlisted one answers false even beside a status of 503.
  if (reason) return PASSING_REASONS.has(reason)
  // Refusals come before the text is searched, so a 429 whose message says "connection reset"
  // still answers false. A status of 0 means that none was given and falls through to the message.
  if ((errorStatus >= 400 && errorStatus < 500) || (sdkError && LASTING_SDK_ERRORS.has(sdkError))) return false
  return PASSING_STATUSES.has(errorStatus) || PASSING_MESSAGE.test(message)
}
