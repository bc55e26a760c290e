import { useEffect } from 'react'
import { sessionStore } from '.'
import { sessionList } from './sessionList'

/** Listens to the owner's sessions for as long as it stands. It comes before the views that read them. */
export function OwnerSessionSync() {
  useEffect(() => {
    const stops = [sessionStore.start(), sessionList.start()]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
