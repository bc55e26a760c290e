/**
 * Finds a short word for an error by searching it and the errors inside it, depth first: a `code`
 * comes before a network name in the message, and both before what is nested. Without a find, the
 * kind of the error has to do.
 */
const MAX_DEPTH = 5

/** What a failed connection has died of, in a word for the log. */
export function failureHint(error: unknown): string {
  const found = search(error, 1, new Set())
  if (found) return found
  // `fetch` rejects with a TypeError when the network fails.
  if (error instanceof TypeError) return 'NETWORK_ERROR'
  return error instanceof Error ? error.name : 'UNKNOWN'
}

/**
 * The outermost error has depth 1, so the fifth in a chain of causes is still read and the sixth
 * is not. `seen` keeps errors that name each other from being searched twice.
 */
function search(error: unknown, depth: number, seen: Set<unknown>): string | undefined {
  if (!(error instanceof Error) || depth > MAX_DEPTH || seen.has(error)) return undefined
  seen.add(error)
  const { code, cause, errors } = error as Error & { readonly code?: unknown; readonly errors?: unknown }
  if (typeof code === 'string' && code) return code
  const named = /net::ERR_[A-Z\d_]+/.exec(error.message)?.[0]
  if (named) return named
  for (const inner of [...(Array.isArray(errors) ? errors : []), cause]) {
    const hint = search(inner, depth + 1, seen)
    if (hint) return hint
  }
  return undefined
}
