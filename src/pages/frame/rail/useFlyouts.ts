import { useCallback, useEffect, useRef, useState } from 'react'

/** Time enough to cross the gap to a panel. */
const CLOSE_MS = 250
/** Rows that the pointer only passes on its way open nothing. */
const PASSING_MS = 90

interface Flyout {
  /** What it shows. */
  readonly key: string
  readonly right: number
  readonly top: number
  /** Called by a click or a key, it takes the focus. */
  readonly isCalled: boolean
}

/** The panels that lie open beside the rail, each with the next one beside it. */
export function useFlyouts() {
  const [flyouts, setFlyouts] = useState<readonly Flyout[]>([])
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const stay = useCallback(() => clearTimeout(timer.current), [])
  useEffect(() => stay, [stay])
  const close = (level: 1 | 2 = 1) => {
    stay()
    setFlyouts((open) => open.slice(0, level - 1))
  }
  const open = (level: 1 | 2, key: string, beside: Element, isCalled = true) => {
    stay()
    const { top } = beside.getBoundingClientRect()
    const { right } = (beside.closest('[data-rail-panel]') ?? beside).getBoundingClientRect()
    setFlyouts((present) => {
      const before = present[level - 1]
      if (!isCalled && before?.key === key) return present
      return [...present.slice(0, level - 1), { key, right, top, isCalled }]
    })
  }
  const isOpen = flyouts.length > 0
  useEffect(() => {
    if (!isOpen) return
    const onPointerDown = ({ target }: PointerEvent) => {
      if (!(target instanceof Element && target.closest('[data-rail-owner]'))) setFlyouts([])
    }
    window.addEventListener('pointerdown', onPointerDown, { capture: true })
    return () => window.removeEventListener('pointerdown', onPointerDown, { capture: true })
  }, [isOpen])
  return {
    flyouts,
    open,
    close,
    stay,
    /** The pointer rests on something that has a panel. */
    openSoon(level: 1 | 2, key: string, beside: Element) {
      stay()
      timer.current = setTimeout(() => open(level, key, beside, false), PASSING_MS)
    },
    closeSoon() {
      stay()
      timer.current = setTimeout(() => {
        // Whoever works in a panel has called it, and closes it.
        if (!document.activeElement?.closest('[data-rail-panel]')) close()
      }, CLOSE_MS)
    },
  }
}
