/*
 * Gives each row of the tree the attributes and handlers for dragging. The start remembers the
 * item, each move over a row looks up the neighbour it would land at and draws a line there, and
 * the drop hands both to moveTo. Drop and end clear the memory and the line.
 */
import { type DragEvent, useRef, useState } from 'react'
import { moveTo, neighboursOf } from './arrangeGroups'
import type { TreeItem } from './treeItems'

const PROJECT_TYPE = 'application/x-marnu-project'

/** Lets projects and pinned sessions be dragged to another place among their like. */
export function useTreeDrag(items: readonly TreeItem[]) {
  // A ref and not state: the handlers read it at once, and nothing drawn depends on it.
  const dragged = useRef<TreeItem | undefined>(undefined)
  const [line, setLine] = useState<{ readonly key: string; readonly edge: 'top' | 'bottom' } | null>(null)
  const end = () => {
    dragged.current = undefined
    setLine(null)
  }

  /** The neighbour of what is dragged that this row belongs to. */
  const placeAt = (item: TreeItem): TreeItem | undefined => {
    if (!dragged.current) return undefined
    // Any row of a project stands for the whole project, while another item is met only by its own
    // row.
    const place = neighboursOf(items, dragged.current).find((one) =>
      one.kind === 'group' ? one.group.key === item.group.key : one.key === item.key,
    )
    return place?.key === dragged.current.key ? undefined : place
  }
  /** Where it would come to stand: a project from above goes below the last row of the other. */
  const lineAt = (place: TreeItem) => {
    // With project a above project b, a dragged over any row of b gets its line below b's last
    // row. The other way round, the line is above a's heading.
    const isFromAbove = items.findIndex(({ key }) => key === dragged.current?.key) < items.indexOf(place)
    const lastRow = place.kind === 'group' ? items.findLast(({ group }) => group.key === place.key) : place
    return isFromAbove
      ? { key: (lastRow ?? place).key, edge: 'bottom' as const }
      : { key: place.key, edge: 'top' as const }
  }

  return (item: TreeItem) => ({
    draggable: item.kind === 'group' && item.group.kind === 'project',
    'data-drop-edge': line?.key === item.key ? line.edge : undefined,
    onDragStart({ dataTransfer }: DragEvent) {
      dragged.current = item
      if (item.kind !== 'group') return
      dataTransfer.effectAllowed = 'move'
      dataTransfer.setData(PROJECT_TYPE, item.key)
    },
    onDragOver(event: DragEvent) {
      const place = placeAt(item)
      const next = place ? lineAt(place) : null
      // The event comes again and again while the pointer rests, and giving back the former object
      // spares a render each time.
      setLine((former) => (former?.key === next?.key && former?.edge === next?.edge ? former : next))
      if (!place) return
      // The browser allows a drop only where this event is cancelled, so rows that are no target
      // return before it.
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
    },
    onDrop(event: DragEvent) {
      const place = placeAt(item)
      if (!place || !dragged.current) return
      event.preventDefault()
      moveTo(items, dragged.current, place)
      end()
    },
    onDragEnd: end,
  })
}
