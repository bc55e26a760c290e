import { type RefObject, useEffect, useMemo, useState } from 'react'

export const ROW_HEIGHT = 30
const PADDING = { top: 4, bottom: 8 } as const
/** Rows above and below what is in sight, so that none is missing while the list scrolls. */
const AROUND = 12

/** Which rows of a long list have to be drawn, and where. It is the same work for ten and for 20,000. */
export function useRowsInSight<Item>(
  list: RefObject<HTMLElement | null>,
  items: readonly Item[],
  heightOf: (item: Item) => number,
) {
  // What decides about the height of a row is a part of its item.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  const edges = useMemo(() => edgesOf(items, heightOf), [items])
  // In steps of a row, so that the list isn't built anew with each turn of the wheel.
  const [view, setView] = useState({ top: 0, height: 40 * ROW_HEIGHT })
  useEffect(() => {
    const element = list.current
    if (!element) return
    const look = () => {
      const top = Math.floor(element.scrollTop / ROW_HEIGHT) * ROW_HEIGHT
      const height = Math.ceil(element.clientHeight / ROW_HEIGHT + 1) * ROW_HEIGHT
      setView((present) => (present.top === top && present.height === height ? present : { top, height }))
    }
    const observer = new ResizeObserver(look)
    observer.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [list])
  const edge = (index: number) => edges[index] ?? 0
  return {
    /** Another one each time the list is scrolled or its size changes. */
    view,
    from: Math.max(0, rowAt(edges, view.top) - AROUND),
    to: Math.min(items.length, rowAt(edges, view.top + view.height) + 1 + AROUND),
    height: edge(items.length) + PADDING.bottom,
    isInSight: (index: number) => edge(index + 1) > view.top && edge(index) < view.top + view.height,
    placeOf: (index: number) => ({ top: edge(index), height: edge(index + 1) - edge(index) }),
    /** Brings a row into sight, and moves nothing when it is there. */
    scrollTo(index: number) {
      const element = list.current
      if (!element) return
      const top = edge(index) - PADDING.top
      const bottom = edge(index + 1) + PADDING.bottom
      if (top < element.scrollTop) element.scrollTop = top
      else if (bottom > element.scrollTop + element.clientHeight) element.scrollTop = bottom - element.clientHeight
    },
  }
}

/** The top of each row, and at the end the bottom of the last one. */
function edgesOf<Item>(items: readonly Item[], heightOf: (item: Item) => number): Float64Array {
  const edges = new Float64Array(items.length + 1)
  let edge: number = PADDING.top
  items.forEach((item, index) => {
    edges[index] = edge
    edge += heightOf(item)
  })
  edges[items.length] = edge
  return edges
}

/** The last row that begins above this place. */
function rowAt(edges: Float64Array, y: number): number {
  let [low, high] = [0, edges.length - 1]
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if ((edges[middle] ?? 0) <= y) low = middle
    else high = middle - 1
  }
  return low
}
