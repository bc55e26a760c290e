import { useEffect } from 'react'
import { linkedDevices, sessionPlaces } from '../../host'
import { createPageLogger } from '../../log'
import { sessionStore } from '.'
import { sessionActivity } from './sessionActivity'
import { sessionList } from './sessionList'
import { untilAtRest } from './untilAtRest'

/** Listens to the owner's sessions for as long as it stands. It comes before the views that read them. */
export function OwnerSessionSync() {
  useEffect(() => {
    const stops = [
      sessionStore.start(),
      sessionList.start(),
      sessionActivity.start(sessionStore.viewed),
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
    sessionStore.viewed.subscribe(() => {
      for (const recordId of sessionStore.viewed.getSnapshot()) sessionPlaces.noteOpened(recordId)
    }),
    linkedDevices.subscribe(() =>
      sessionStore.forget((sessionId) => linkedDevices.isClosed(sessionPlaces.deviceOf(sessionId))),
    ),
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
