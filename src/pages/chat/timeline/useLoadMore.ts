import { type RefObject, useEffect } from 'react'
import { canLoadMore, sessionStore, shownPart, useSession } from '../../stores/sessions'

const NEAR = 800

/** Reads on as the reader comes near one side of what is there. */
export function useLoadMore(sessionId: string, viewport: RefObject<HTMLElement | null>): void {
  const hasOlder = useSession(sessionId, (state) => canLoadMore(state, 'before'))
  const hasNewer = useSession(sessionId, (state) => canLoadMore(state, 'after'))
  const count = useSession(sessionId, (state) => shownPart(state).messages.length)
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each page the place is looked at again
  useEffect(() => {
    const element = viewport.current
    if (!element || !(hasOlder || hasNewer)) return
    const look = () => {
      const below = element.scrollHeight - element.clientHeight - element.scrollTop
      if (hasOlder && element.scrollTop < NEAR) void sessionStore.loadMore(sessionId, 'before')
      else if (hasNewer && below < NEAR) void sessionStore.loadMore(sessionId, 'after')
    }
    // Not before the view has taken its place.
    const timer = setTimeout(look, 200)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      clearTimeout(timer)
      element.removeEventListener('scroll', look)
    }
  }, [sessionId, viewport, hasOlder, hasNewer, count])
}
