/*
 * Turns the error of a failed upstream request into a message for the user. It searches the error
 * and everything nested in it for a refused loopback connection, and falls back to the error's own
 * text when there is none.
 */
import { errorText } from '../errorCode'
import { isLoopbackHostname } from './envProxy'

export const UPSTREAM_LOOPBACK_REFUSED_CODE = 'upstream_loopback_refused'

export interface UpstreamFailure {
  readonly message: string
  readonly code?: string
}

/** A refused connection to this very computer has a cause that the user can mend, so it gets words of its own. */
export function describeUpstreamRequestFailure(
  error: unknown,
  { viaOutboundProxy }: { readonly viaOutboundProxy: boolean },
): UpstreamFailure {
  const address = findRefusedLoopback(error)
  if (!address) return { message: `upstream unreachable: ${errorText(error)}` }
  const who = `the ${viaOutboundProxy ? 'outbound proxy' : 'configured upstream'} at ${address} on this machine`
  return {
    code: UPSTREAM_LOOPBACK_REFUSED_CODE,
    message:
      `upstream unreachable: connect ECONNREFUSED ${address} — nothing is listening on that local port, so ${who} is ` +
      'not running. This is not a remote service or subscription problem: if that endpoint is a local proxy or an SSH ' +
      'tunnel, start it and retry.',
  }
}

function findRefusedLoopback(root: unknown): string | null {
  const queue: unknown[] = [root]
  const seen = new Set<unknown>()
  // The loop also visits what is pushed while it runs, so causes and grouped errors are searched
  // level by level. The set ends it when errors refer to each other.
  for (const item of queue) {
    if (typeof item !== 'object' || item === null || seen.has(item)) continue
    seen.add(item)
    const { code, address, port, cause, errors } = item as Record<string, unknown>
    if (code === 'ECONNREFUSED' && typeof address === 'string' && isLoopbackHostname(address)) {
      // Port 8080 is appended as ":8080"; a port that is missing or is text is left out.
      return Number.isFinite(port) ? `${address}:${port}` : address
    }
    queue.push(cause, ...(Array.isArray(errors) ? errors : []))
  }
  return null
}
