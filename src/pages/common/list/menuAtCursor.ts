import type { MouseEvent } from 'react'

/** How far from the start of its row a menu opens. */
const INDENT = 24

/** A menu that was asked for by a key is about the row with the cursor, and opens there. */
export function openMenuAtCursor(event: MouseEvent<HTMLElement>): void {
  const row = event.currentTarget.querySelector('[data-cursor]')
  if (event.button === 2 || !row) return
  event.preventDefault()
  const { left, bottom } = row.getBoundingClientRect()
  const place = { clientX: left + INDENT, clientY: bottom, bubbles: true, cancelable: true }
  row.dispatchEvent(new window.MouseEvent('contextmenu', place))
}
