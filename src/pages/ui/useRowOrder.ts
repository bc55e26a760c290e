import { type DragEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'

interface RowOrderOptions<Item> {
  /** What is dragged, so that nothing else is taken for it. */
  readonly dragType: string
  /** In their order; another list whenever it has changed. */
  readonly items: readonly Item[]
  readonly idOf: (item: Item) => string
  /** `position`: before which of the rows as they stand now; `place`: where it will stand then. */
  readonly onMove: (id: string, position: number, place: number) => void
}

/** Rows that the user puts in order, by dragging or with Alt and the arrow keys. */
export function useRowOrder<Item>({ dragType, items, idOf, onMove }: RowOrderOptions<Item>) {
  const ids = items.map(idOf)
  const [dropPlace, setDropPlace] = useState<number>()
  const keepFocus = useKeptFocus(items)

  const move = (id: string, position: number) => {
    const from = ids.indexOf(id)
    const to = from < position ? position - 1 : position
    if (from < 0 || to === from || to < 0 || to >= ids.length) return
    keepFocus()
    onMove(id, position, to)
  }
  const onKeyDown = (event: KeyboardEvent, index: number, id: string) => {
    if (!event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    const places: Readonly<Record<string, number>> = {
      ArrowUp: index - 1,
      ArrowDown: index + 2,
      Home: 0,
      End: ids.length,
    }
    const place = places[event.key]
    if (place === undefined) return
    event.preventDefault()
    move(id, place)
  }
  const dropMarkAt = (index: number) => {
    if (dropPlace === index) return 'before'
    return dropPlace === ids.length && index + 1 === dropPlace ? 'after' : undefined
  }
  /** For the element of the row. `isFixed`: it stays where it is for now. */
  const rowProps = (id: string, index: number, isFixed = false) => ({
    'data-drop': dropMarkAt(index),
    draggable: !isFixed,
    onKeyDown: (event: KeyboardEvent) => {
      if (!isFixed) onKeyDown(event, index, id)
    },
    onDragStart: ({ dataTransfer }: DragEvent) => {
      dataTransfer.setData(dragType, id)
      dataTransfer.effectAllowed = 'move'
    },
    onDragEnd: () => setDropPlace(undefined),
    onDragOver: (event: DragEvent<HTMLElement>) => {
      if (!event.dataTransfer.types.includes(dragType)) return
      event.preventDefault()
      setDropPlace(placeUnder(event, index))
    },
    onDrop: (event: DragEvent<HTMLElement>) => {
      const dropped = event.dataTransfer.getData(dragType)
      if (!dropped) return
      event.preventDefault()
      setDropPlace(undefined)
      move(dropped, placeUnder(event, index))
    },
  })
  return { move, rowProps, keepFocus }
}

export type RowProps = ReturnType<ReturnType<typeof useRowOrder>['rowProps']>

/** A row that moves takes the focus along. */
function useKeptFocus(items: readonly unknown[]): () => void {
  const focused = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rows move with the list.
  useLayoutEffect(() => {
    const element = focused.current
    focused.current = null
    if (element?.isConnected && document.activeElement !== element) element.focus()
  }, [items])
  return () => {
    focused.current = document.activeElement instanceof HTMLElement ? document.activeElement : null
  }
}

/** Before or behind the row that the pointer is over. */
function placeUnder({ currentTarget, clientY }: DragEvent<HTMLElement>, index: number): number {
  const { top, height } = currentTarget.getBoundingClientRect()
  return clientY < top + height / 2 ? index : index + 1
}
