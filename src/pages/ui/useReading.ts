import { type RefCallback, useCallback, useEffect, useState } from 'react'

/** Nobody has read what stands there for less. */
const READING_MS = 500

/** Whether a question stood there long enough, so that an answer means it and not what stood there before. */
export interface Reading {
  readonly isRead: boolean
  /** Belongs to an element behind whatever can reach out of sight: that has to be seen to its end. */
  readonly end: RefCallback<HTMLElement>
  /** A part is out of sight just now. */
  readonly isCut: boolean
  /** Leads on to what was not seen yet. */
  readonly goOn: () => void
}

/** For everything that the user allows by a key or a click. With another subject it begins anew. */
export function useReading(subject: unknown = true): Reading {
  const [unseen, setUnseen] = useState<readonly HTMLElement[]>([])
  const [hidden, setHidden] = useState<readonly HTMLElement[]>([])
  const end = useCallback(
    (element: HTMLElement | null) => {
      if (!element || !subject) return
      const without = (some: readonly HTMLElement[]) => some.filter((one) => one !== element)
      setUnseen((some) => [...some, element])
      const observer = new IntersectionObserver((entries) => {
        const isSeen = entries.at(-1)?.isIntersecting ?? true
        setHidden((some) => (isSeen ? without(some) : [...without(some), element]))
        if (isSeen) setUnseen(without)
      })
      observer.observe(element)
      return () => {
        observer.disconnect()
        setUnseen(without)
        setHidden(without)
      }
    },
    [subject],
  )
  return {
    isRead: useStanding(!unseen.length && subject),
    end,
    isCut: hidden.length > 0,
    goOn: () => scrollOn(unseen[0] ?? hidden[0]),
  }
}

/** What can lie over a question: a second click often follows the one that closes it. */
const COVERS = '[data-blocks-shortcuts], [role="menu"], [role="listbox"]'

function useStanding(subject: unknown): boolean {
  const [read, setRead] = useState<unknown>()
  useEffect(() => {
    if (!subject) return
    const listeners = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    const begin = () => {
      clearTimeout(timer)
      setRead(undefined)
      if (!document.hidden) timer = setTimeout(() => setRead(subject), READING_MS)
    }
    begin()
    document.addEventListener('visibilitychange', begin, listeners)
    let covers = document.querySelectorAll(COVERS).length
    const observer = new MutationObserver(() => {
      const now = document.querySelectorAll(COVERS).length
      if (now !== covers) begin()
      covers = now
    })
    observer.observe(document.body, { childList: true })
    return () => {
      listeners.abort()
      observer.disconnect()
      clearTimeout(timer)
    }
  }, [subject])
  return Boolean(subject) && read === subject
}

function scrollOn(end: HTMLElement | undefined): void {
  for (let box = end?.parentElement; box; box = box.parentElement) {
    const isCut = box.scrollTop + box.clientHeight < box.scrollHeight - 1
    if (!isCut || !/auto|scroll/.test(getComputedStyle(box).overflowY)) continue
    box.scrollBy({ top: box.clientHeight * 0.85 })
    return
  }
}
