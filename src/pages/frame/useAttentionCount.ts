import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { type SessionPhases, sessionActivity, wantsUser } from '../stores/sessions/sessionActivity'
import { sessionList } from '../stores/sessions/sessionList'
import { isMainWindow } from './boot/isMainWindow'

/** A question may be answered by a rule, and the next message of the queue may begin, before anybody has to know. */
const SETTLING_MS = 1000

/** Tells the host which sessions want the user, for the number at the app's icon. */
export function useAttentionCount(): void {
  useEffect(() => {
    if (!isMainWindow) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let told: string | undefined
    const tell = () => {
      timer = undefined
      const { rows, isLoaded } = sessionList.getSnapshot()
      const sessionIds = sessionsNeedingAttention(rows, sessionActivity.getSnapshot())
      if (!isLoaded || told === sessionIds.join()) return
      told = sessionIds.join()
      hostBridge.attention.set(sessionIds).catch(() => {}) // a host that is ending
    }
    const tellSoon = () => {
      timer ??= setTimeout(tell, SETTLING_MS)
    }
    tellSoon()
    const stops = [sessionList.subscribe(tellSoon), sessionActivity.subscribe(tellSoon)]
    return () => {
      clearTimeout(timer)
      for (const stop of stops) stop()
    }
  }, [])
}

/** Those that wait for an answer, have failed or are done, as long as nobody has seen it. Schedules tell of their own. */
function sessionsNeedingAttention(rows: readonly SessionRow[], phases: SessionPhases): readonly string[] {
  return rows.flatMap(({ id, source }) => (wantsUser(phases[id]) && source !== 'scheduler' ? [id] : []))
}
