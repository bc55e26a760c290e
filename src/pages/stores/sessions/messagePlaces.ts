import { Store } from '../Store'
import { sessionStore } from '.'
import { canLoadMore } from './SessionHistory'
import { HISTORY_NOT_LOADED } from './types'

/** A view with more messages than this would no longer scroll well. */
const MAX_MESSAGES = 10_000

class Visits extends Store<number> {
  readonly begin = (): void => this.replace(this.getSnapshot() + 1)
}

/** Rises when an open conversation has to begin anew, at another place. */
export const conversationVisits = new Visits(0)

/** Shows the session from this message on, once it is loaded. False when it can't be reached. */
export async function showMessage(sessionId: string, clientId: string): Promise<boolean> {
  const release = sessionStore.activate(sessionId)
  try {
    if (!(await loadUntil(sessionId, clientId))) return false
    const openStates = sessionStore.placeOf(sessionId)?.openStates ?? new Map()
    sessionStore.notePlace(sessionId, { anchor: { clientId, offset: 0 }, openStates })
    conversationVisits.begin()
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
