import type { InterruptingError } from './inputQueue'

// Services and agents say in many ways that a conversation has become too long for its model.

export const CONTEXT_OVERFLOW =
  /(?:prompt|input) is too long|context[ _-]?(?:window|length|size|limit|overflow)|maximum context|too many (?:input |prompt )?tokens|exceed_context_size/i

/** What agents and the app call it. */
export const CONTEXT_OVERFLOW_REASON = 'context_overflow'

/** Pictures and files weigh more than words. */
const REQUEST_TOO_LARGE = /request.too.large|request entity too large/i

/** The agent can't go on with the conversation that it has, but could with a new one. */
export function hasOutgrownModel({ message, reason, sdkError, errorStatus }: InterruptingError): boolean {
  // Who asks too often hears of sizes, too.
  if (errorStatus === 429 || sdkError === 'rate_limit') return false
  const words = [reason, sdkError, message].join('\n')
  return errorStatus === 413 || CONTEXT_OVERFLOW.test(words) || REQUEST_TOO_LARGE.test(words)
}
