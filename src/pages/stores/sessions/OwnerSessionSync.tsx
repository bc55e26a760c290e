import { useEffect } from 'react'
import { hostBridge, linkedDevices, listenToSessions, sessionPlaces } from '../../host'
import { createPageLogger } from '../../log'
import { ownerPreference } from '../ownerPreference'
import { sessionStore } from '.'
import { reportMissedEnds } from './missedEnds'
import { loadPendingSessionAlerts } from './missedErrors'
import { sessionActivity } from './sessionActivity'
import { ownSessions, sessionList } from './sessionList'
import { untilAtRest } from './untilAtRest'
import { watchWorkElsewhere } from './workElsewhere'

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
        list: ownSessions,
        seenUntil: seenUntil(),
        onMissed: (sessionId) => {
          if (!sessionStore.isViewed(sessionId)) sessionActivity.miss(sessionId, 'completed')
        },
      }),
      followOtherComputers(),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}

function followOtherComputers(): () => void {
  const stops = [
    watchWorkElsewhere(sessionList.elsewhere, sessionStore.watch),
    sessionStore.viewed.subscribe(() => {
      for (const recordId of sessionStore.viewed.getSnapshot()) sessionPlaces.noteOpened(recordId)
    }),
  ]
  let isOver = false
  // The sessions of this computer don't wait for it.
  void untilAtRest().then(() => {
    if (!isOver) stops.push(linkedDevices.start(createPageLogger('renderer/devices').warn))
  })
  return () => {
    isOver = true
    for (const stop of stops) stop()
  }
}
