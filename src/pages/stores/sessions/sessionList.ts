import { hostBridge } from '../../host'
import { isCurrentOwner } from './isCurrentOwner'
import { SessionListStore } from './SessionListStore'

export type { SessionListState } from './SessionListStore'

/** The sessions of this computer, newest first. */
export const sessionList = new SessionListStore({
  sessions: hostBridge.localDb.sessions,
  pushes: hostBridge.localDb.sessionsPush,
  isCurrentOwner,
})
