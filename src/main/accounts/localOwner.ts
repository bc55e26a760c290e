import fs from 'node:fs'
import path from 'node:path'
import type { Logger } from '../foundation/types'
import type { OwnerBoundary } from './ownerBoundary'
import { createOwnerFolders } from './ownerFolders'
import { type AppSession, type AppSessions, LOCAL_DATA_OWNER_ID } from './types'

/** These lay beside the folders of the owners before what one of them allows was his alone. */
const FORMER_PLACES = ['standing-permissions.json', 'trusted-folders.json']

export interface LocalOwnerOptions {
  readonly userDataDir: string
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
  const { sessions, boundary, userDataDir, passive, log } = options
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
    try {
      moveFormerFiles(userDataDir)
    } catch (error) {
      log.warn('what the user has allowed for good is asked again', { error })
    }
  }
  return sessions.getActiveAppSession()
}

function moveFormerFiles(userDataDir: string): void {
  const folder = createOwnerFolders(userDataDir, () => LOCAL_DATA_OWNER_ID).ownerDir(LOCAL_DATA_OWNER_ID)
  for (const name of FORMER_PLACES) {
    const [former, own] = [path.join(userDataDir, name), path.join(folder, name)]
    if (!fs.existsSync(former) || fs.existsSync(own)) continue
    fs.mkdirSync(folder, { recursive: true })
    fs.renameSync(former, own)
  }
}
