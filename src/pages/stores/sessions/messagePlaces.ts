import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { bridgeOf } from '../../host'
import { Store } from '../../ui/Store'
import { sessionStore } from '.'
import { addressOf, recordIdOfMessage } from './subagents'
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

class AwaitedPlaces extends Store<ReadonlySet<string>> {
  /** The answer ends it. */
  readonly add = (sessionId: string): (() => void) => {
    this.replace(new Set(this.getSnapshot()).add(sessionId))
    return () => this.replace(new Set([...this.getSnapshot()].filter((id) => id !== sessionId)))
  }
}

/** Sessions that open at a place which is still being read. Their end would only flash up. */
export const awaitedPlaces = new AwaitedPlaces(new Set())

/** Changes with each message that the reader wants to see. */
let latestWish = 0

/** Shows the session, or the subagent that said it, from this message on. False when it can't be reached. */
export async function showMessage(sessionId: string, clientId: string): Promise<boolean> {
  const wish = ++latestWish
  const ends = sessionStore.isViewed(sessionId) ? [] : [awaitedPlaces.add(sessionId)]
  ends.push(sessionStore.activate(sessionId))
  try {
    let recordId = sessionId
    let isThere = await sessionStore.reveal(sessionId, clientId)
    const message = isThere ? undefined : await readMessage(sessionId, clientId)
    if (message?.parentToolUseId) {
      recordId = recordIdOfMessage(sessionId, message)
      ends.push(sessionStore.activate(recordId))
      isThere = await sessionStore.reveal(recordId, clientId)
    }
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
    for (const end of ends) end()
  }
}

async function readMessage(sessionId: string, clientId: string): Promise<SessionMessage | undefined> {
  const [message] = await bridgeOf(sessionId)
    .localDb.messages.getMany(sessionId, [clientId])
    .catch(() => [])
  return message
}

const FIRST_ROWS = 20

/** Takes the reader to the first message of a conversation, however much lies before it. */
export async function showBeginning(recordId: string): Promise<void> {
  const { sessionId, parentToolUseId } = addressOf(recordId)
  const request = { limit: FIRST_ROWS, fromStart: true, cutsResults: true, ...(parentToolUseId && { parentToolUseId }) }
  const { messages } = await bridgeOf(sessionId).localDb.messages.list(sessionId, request)
  // Not everything that is stored has a row of its own.
  const first = messages.find(({ role }) => role === 'user') ?? messages[0]
  if (first) await returnTo(recordId, { clientId: first.clientId, offset: 0 })
}

/** Takes the reader back to where they left a conversation of which no more than the end was kept. */
export async function returnTo(recordId: string, anchor: ReadingAnchor): Promise<void> {
  const wish = ++latestWish
  const isThere = await sessionStore.reveal(recordId, anchor.clientId)
  if (!isThere || wish !== latestWish) return
  sessionStore.notePlace(recordId, { anchor, openStates: sessionStore.placeOf(recordId)?.openStates ?? new Map() })
  conversationVisits.begin(recordId)
}
