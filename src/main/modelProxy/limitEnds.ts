import type { ServerResponse } from 'node:http'
import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { BILLING_DEPLETION, extractUsageLimitRecoveryHint } from '@marnu/maker-shared/usageLimits'
import type { Caller } from './callers'
import type { ModelProxyOptions } from './types'
import { readRefusal, type SendUpstream, type UpstreamAnswer } from './upstream'

/** Agents wait out less by themselves. */
const LONG_WAIT_MS = 60_000
const MAX_SESSIONS = 1000

export type LimitEnds = ReturnType<typeof createLimitEnds>

/**
 * Until when providers refuse the requests of sessions. Some agents would sleep that long in the middle of a turn, others
 * end it and lose the time: here they end it, and the error gets its time back.
 */
export function createLimitEnds(knownEnd: ModelProxyOptions['usageLimitEnd'] = () => null) {
  const ends = new BoundedMap<string, number>(MAX_SESSIONS)
  return {
    watch(send: SendUpstream, { sessionId, isAppsOwn, isFromAfar, route }: Caller, res: ServerResponse): SendUpstream {
      if (isAppsOwn) return send
      return async (address, init) => {
        const answer = await send(address, init)
        if (answer.status < 300 || answer.status === 429) ends.delete(sessionId)
        if (answer.status !== 429) return answer
        const { resetAtMs: told, hasNoCredit, unread } = await readLimit(answer)
        const resetAtMs = told ?? (route.providerId ? knownEnd(route.providerId, route.model) : null)
        if (isFromAfar) {
          // Whoever steps in there has to know it, and only this computer does.
          const seconds = told === null && resetAtMs !== null && Math.ceil((resetAtMs - Date.now()) / 1000)
          return seconds ? { ...unread, headers: { ...unread.headers, 'retry-after': String(seconds) } } : unread
        }
        const isLong = resetAtMs !== null && resetAtMs - Date.now() >= LONG_WAIT_MS
        if (!isLong && !hasNoCredit) return unread
        if (isLong) ends.set(sessionId, resetAtMs)
        if (!res.headersSent) res.setHeader('x-should-retry', 'false')
        const { 'retry-after': _, 'retry-after-ms': __, 'x-should-retry': ___, ...headers } = unread.headers
        return { ...unread, headers }
      }
    },

    addTo(error: AgentErrorData, sessionId: string): AgentErrorData {
      const resetAtMs = ends.get(sessionId) ?? 0
      const isUntold = resetAtMs > Date.now() && extractUsageLimitRecoveryHint(error)?.resetAtMs === null
      return isUntold ? { ...error, resetAtMs } : error
    },
  }
}

/** When a refused request may be sent again, as far as the refusal says so. */
export async function readLimit(answer: UpstreamAnswer): Promise<{
  readonly resetAtMs: number | null
  /** Then waiting doesn't help. */
  readonly hasNoCredit: boolean
  readonly unread: UpstreamAnswer
}> {
  const { text, unread } = await readRefusal(answer)
  const facts = { ...answer.headers, ...parseJsonRecord(text), status: answer.status }
  const resetAtMs = extractUsageLimitRecoveryHint(facts)?.resetAtMs ?? null
  return { resetAtMs, hasNoCredit: BILLING_DEPLETION.test(text), unread }
}
