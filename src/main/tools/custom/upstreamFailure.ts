/*
 * Turns whatever a failed connection or call threw into one sentence for the user. An HTTP status
 * decides first, whether it comes as the code of an SDK error or inside the message. Without one,
 * a network code in the cause counts, and otherwise the message itself is shown, cut to its limit.
 */
import { SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { HostText } from '../../foundation/types'

const MAX_CHARS = 300

/** Why a server of the user can't be used, in words. Servers answer with whole pages, and networks with codes. */
export function describeUpstreamFailure(error: unknown, text: HostText): string {
  const said = errorText(error)
  const status = statusOf(error, said)
  if (status === 401 || status === 403) return text('toolServers.failures.login')
  if (status === 404 || status === 405) return text('toolServers.failures.nothingThere')
  if (status !== undefined) return text('toolServers.failures.refused', { status })
  const cause = error instanceof Error ? error.cause : undefined
  // Node's fetch says only 'fetch failed' and keeps the reason in the cause, so that message is
  // never shown as it is.
  if (said !== 'fetch failed' && !errorCode(cause)) return said.slice(0, MAX_CHARS)
  return text('toolServers.failures.unreachable', { reason: errorCode(cause) ?? errorText(cause ?? error) })
}

function statusOf(error: unknown, said: string): number | undefined {
  const code = error instanceof StreamableHTTPError || error instanceof SseError ? error.code : undefined
  // 'x (HTTP 503)' gives 503. Without a match this is NaN, which fails the comparison below and
  // ends as undefined.
  const status = code ?? Number(/\(HTTP (\d{3})\)/.exec(said)?.[1])
  return status >= 400 ? status : undefined
}
