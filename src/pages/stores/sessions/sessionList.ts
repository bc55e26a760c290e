import type { SessionStatus } from '@marnu/maker-shared/sessionRecords'
import {
  bridgeOf,
  bridgeOfDevice,
  claimSession,
  followSessionsOf,
  hostBridge,
  linkedDevices,
  sessionPlaces,
} from '../../host'
import { AllSessions } from './AllSessions'
import { SessionListStore } from './SessionListStore'
import { untilAtRest } from './untilAtRest'

const A_FRAME_MS = 16

const common = {
  sessionsOf: (sessionId: string) => bridgeOf(sessionId).localDb.sessions,
  untilAtRest,
  soon: (show: () => void) => void setTimeout(show, A_FRAME_MS),
}

type Listed = Exclude<SessionStatus, 'deleted'>

const listHere = (status: Listed) => {
  const { sessions, sessionsPush } = hostBridge.localDb
  return new SessionListStore({ ...common, list: sessions.list, pushes: sessionsPush, status })
}

const withOthers = (own: SessionListStore, status: Listed) =>
  new AllSessions({
    own,
    listOf(deviceId, seen) {
      const { sessions, sessionsPush } = bridgeOfDevice(deviceId).localDb
      const list: typeof sessions.list = seen ? async ({ before }) => (before ? [] : seen) : sessions.list
      return new SessionListStore({ ...common, list, pushes: sessionsPush, status })
    },
    seenOn: (deviceId) => (status === 'active' ? linkedDevices.seenOn(deviceId) : []),
    computers: linkedDevices,
    follow: followSessionsOf,
    deviceOf: sessionPlaces.deviceOf,
    claim: claimSession,
  })

/** Those of this computer alone, for what can't reach further. */
export const ownSessions = listHere('active')

/** The sessions that the user works with, on all computers, newest first. */
export const sessionList = withOthers(ownSessions, 'active')

export const ownArchive = listHere('archived')

/** Those that were put away. Only read while they are shown. */
export const archivedSessions = withOthers(ownArchive, 'archived')

/** Asked with each thing that another computer tells. */
const ids = new WeakMap<object, ReadonlySet<string>>()

sessionPlaces.knowOwn((sessionId) =>
  [ownSessions, ownArchive].some((list) => {
    const { rows } = list.getSnapshot()
    const known = ids.get(rows) ?? new Set(rows.map(({ id }) => id))
    ids.set(rows, known)
    return known.has(sessionId)
  }),
)
