/*
 * Starts the session stores when the component mounts and stops them when it unmounts, and draws
 * nothing. This computer's sessions are followed at once, while linked devices and joined sessions
 * wait for `untilAtRest`. Each start hands back a function that ends it, and the cleanup calls
 * them all.
 */
import type { JoinedSession } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { useEffect } from 'react'
import { hostBridge, linkedDevices, sessionPlaces } from '../../host'
import { createPageLogger } from '../../log'
import { inUse } from '../inUse'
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

const log = createPageLogger('renderer/devices')

/** Sessions of others, once the user is in one. */
function followJoined(): () => void {
  const { joined } = hostBridge.sharedTasks
  let stop: (() => void) | undefined
  let isOver = false
  const take = (sessions: readonly JoinedSession[]) => {
    if (!isOver) linkedDevices.takeJoined(sessions)
  }
  const look = () => {
    // `stop` also marks that listening has begun, so however often `inUse` changes, there is one
    // subscription. It stays even if `sharing` turns false later.
    if (stop || !inUse().getSnapshot().sharing) return
    stop = joined.onChanged(take)
    joined.list().then(take, (failure) => log.warn('sessions of others are not known', failure))
  }
  look()
  const stopLooking = inUse().subscribe(look)
  return () => {
    isOver = true
    stopLooking()
    stop?.()
  }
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
    // These join the array that the cleanup walks. After an unmount nobody would walk it again, so
    // `isOver` keeps them from starting at all.
    if (!isOver) stops.push(linkedDevices.start(log.warn), followJoined())
  })
  return () => {
    isOver = true
    for (const stop of stops) stop()
  }
}
