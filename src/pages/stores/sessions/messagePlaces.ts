import { hostBridge } from '../../host'
import { Store } from '../../ui/Store'
import { sessionStore } from '.'
import { recordIdOfMessage } from './subagents'
import { taskFocus } from './taskFocus'
import type { ReadingAnchor } from './types'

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

/** Shows the session, or the subagent that said it, from this message on. False when it can't be reached. */
export async function showMessage(sessionId: string, clientId: string): Promise<boolean> {
  const wish = ++latestWish
  const [message] = await hostBridge.localDb.messages.getMany(sessionId, [clientId]).catch(() => [])
  const recordId = message ? recordIdOfMessage(sessionId, message) : sessionId
  const release = sessionStore.activate(recordId)
  try {
    const isThere = await sessionStore.reveal(recordId, clientId)
    // The reader has gone on to another one.
    if (wish !== latestWish) return true
    if (!isThere) return false
    const openStates = sessionStore.placeOf(recordId)?.openStates ?? new Map()
    sessionStore.notePlace(recordId, { anchor: { clientId, offset: 0, isFound: true }, openStates })
    conversationVisits.begin(recordId)
    if (message?.parentToolUseId) taskFocus.open(sessionId, message.parentToolUseId)
    else taskFocus.close(sessionId)
    return true
  } finally {
    release()
  }
}

/** Takes the reader back to where they left a conversation of which no more than the end was kept. */
export async function returnTo(recordId: string, anchor: ReadingAnchor): Promise<void> {
  const wish = ++latestWish
  const isThere = await sessionStore.reveal(recordId, anchor.clientId)
  if (!isThere || wish !== latestWish) return
  sessionStore.notePlace(recordId, { anchor, openStates: sessionStore.placeOf(recordId)?.openStates ?? new Map() })
  conversationVisits.begin(recordId)
}
