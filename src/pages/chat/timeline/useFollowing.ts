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
    let lastRoom = element.clientHeight
    const isAtEnd = () =>
      isAtConversationEnd.current && element.scrollHeight - element.clientHeight - element.scrollTop <= AT_END
    const onScroll = () => {
      const { scrollTop, scrollHeight, clientHeight } = element
      // Rows that shrink move the view up as well, and so does a message that leaves the box below; that is not the reader.
      const isReader = scrollTop < lastTop - 1 && scrollHeight >= lastHeight && clientHeight === lastRoom
      lastTop = scrollTop
      lastHeight = scrollHeight
      lastRoom = clientHeight
      if (isAtEnd()) setFollowing(true)
      else if (isReader) setFollowing(false)
    }
    const onWheel = (event: WheelEvent) => {
      if (event.deltaY < 0 && element.scrollTop > 0) setFollowing(false)
    }
    // What opens under the pointer stays there.
    const onClick = (event: MouseEvent) => {
      const opener = event.target instanceof Element && event.target.closest('[aria-expanded]')
      // Below the last line it would be out of sight.
      if (!opener || opener.closest('[data-at-end]')) return
      setFollowing(false)
      setTimeout(() => isAtEnd() && setFollowing(true), 250)
    }
    // What takes room below the conversation, such as a question, doesn't hide its end.
    const observer = new ResizeObserver(() => {
      lastRoom = element.clientHeight
      if (latest.current) element.scrollTop = element.scrollHeight
    })
    observer.observe(element)
    // What fits as a whole has been cut short, and nobody can scroll to its end.
    const contentObserver = new ResizeObserver(() => {
      if (latest.current || !isAtConversationEnd.current) return
      if (element.scrollHeight <= element.clientHeight) setFollowing(true)
    })
    for (const part of [element, ...element.children]) contentObserver.observe(part)
    // Before the list renders for the new place, which would take a view that follows back to the end.
    element.addEventListener('scroll', onScroll, { passive: true, capture: true })
    element.addEventListener('wheel', onWheel, { passive: true })
    element.addEventListener('click', onClick, { capture: true })
    return () => {
      observer.disconnect()
      contentObserver.disconnect()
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
