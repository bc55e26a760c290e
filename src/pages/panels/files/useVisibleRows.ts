import { type RefObject, useEffect, useState } from 'react'

export const ROW_HEIGHT = 30
const PADDING = 4
/** Rows above and below what is in sight, so that none is missing while the list scrolls. */
const AROUND = 12

/** Which rows of a long list have to be drawn. All are equally high, so that it is the same work for ten and for 20,000. */
export function useVisibleRows(list: RefObject<HTMLElement | null>, count: number) {
  const [view, setView] = useState({ first: 0, shown: 40 })
  useEffect(() => {
    const element = list.current
    if (!element) return
    const look = () => {
      const first = Math.floor(element.scrollTop / ROW_HEIGHT)
      const shown = Math.ceil(element.clientHeight / ROW_HEIGHT)
      setView((present) => (present.first === first && present.shown === shown ? present : { first, shown }))
    }
    const observer = new ResizeObserver(look)
    observer.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [list])
  const from = Math.max(0, Math.min(view.first - AROUND, count - 1))
  return {
    from,
    to: Math.min(count, view.first + view.shown + AROUND),
    height: count * ROW_HEIGHT + 2 * PADDING,
    topOf: (index: number) => index * ROW_HEIGHT + PADDING,
    /** Brings a row into sight, and moves nothing when it is there. */
    scrollTo(index: number) {
      const element = list.current
      if (!element) return
      const top = index * ROW_HEIGHT
      const bottom = top + ROW_HEIGHT + 2 * PADDING
      if (top < element.scrollTop) element.scrollTop = top
      else if (bottom > element.scrollTop + element.clientHeight) element.scrollTop = bottom - element.clientHeight
    },
  }
}
