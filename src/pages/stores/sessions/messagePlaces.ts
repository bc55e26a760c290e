import { Store } from '../../ui/Store'
import { sessionStore } from '.'
import { canLoadMore } from './SessionHistory'
import { HISTORY_NOT_LOADED } from './types'

/** A view with more messages than this would no longer scroll well. */
const MAX_MESSAGES = 10_000

class Visits extends Store<Readonly<Record<string, number>>> {
  readonly begin = (sessionId: string): void => {
    const visits = this.getSnapshot()
    this.replace({ ...visits, [sessionId]: (visits[sessionId] ?? 0) + 1 })
  }
}

/** By session: rises when its open conversation has to begin anew, at another place. */
export const conversationVisits = new Visits({})

/** Changes with each message that the reader wants to see. */
let latestWish = 0

/** Shows the session from this message on, once it is loaded. False when it can't be reached. */
export async function showMessage(sessionId: string, clientId: string): Promise<boolean> {
  const wish = ++latestWish
  const release = sessionStore.activate(sessionId)
  try {
    const isLoaded = await loadUntil(sessionId, clientId)
    // The reader has gone on to another one.
    if (wish !== latestWish) return true
    if (!isLoaded) return false
    const openStates = sessionStore.placeOf(sessionId)?.openStates ?? new Map()
    sessionStore.notePlace(sessionId, { anchor: { clientId, offset: 0, isFound: true }, openStates })
    conversationVisits.begin(sessionId)
    return true
  } finally {
    release()
  }
}

async function loadUntil(sessionId: string, clientId: string): Promise<boolean> {
  for (;;) {
    const state = sessionStore.getSnapshot(sessionId)
    const { messages, historyLoaded, hasMoreMessages, error } = state
    if (messages.some((message) => message.clientId === clientId)) return true
    if (error?.reason === HISTORY_NOT_LOADED || messages.length > MAX_MESSAGES) return false
    if (historyLoaded && !hasMoreMessages) return false
    const changed = nextChange(sessionId)
    if (canLoadMore(state)) void sessionStore.loadMore(sessionId)
    await changed
  }
}

function nextChange(sessionId: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = sessionStore.subscribe(sessionId, () => {
      stop()
      resolve()
    })
  })
}
