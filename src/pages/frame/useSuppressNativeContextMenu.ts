/*
 * Cancels the context menu of the browser unless the click hits an editable field or the selected
 * text itself. One listener on the window decides this for the whole page.
 */
import { useEffect } from 'react'

/** The browser's own menu opens only where it edits or copies text. */
export function useSuppressNativeContextMenu(): void {
  useEffect(() => {
    const onContextMenu = (event: MouseEvent) => {
      if (!isEditable(event.target) && !isOverSelection(event)) event.preventDefault()
    }
    window.addEventListener('contextmenu', onContextMenu)
    return () => window.removeEventListener('contextmenu', onContextMenu)
  }, [])
}

/**
 * Leaves out the kinds of input that hold no text to edit.
 */
const textInputs = 'input:not([type=checkbox],[type=radio],[type=button],[type=range],[type=color],[type=file])'

function isEditable(target: EventTarget | null): boolean {
  return (
    target instanceof Element && target.closest(`${textInputs}, textarea, select, [contenteditable="true"]`) !== null
  )
}

function isOverSelection({ clientX, clientY }: MouseEvent): boolean {
  const selection = window.getSelection()
  if (!selection || selection.isCollapsed) return false
  // Compares with the rectangles of each range instead of one box around all, so that the empty
  // space beside a short selected line doesn't count.
  return Array.from({ length: selection.rangeCount }, (_, index) => selection.getRangeAt(index))
    .flatMap((range) => [...range.getClientRects()])
    .some(({ left, right, top, bottom }) => clientX >= left && clientX <= right && clientY >= top && clientY <= bottom)
}
