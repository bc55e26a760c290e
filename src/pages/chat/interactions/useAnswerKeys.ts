import { type RefObject, useEffect, useRef } from 'react'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { usePaneInUse } from '../../frame'

/** A key that was meant for another window, or for the question before, is no answer. */
const LATE_KEY_MS = 500
/** The next question often follows the last one. */
export const NEXT_QUESTION_MS = 1000

/**
 * A digit leads to an answer, and the Enter key gives it. So whoever begins to write with a digit has answered nothing: with the
 * next letter all of it goes where the user writes. In a text, keys only write.
 */
export function useAnswerKeys(requests: RefObject<HTMLElement | null>, write: (text: string) => void): void {
  const isPaneInUse = usePaneInUse()
  const latest = useRef({ write, isPaneInUse })
  latest.current = { write, isPaneInUse }
  useEffect(() => {
    const listeners = new AbortController()
    const options = { signal: listeners.signal, capture: true }
    let focusedAt = Number.NEGATIVE_INFINITY
    let askedAt = Number.NEGATIVE_INFINITY
    /** Digits that have led to an answer and can still turn out to begin a text. */
    let typed = ''
    let ledTo: Element | null = null

    const onKeyDown = (event: KeyboardEvent) => {
      const { key, target } = event
      if (key === 'Shift' || event.isComposing || event.keyCode === 229) return
      const place = requests.current
      if (place) askedAt = event.timeStamp
      else if (event.timeStamp - askedAt > NEXT_QUESTION_MS) return
      if (target !== ledTo) typed = ''
      const isAtRest = target === document.body || target === place
      const isAnswer = target instanceof HTMLElement && place?.contains(target) && target.matches(ANSWERS)
      const isFree = !event.altKey && !event.ctrlKey && !event.metaKey && !areShortcutsBlocked()
      if (!(isAtRest || isAnswer) || !isFree || !latest.current.isPaneInUse()) return
      const take = () => {
        event.preventDefault()
        event.stopPropagation()
      }
      if (key === 'Enter') {
        typed = ''
        const isLate = event.repeat || event.timeStamp - focusedAt < LATE_KEY_MS
        if (isLate || isAtRest) take()
        if (!isLate && isAtRest) place?.querySelector<HTMLElement>('[aria-keyshortcuts~="Enter"]')?.click()
        return
      }
      const answer = /^[1-9]$/.test(key) && place?.querySelector<HTMLElement>(`[aria-keyshortcuts~="${key}"]`)
      const isEarly = /^[1-9]$/.test(key) && !place
      if (answer || isEarly) {
        take()
        if (event.repeat) return
        typed += key
        ledTo = answer || (target as Element)
        if (answer instanceof HTMLInputElement) answer.click()
        if (answer) answer.focus()
      } else if (key.length === 1 && typed) {
        take()
        latest.current.write(typed + key)
        typed = ''
      } else typed = ''
    }
    window.addEventListener('keydown', onKeyDown, options)
    window.addEventListener(
      'focus',
      (event) => {
        if (event.target === window) focusedAt = event.timeStamp
      },
      options,
    )
    return () => listeners.abort()
  }, [requests])
}

const ANSWERS = '[aria-keyshortcuts]'
