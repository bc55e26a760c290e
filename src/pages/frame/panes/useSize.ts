/*
 * Keeps an element's client width and height in state, read in a layout effect and again when a
 * ResizeObserver reports. Both stay 0 while the ref holds no element.
 */
import { type RefObject, useLayoutEffect, useState } from 'react'
import type { Size } from '../sessionSplitGeometry'

/** The size of an element, known before it is painted. */
export function useSize(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  useLayoutEffect(() => {
    const measured = element.current
    if (!measured) return
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = measured
      // Matching numbers keep the former object and spare a render.
      setSize((former) => (former.width === width && former.height === height ? former : { width, height }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(measured)
    return () => observer.disconnect()
  }, [element])
  return size
}
