const FIRST_WAIT_MS = 2_000
/** Whoever was cut off is back soon after the connection. */
const LONGEST_WAIT_WHILE_CUT_OFF_MS = 10_000
const LONGEST_WAIT_AFTER_REFUSALS_MS = 30 * 60_000
/** Until then the person may write again, which often helps. */
const GIVEN_UP_AFTER_MS = 7 * 24 * 60 * 60_000

export interface SendFailure {
  readonly errorCode: string
  /** The service has answered, and said no. */
  readonly isRefused: boolean
}

/** When a part of an answer is sent again; null gives it up. A service that refuses is asked less and less. */
export function findRetryTime(
  { attempts, createdAt }: { readonly attempts: number; readonly createdAt: number },
  now: number,
  { isRefused }: SendFailure,
): number | null {
  if (isRefused && now - createdAt > GIVEN_UP_AFTER_MS) return null
  const longest = isRefused ? LONGEST_WAIT_AFTER_REFUSALS_MS : LONGEST_WAIT_WHILE_CUT_OFF_MS
  return now + Math.min(FIRST_WAIT_MS * 2 ** Math.min(attempts, 20), longest)
}
