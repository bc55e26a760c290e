import { useEffect } from 'react'
import { hostBridge, listenToSessions } from '../../host'
import { createPageLogger } from '../../log'
import { ownerPreference } from '../ownerPreference'
import { sessionStore } from '.'
import { reportMissedEnds } from './missedEnds'
import { loadPendingSessionAlerts } from './missedErrors'
import { sessionActivity } from './sessionActivity'
import { sessionList } from './sessionList'
import { untilAtRest } from './untilAtRest'

const toldErrors = ownerPreference('sessions.toldErrors', (stored): readonly string[] =>
  Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [],
)

const seenUntil = ownerPreference('sessions.seenUntil', (stored) => (typeof stored === 'string' ? stored : ''))

/** Looks at every session there is: the list of the first ones doesn't wait for that. */
const errorTailPending = async () => {
  await untilAtRest()
  return hostBridge.localDb.sessions.errorTailPending()
}

/** Listens to the owner's sessions for as long as it stands. It comes before the views that read them. */
export function OwnerSessionSync() {
  useEffect(() => {
    const stops = [
      sessionStore.start(),
      sessionList.start(),
      loadPendingSessionAlerts({
        errorTailPending,
        listenToSessions,
        told: toldErrors(),
        onMissed: (sessionId) => {
          if (!sessionStore.isViewed(sessionId)) sessionActivity.miss(sessionId, 'error')
        },
        warn: createPageLogger('renderer/sessions').warn,
      }),
      reportMissedEnds({
        list: sessionList,
        seenUntil: seenUntil(),
        onMissed: (sessionId) => {
          if (!sessionStore.isViewed(sessionId)) sessionActivity.miss(sessionId, 'completed')
        },
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
