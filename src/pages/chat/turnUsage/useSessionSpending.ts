/*
 * Reads a session's sums from the host at the start and again whenever a change is reported for
 * that session. The total is undefined until the first answer, and a failed reading is logged and
 * leaves it as it was.
 */
import { useEffect, useState } from 'react'
import { type SpendingTotal, totalOf } from '../../common/money'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'

const log = createPageLogger('renderer/session-spending')

/** What a session has used until now, turns that are still to come included. */
export function useSessionSpending(sessionId: string): SpendingTotal | undefined {
  const [total, setTotal] = useState<SpendingTotal>()
  useEffect(() => {
    let isCurrent = true
    const load = () =>
      hostBridge.spending.readSession(sessionId).then(
        (sums) => {
          // An answer that comes after the cleanup belongs to a former session and is dropped.
          if (isCurrent) setTotal(totalOf(sums))
        },
        (failure: unknown) => log.warn('the use of a session could not be read', String(failure)),
      )
    if (sessionId) void load()
    const stop = hostBridge.spending.onChanged((changed) => {
      if (changed.sessionId === sessionId) void load()
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [sessionId])
  return total
}
