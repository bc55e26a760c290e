/*
 * Keeps the page in step with a search. One effect scrolls the conversation to the current place
 * after a wait, the other marks the places and repaints as the DOM changes. They run apart, so
 * marks appear at once while scrolling waits for a pause.
 */
import { type RefObject, useEffect, useRef } from 'react'
import { addressOf } from '../../stores/sessions/subagents'
import type { FindState } from './FindStore'
import { clearMarks, paintMarks } from './marks'
import { rangesOf, saidIn, showPassage } from './passages'

/** The conversation doesn't jump with every letter, nor with every step of who is in a hurry. */
const PAUSE_MS = 200
const REPAINT_MS = 80

/** Leads the reader to the place that they are at, and marks all places that the page shows now. */
export function useFoundPassages(bar: RefObject<HTMLElement | null>, recordId: string, state: FindState): void {
  const { query, places, index } = state
  const current = places[index]
  const shownQuery = useRef('')
  const steppedAt = useRef(Number.NEGATIVE_INFINITY)

  // Plain values as dependencies: a new `places` array with the same current place doesn't scroll
  // again.
  const [clientId, place] = [current?.clientId, current?.place]
  useEffect(() => {
    if (clientId === undefined || place === undefined) return
    const show = () => {
      shownQuery.current = query
      void showPassage(addressOf(recordId).sessionId, clientId, rangesOf(query), place)
    }
    const now = performance.now()
    // A new query waits, as `shownQuery` changes only once a timer fires. A step 150 ms after the
    // last one cancels any pending timer and shows at 350 ms.
    const isHasty = shownQuery.current !== query || now - steppedAt.current < PAUSE_MS
    steppedAt.current = now
    const timer = setTimeout(show, isHasty ? PAUSE_MS : 0)
    return () => clearTimeout(timer)
  }, [recordId, query, clientId, place])

  useEffect(() => {
    const view = bar.current?.closest('main')
    if (!view) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const paint = () => {
      timer = undefined
      paintPlaces(view, { query, places, index })
    }
    paint()
    // Rows come and go as the conversation scrolls, and its end grows.
    const observer = new MutationObserver(() => {
      // A pending timer stays, so a steady stream of changes can't postpone the repaint forever.
      timer ??= setTimeout(paint, REPAINT_MS)
    })
    observer.observe(view, { childList: true, characterData: true, subtree: true })
    return () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }, [bar, query, places, index])
  useEffect(() => clearMarks, [])
}

function paintPlaces(view: Element, { query, places, index }: Pick<FindState, 'query' | 'places' | 'index'>): void {
  const current = places[index]
  const found = new Set(places.map(({ clientId }) => clientId))
  // `saidIn` gathers every element of an id, so a repeated id must not be searched twice.
  const drawn = new Set([...view.querySelectorAll<HTMLElement>('[data-said]')].map(({ dataset }) => dataset.said ?? ''))
  let currentRange: Range | undefined
  const ranges = [...drawn].flatMap((clientId) => {
    if (!found.has(clientId)) return []
    const own = rangesOf(query)(saidIn(view, clientId))
    // A place past the end falls back to the last range; without ranges the index is -1 and
    // nothing is current.
    if (current?.clientId === clientId) currentRange = own[Math.min(current.place, own.length - 1)]
    return own
  })
  paintMarks(ranges, currentRange)
}
