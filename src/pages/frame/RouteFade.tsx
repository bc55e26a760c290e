import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useLocation } from 'react-router'
import styles from './RouteFade.module.css'

const fade = 'opacity 220ms cubic-bezier(0.16, 1, 0.3, 1)'

/** Fades a newly shown route in. */
export function RouteFade({ children }: { readonly children: ReactNode }) {
  const { pathname } = useLocation()
  const element = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new path fades in.
  useLayoutEffect(() => {
    const style = element.current?.style
    if (!style || window.matchMedia('(prefers-reduced-motion: reduce)').matches) return
    Object.assign(style, { opacity: '0', transition: 'none', willChange: 'opacity' })
    const frame = requestAnimationFrame(() => Object.assign(style, { opacity: '1', transition: fade }))
    return () => cancelAnimationFrame(frame)
  }, [pathname])
  return (
    <div
      ref={element}
      className={styles.fade}
      onTransitionEnd={({ target, currentTarget, propertyName }) => {
        if (target === currentTarget && propertyName === 'opacity') currentTarget.style.willChange = ''
      }}
    >
      {children}
    </div>
  )
}
