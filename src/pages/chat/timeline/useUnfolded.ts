/*
 * Follows the path from the outermost item down to the anchored message and marks what folds on it
 * as open in the shared openStates map.
 */
import { useRef } from 'react'
import type { ReadingPlace } from '../../stores/sessions'
import { containsMessage, itemId, type TimelineItem } from './model/timelineItems'

/** What a search has led to is not folded up. */
export function useUnfolded({ anchor, openStates }: ReadingPlace, items: readonly TimelineItem[]): void {
  const isDone = useRef(false)
  // Waits for both the anchor and the items, then works once, so a group folded later stays
  // folded.
  if (isDone.current || !anchor?.isFound || !items.length) return
  isDone.current = true
  unfold(items, anchor.clientId, openStates, 'group')
}

function unfold(
  items: readonly TimelineItem[],
  clientId: string,
  openStates: Map<string, boolean>,
  level: 'group' | 'inner',
): void {
  const item = items.find((one) => containsMessage(one, clientId))
  if (item?.type === 'message' && item.message.role === 'user') openStates.set(`user-${clientId}`, true)
  if (item?.type !== 'work_group') return
  // The outermost key begins with group-, deeper ones with inner-.
  openStates.set(`${level}-${itemId(item)}`, true)
  unfold(item.children, clientId, openStates, 'inner')
}
