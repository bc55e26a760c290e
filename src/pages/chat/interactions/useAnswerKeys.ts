import { useEffect, useRef } from 'react'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { usePaneInUse } from '../../frame'

/** Nobody has read what stands there for less. */
export const READING_MS = 500

/** The answers by their number, and the first by Enter: while nothing is being written and the card can have been read. */
export function useAnswerKeys(answers: readonly ((() => void) | undefined)[], canAnswer: () => boolean): void {
  const isPaneInUse = usePaneInUse()
  const latest = useRef({ answers, canAnswer, isPaneInUse })
  latest.current = { answers, canAnswer, isPaneInUse }
  useEffect(() => {
    const listeners = new AbortController()
    const { signal } = listeners
    let seenSince = document.hasFocus() ? performance.now() : Number.POSITIVE_INFINITY
    const onKeyDown = (event: KeyboardEvent) => {
      const isPlain = !event.altKey && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.repeat
      if (!isPlain || event.isComposing || event.keyCode === 229 || areShortcutsBlocked()) return
      const { answers, canAnswer, isPaneInUse } = latest.current
      if (!isPaneInUse()) return
      const answer = answers[event.key === 'Enter' ? 0 : Number(event.key) - 1]
      if (!answer || !isAtRest(event.target) || performance.now() - seenSince < READING_MS || !canAnswer()) return
      event.preventDefault()
      event.stopPropagation()
      answer()
    }
    window.addEventListener('keydown', onKeyDown, { signal, capture: true })
    const noteFocus = () => {
      seenSince = document.hasFocus() ? performance.now() : Number.POSITIVE_INFINITY
    }
    window.addEventListener('focus', noteFocus, { signal })
    window.addEventListener('blur', noteFocus, { signal })
    return () => listeners.abort()
  }, [])
}

/** No button, field or menu that has a use of its own for the key. */
const isAtRest = (target: EventTarget | null) =>
  target === document.body ||
  (target instanceof HTMLElement && (target.isContentEditable || target.matches('[data-requests]')))
