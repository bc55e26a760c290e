import { type RefObject, useEffect, useRef, useState } from 'react'
import { openDroppedSession } from './sessionFiles/sessionFiles'
import { areShortcutsBlocked } from './shortcuts'

/**
 * Files that are dropped anywhere on the view around this box, and on no view beside it, go with its message. Answers
 * whether some are about to be.
 */
export function useFileDrop(
  box: RefObject<HTMLElement | null>,
  onFiles: (files: readonly File[], place: { readonly x: number; readonly y: number }) => void,
): boolean {
  const [isTarget, setTarget] = useState(false)
  const latest = useRef(onFiles)
  latest.current = onFiles
  useEffect(() => {
    const listeners = new AbortController()
    const { signal } = listeners
    const isHere = ({ target }: Event) => {
      const own = box.current
      return (
        own?.checkVisibility() === true && target instanceof Element && target.closest('main') === own.closest('main')
      )
    }
    const onDrag = (event: DragEvent) => {
      const { dataTransfer } = event
      const isTaken = dataTransfer?.types.includes('Files') === true && isHere(event) && !areShortcutsBlocked()
      setTarget(isTaken && event.type !== 'drop')
      if (!isTaken) return
      event.preventDefault()
      dataTransfer.dropEffect = 'copy'
      if (event.type !== 'drop') return
      const files = openDroppedSession([...dataTransfer.files])
      if (files.length) latest.current(files, { x: event.clientX, y: event.clientY })
    }
    // Before the window, which refuses what nobody wants.
    document.addEventListener('dragover', onDrag, { signal })
    document.addEventListener('drop', onDrag, { signal })
    document.addEventListener('dragleave', ({ relatedTarget }) => relatedTarget ?? setTarget(false), { signal })
    return () => listeners.abort()
  }, [box])
  return isTarget
}
