/**
 * Aborts after this time, also when only a combined signal (`AbortSignal.any`) waits for it: Node 20 forgets an
 * `AbortSignal.timeout` to which nobody listens, and the combined one would never abort.
 */
export function timeLimit(limitMs: number): AbortSignal {
  const limit = AbortSignal.timeout(limitMs)
  limit.addEventListener('abort', () => undefined)
  return limit
}

/**
 * The same for work that is done again and again: a limit that wasn't reached leaves nothing behind. Its signal also aborts
 * with the caller's.
 */
export async function withTimeLimit<T>(
  limitMs: number,
  signal: AbortSignal,
  work: (limited: AbortSignal) => Promise<T>,
): Promise<T> {
  const own = new AbortController()
  const late = () => own.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'))
  const timer = setTimeout(late, limitMs).unref()
  const stop = () => own.abort(signal.reason)
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop, { once: true })
  try {
    return await work(own.signal)
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}
