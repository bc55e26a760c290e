import { type PointerEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from './rail.module.css'

const GAPS = { 1: 12, 2: 8 } as const
/** Its first row stands beside what has opened it. */
const RISE = 6
const WINDOW_EDGE = 8

interface RailFlyoutPanelProps {
  readonly anchorRight: number
  readonly anchorTop: number
  /** The second lies beside the first one. */
  readonly level: 1 | 2
  readonly onEnter: () => void
  readonly onLeave: () => void
  readonly children: ReactNode
}

export function RailFlyoutPanel({ anchorRight, anchorTop, level, onEnter, onLeave, children }: RailFlyoutPanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  // What it holds can have changed with any render. It is placed before anybody sees it.
  useLayoutEffect(() => {
    if (!panel.current) return
    const lowest = window.innerHeight - WINDOW_EDGE - panel.current.offsetHeight
    panel.current.style.top = `${Math.max(WINDOW_EDGE, Math.min(anchorTop - RISE, lowest))}px`
  })
  const leave = ({ relatedTarget }: PointerEvent) => {
    const owner = level === 1 ? '[data-rail-owner]' : '[data-rail-panel-level="1"]'
    if (!(relatedTarget instanceof Element && relatedTarget.closest(owner))) onLeave()
  }
  return (
    <div
      ref={panel}
      data-rail-panel="true"
      data-rail-panel-level={level}
      className={styles.panel}
      style={{ left: anchorRight + GAPS[level] }}
      onPointerEnter={onEnter}
      onPointerLeave={leave}
    >
      {children}
    </div>
  )
}
