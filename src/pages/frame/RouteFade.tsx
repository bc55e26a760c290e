/*
 * Hides new content before it is painted, then lets a CSS transition bring it back in the next
 * animation frame.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from './RouteFade.module.css'

const fade = 'opacity 220ms cubic-bezier(0.16, 1, 0.3, 1)'

interface RouteFadeProps {
  /** The address of what is shown. */
  readonly path: string
  readonly children: ReactNode
}

/** Fades a newly shown route in. */
export function RouteFade({ path, children }: RouteFadeProps) {
  const element = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new path fades in.
  useLayoutEffect(() => {
    const style = element.current?.style
    // With reduced motion the styles stay untouched and the route appears at once.
    if (!style || window.matchMedia('(prefers-reduced-motion: reduce)').matches) return
    Object.assign(style, { opacity: '0', transition: 'none', willChange: 'opacity' })
    const frame = requestAnimationFrame(() => Object.assign(style, { opacity: '1', transition: fade }))
    // A path that changes again before the frame must not have the old callback end its fade
    // early.
    return () => cancelAnimationFrame(frame)
  }, [path])
  return (
    <div
      ref={element}
      className={styles.fade}
      onTransitionEnd={({ target, currentTarget, propertyName }) => {
        // Transitions inside the children bubble up to here and must not count.
        if (target === currentTarget && propertyName === 'opacity') currentTarget.style.willChange = ''
      }}
    >
      {children}
    </div>
  )
}
