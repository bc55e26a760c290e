import type { Virtualizer } from '@tanstack/react-virtual'
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { type ReadingPlace, sessionStore, shownPart } from '../../stores/sessions'
import { returnTo } from '../../stores/sessions/messagePlaces'
import { containsMessage, itemId } from './model/timelineItems'
import type { TimelineRow } from './model/timelineRows'
import type { Following } from './useFollowing'

/** Until the rows around the place have their real heights. */
const SETTLE_MS = 300

interface View {
  readonly viewport: RefObject<HTMLElement | null>
  readonly virtualizer: Virtualizer<HTMLDivElement, Element>
  readonly rows: readonly TimelineRow[]
  readonly historyLoaded: boolean
  readonly following: Following
}

/** How the reader left the session, for the first render of its view. */
export function useLastPlace(sessionId: string): ReadingPlace {
  const [place] = useState(() => sessionStore.placeOf(sessionId) ?? { anchor: null, openStates: new Map() })
  return place
}

/** Takes the view back to where the reader left it, and remembers where they leave it now. */
export function useReadingPlace(sessionId: string, { anchor, openStates }: ReadingPlace, view: View): void {
  const { viewport, virtualizer, rows, historyLoaded, following } = view
  const latest = useRef(view)
  latest.current = view
  const target = useRef(anchor)
  const wasThere = useRef(false)

  // Holds the place through every commit, since rows get their heights one after the other.
  useLayoutEffect(() => {
    if (!target.current || !historyLoaded || !viewport.current) return
    const { clientId, offset } = target.current
    const index = rows.findIndex((row) => row.type === 'item' && containsMessage(row.item, clientId))
    if (index < 0) {
      // What was there and is gone has given way to another place, to which the reader is being led.
      if (!wasThere.current) {
        const { messages } = shownPart(sessionStore.getSnapshot(sessionId))
        if (!messages.some((message) => message.clientId === clientId)) void returnTo(sessionId, target.current)
        following.follow()
      }
      target.current = null
      return
    }
    wasThere.current = true
    const [start = 0] = virtualizer.getOffsetForIndex(index, 'start') ?? []
    viewport.current.scrollTop = start + offset
  })
  useEffect(() => {
    if (!historyLoaded) return
    const timer = setTimeout(() => {
      target.current = null
    }, SETTLE_MS)
    return () => clearTimeout(timer)
  }, [historyLoaded])

  useLayoutEffect(
    () => () => sessionStore.notePlace(sessionId, { anchor: placeIn(latest.current), openStates }),
    [sessionId, openStates],
  )
}

function placeIn({ viewport, virtualizer, rows, following }: View): ReadingPlace['anchor'] {
  const top = viewport.current?.scrollTop
  if (following.isFollowing || top === undefined) return null
  const first = virtualizer.getVirtualItemForOffset(top)
  const row = first && rows[first.index]
  return first && row?.type === 'item' ? { clientId: itemId(row.item), offset: top - first.start } : null
}

const FOUND_MS = 3000

/** The message that a search has just led to. Later it is one like all others. */
export function useFoundMessage({ anchor }: ReadingPlace): string | undefined {
  const [found, setFound] = useState(anchor?.isFound ? anchor.clientId : undefined)
  useEffect(() => {
    const timer = setTimeout(() => setFound(undefined), FOUND_MS)
    return () => clearTimeout(timer)
  }, [])
  return found
}
