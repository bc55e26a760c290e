import { useEffect } from 'react'
import { hostBridge, sessionPlaces } from '../host'

/** Who only passes by, or has just started the app, doesn't work there yet. */
const SETTLED_MS = 2_000

/** Tells the host in which session the user works: plug-ins may hear of it. */
export function useSessionInUse(sessionId: string | null): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const tellSoon = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        if (!document.hasFocus()) return
        const isHere = sessionId !== null && !sessionPlaces.deviceOf(sessionId)
        hostBridge.ghostJobs.noteSessionInUse(isHere ? sessionId : null).catch(() => {}) // a host that is ending
      }, SETTLED_MS)
    }
    tellSoon()
    window.addEventListener('focus', tellSoon)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('focus', tellSoon)
    }
  }, [sessionId])
}
