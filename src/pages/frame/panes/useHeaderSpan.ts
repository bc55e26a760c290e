/*
 * Measures the header slot handed down by context and states its edges relative to the left edge
 * of the given area. A slot from 300 to 900 over an area that starts at 260 gives 40 and 640.
 */
import { type RefObject, useContext, useLayoutEffect, useState } from 'react'
import { HeaderSlotContext } from '../ContentHeader'

export interface Span {
  readonly left: number
  readonly right: number
}

/** What the window's header has free between its buttons, as seen from the panes below it. */
export function useHeaderSpan(area: RefObject<HTMLElement | null>): Span {
  const slot = useContext(HeaderSlotContext)
  const [span, setSpan] = useState<Span>({ left: 0, right: 0 })
  useLayoutEffect(() => {
    if (!slot) return
    const measure = () => {
      const start = area.current?.getBoundingClientRect().left ?? 0
      const { left, right } = slot.getBoundingClientRect()
      // Unchanged numbers keep the former object, so React has no new state to render.
      setSpan((former) =>
        former.left === left - start && former.right === right - start
          ? former
          : { left: left - start, right: right - start },
      )
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(slot)
    return () => observer.disconnect()
  }, [slot, area])
  return span
}
