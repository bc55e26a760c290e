import { bridgeOf, hostBridge } from '../../host'
import { SessionListStore } from './SessionListStore'
import { untilAtRest } from './untilAtRest'

const A_FRAME_MS = 16

const host = {
  list: hostBridge.localDb.sessions.list,
  sessionsOf: (sessionId: string) => bridgeOf(sessionId).localDb.sessions,
  pushes: hostBridge.localDb.sessionsPush,
  untilAtRest,
  soon: (show: () => void) => void setTimeout(show, A_FRAME_MS),
}

/** The sessions that the user works with, newest first. */
export const sessionList = new SessionListStore({ ...host, status: 'active' })

/** Those that were put away. Only read while they are shown. */
export const archivedSessions = new SessionListStore({ ...host, status: 'archived' })
