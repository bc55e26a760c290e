// What the page knows of its sessions. Begin with `types.ts`, the state that views read through `useSession`. `record.ts`
// holds one session with what only its changes need; pure functions change it: `sessionEvents.ts` for what the agent does,
// `storedRows.ts` for what the host has stored, `inputs.ts` for what the user sends. `SessionRecords` keeps all records and
// tells the views, `LiveSessionStore` listens to the host and carries out what the user does. `SessionListStore` is the list
// beside them.

import { useCallback, useSyncExternalStore } from 'react'
import { bridgeOf, followSession, hostBridge, linkedDevices, listenToSessions, sessionPlaces } from '../../host'
import { createPageLogger } from '../../log'
import { BeginsElsewhere } from './BeginsElsewhere'
import { createKeptAnswers } from './keptAnswers'
import { LiveSessionStore } from './LiveSessionStore'
import { onNextFrame } from './onNextFrame'
import { SendsElsewhere } from './SendsElsewhere'
import type { SessionState } from './types'

export { shownPart } from './excerpts'
export { canLoadMore } from './SessionHistory'
export {
  type AnswerDraft,
  HISTORY_NOT_LOADED,
  type QuestionDraft,
  type ReadingPlace,
  type SessionState,
  type SessionTurnStatus,
} from './types'

const untilBack = (sessionId: string, givenUp: AbortSignal) =>
  linkedDevices.untilBack(sessionPlaces.deviceOf(sessionId) ?? '', givenUp)

export const beginsElsewhere = new BeginsElsewhere({ untilBack })

export const sendsElsewhere = new SendsElsewhere({
  bridgeOf,
  messagesOf: (sessionId) => sessionStore.getSnapshot(sessionId).messages,
  untilBack,
})

/** Every session that this page knows, kept in step with the host. */
export const sessionStore = new LiveSessionStore({
  bridgeOf,
  listenToSessions,
  followSession,
  async readSeen(sessionId) {
    const deviceId = sessionPlaces.deviceOf(sessionId)
    return deviceId === undefined ? null : hostBridge.deviceLink.mirror.getMessages(deviceId, sessionId)
  },
  isThere: (sessionId) => linkedDevices.isOnline(sessionPlaces.deviceOf(sessionId) ?? ''),
  send: (sessionId, input) =>
    sessionPlaces.deviceOf(sessionId)
      ? sendsElsewhere.send(sessionId, input)
      : bridgeOf(sessionId).maker.send(sessionId, input),
  schedule: onNextFrame,
  keptAnswers: createKeptAnswers(sessionStorage),
  warn: createPageLogger('renderer/sessions').warn,
  now: Date.now,
})

/**
 * A part of one session's state; the view renders again when that part changes. The selector must answer the same
 * identity for the same state: select what is there, derive in the view.
 */
export function useSession<Selected>(sessionId: string, selector: (state: SessionState) => Selected): Selected {
  const subscribe = useCallback((listener: () => void) => sessionStore.subscribe(sessionId, listener), [sessionId])
  return useSyncExternalStore(subscribe, () => selector(sessionStore.getSnapshot(sessionId)))
}
