import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'

const AT_END = 4

export interface Following {
  /** The view stays at the end as the conversation grows. */
  readonly isFollowing: boolean
  /** The same at this very moment, before the view has rendered again. */
  readonly isFollowingNow: () => boolean
  readonly follow: () => void
}

/**
 * Follows the end until the reader scrolls up or opens something, and again once they are back there. Without `hasEnd` what
 * the view ends with is not the end of the conversation.
 */
export function useFollowing(viewport: RefObject<HTMLElement | null>, isInitial: boolean, hasEnd: boolean): Following {
  const [isFollowing, setState] = useState(isInitial)
  const latest = useRef(isInitial)
  const isAtConversationEnd = useRef(hasEnd)
  isAtConversationEnd.current = hasEnd
  const setFollowing = useCallback((next: boolean) => {
    latest.current = next
    setState(next)
  }, [])
  useEffect(() => {
    const element = viewport.current
    if (!element) return
    let lastTop = element.scrollTop
    let lastHeight = element.scrollHeight
    const isAtEnd = () =>
      isAtConversationEnd.current && element.scrollHeight - element.clientHeight - element.scrollTop <= AT_END
    const onScroll = () => {
      const { scrollTop, scrollHeight } = element
      // Rows that shrink move the view up as well; that is not the reader.
      const isReader = scrollTop < lastTop - 1 && scrollHeight >= lastHeight
      lastTop = scrollTop
      lastHeight = scrollHeight
      if (isAtEnd()) setFollowing(true)
      else if (isReader) setFollowing(false)
    }
    const onWheel = (event: WheelEvent) => {
      if (event.deltaY < 0 && element.scrollTop > 0) setFollowing(false)
    }
    // What opens under the pointer stays there.
    const onClick = (event: MouseEvent) => {
      if (!(event.target instanceof Element) || !event.target.closest('[aria-expanded]')) return
      setFollowing(false)
      setTimeout(() => isAtEnd() && setFollowing(true), 250)
    }
    // Before the list renders for the new place, which would take a view that follows back to the end.
    element.addEventListener('scroll', onScroll, { passive: true, capture: true })
    element.addEventListener('wheel', onWheel, { passive: true })
    element.addEventListener('click', onClick, { capture: true })
    return () => {
      element.removeEventListener('scroll', onScroll, { capture: true })
      element.removeEventListener('wheel', onWheel)
      element.removeEventListener('click', onClick, { capture: true })
    }
  }, [viewport, setFollowing])
  return {
    isFollowing,
    isFollowingNow: useCallback(() => latest.current, []),
    follow: useCallback(() => setFollowing(true), [setFollowing]),
  }
}

/** What takes room below the conversation, such as a question, doesn't hide its end. */
export function useStaysAtEnd(viewport: RefObject<HTMLElement | null>, { isFollowingNow }: Following): void {
  useEffect(() => {
    const element = viewport.current
    if (!element) return
    const observer = new ResizeObserver(() => {
      if (isFollowingNow()) element.scrollTop = element.scrollHeight
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [viewport, isFollowingNow])
}
