import type { Logger } from '../foundation/types'
import type { OwnerBoundary } from './ownerBoundary'
import { type AppSession, type AppSessions, LOCAL_DATA_OWNER_ID } from './types'

export interface LocalOwnerOptions {
  readonly sessions: AppSessions
  readonly boundary: OwnerBoundary
  readonly passive: boolean
  readonly log: Logger
}

/**
 * Commits the owner of a start without an account. The app is usable in every case: what can't be settled on disk (a
 * full disk, another instance that holds the lock) leaves a volatile session, and owner-bound shared files stay locked.
 */
export async function startLocalOwner(options: LocalOwnerOptions): Promise<AppSession> {
  const { sessions, boundary, passive, log } = options
  if (passive) {
    sessions.commitVolatileAppSession('local')
  } else {
    const release = sessions.beginAppSessionBoundary()
    try {
      const isSettled = boundary.isGhostSkillProjectionBoundaryStableForOwner(LOCAL_DATA_OWNER_ID)
      if (isSettled) sessions.commitActiveAppSession('local')
      else await boundary.commitOwner(LOCAL_DATA_OWNER_ID, () => sessions.commitActiveAppSession('local'))
    } catch (error) {
      log.warn('local owner could not be settled; the session is volatile', { error })
      sessions.commitVolatileAppSession('local')
    } finally {
      release()
    }
  }
  return sessions.getActiveAppSession()
}
