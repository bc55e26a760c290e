import { type KeyboardEvent, type PointerEvent, useRef } from 'react'
import { classNames } from './classNames'
import styles from './SplitHandle.module.css'

export interface SplitHandleProps {
  readonly label: string
  /** "row" stands between two things side by side, "column" between two above each other. */
  readonly direction?: 'row' | 'column'
  /** The place in percent, for screen readers. */
  readonly value: number
  /** Called while the handle moves with the way in pixels since the last call, and by the arrow keys. */
  readonly onMove: (pixels: number) => void
  readonly onMoveEnd?: () => void
  /** A double click puts things back to their first size. */
  readonly onReset?: () => void
  readonly className?: string
}

const keyStep = 16

/** The line between two panes. It can be dragged, and moved with the arrow keys. */
export function SplitHandle({
  label,
  direction = 'row',
  value,
  onMove,
  onMoveEnd,
  onReset,
  className,
}: SplitHandleProps) {
  /** Where on the handle the pointer holds it. */
  const grip = useRef<number | undefined>(undefined)
  const fromHandle = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const { left, top } = currentTarget.getBoundingClientRect()
    return direction === 'row' ? clientX - left : clientY - top
  }

  // Measured from where the handle really is: past a limit it stays, and is picked up there on the way back.
  const onPointerMove = (event: PointerEvent) => {
    if (grip.current === undefined) return
    const moved = fromHandle(event) - grip.current
    if (moved) onMove(moved)
  }
  const release = () => {
    if (grip.current === undefined) return
    grip.current = undefined
    onMoveEnd?.()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const [back, forth] = direction === 'row' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    if (event.key !== back && event.key !== forth) return
    event.preventDefault()
    onMove(event.key === back ? -keyStep : keyStep)
    onMoveEnd?.()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be focused or moved.
    <div
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={direction === 'row' ? 'vertical' : 'horizontal'}
      aria-valuenow={Math.round(value)}
      aria-valuemin={0}
      aria-valuemax={100}
      className={classNames(styles.handle, styles[direction], className)}
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        grip.current = fromHandle(event)
      }}
      onPointerMove={onPointerMove}
      onPointerUp={release}
      onLostPointerCapture={release}
      onKeyDown={onKeyDown}
      onDoubleClick={onReset}
    />
  )
}
