/**
 * Aborts after this time, also when only a combined signal (`AbortSignal.any`) waits for it: Node 20 forgets an
 * `AbortSignal.timeout` to which nobody listens, and the combined one would never abort.
 */
export function timeLimit(limitMs: number): AbortSignal {
  const limit = AbortSignal.timeout(limitMs)
  limit.addEventListener('abort', () => undefined)
  return limit
}
