import { type RefObject, useEffect } from 'react'
import { canLoadMore, sessionStore, useSession } from '../../stores/sessions'

const NEAR_TOP = 800

/** Loads older messages as the reader comes near the beginning of what is there. */
export function useLoadOlder(sessionId: string, viewport: RefObject<HTMLElement | null>): void {
  const canLoad = useSession(sessionId, canLoadMore)
  const count = useSession(sessionId, (state) => state.messages.length)
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each page the place is looked at again
  useEffect(() => {
    const element = viewport.current
    if (!element || !canLoad) return
    const look = () => {
      if (element.scrollTop < NEAR_TOP) void sessionStore.loadMore(sessionId)
    }
    // Not before the view has taken its place at the end.
    const timer = setTimeout(look, 200)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      clearTimeout(timer)
      element.removeEventListener('scroll', look)
    }
  }, [sessionId, viewport, canLoad, count])
}
