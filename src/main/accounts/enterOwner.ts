import fs from 'node:fs'
import path from 'node:path'
import type { Logger } from '../foundation/types'
import type { OwnerBoundary } from './ownerBoundary'
import { createOwnerFolders } from './ownerFolders'
import { type AppSession, type AppSessionMode, type AppSessions, LOCAL_DATA_OWNER_ID } from './types'

/** These lay beside the folders of the owners before what one of them allows and pays was his alone. */
const FORMER_PLACES = [
  'standing-permissions.json',
  'trusted-folders.json',
  'subagent-model-settings.json',
  'auxiliary-model-settings.json',
  'skill-hub.json',
  'tool-groups.json',
]

export interface EnterOwnerOptions {
  readonly userDataDir: string
  readonly sessions: AppSessions
  readonly boundary: OwnerBoundary
  readonly passive: boolean
  readonly log: Logger
}

/**
 * Commits whose data the host works on from now on. The app is usable in every case: what can't be settled on disk (a
 * full disk, another instance that holds the lock) leaves a volatile session, and owner-bound shared files stay locked.
 */
export async function enterOwner(
  options: EnterOwnerOptions,
  mode: AppSessionMode,
  accountOwnerId?: string,
): Promise<AppSession> {
  const { sessions, boundary, userDataDir, passive, log } = options
  if (passive) return sessions.commitVolatileAppSession(mode, accountOwnerId)
  const ownerId = mode === 'local' ? LOCAL_DATA_OWNER_ID : (accountOwnerId ?? null)
  const commit = () => sessions.commitActiveAppSession(mode, accountOwnerId)
  const release = sessions.beginAppSessionBoundary()
  try {
    if (boundary.isGhostSkillProjectionBoundaryStableForOwner(ownerId)) commit()
    else await boundary.commitOwner(ownerId, commit)
  } catch (error) {
    log.warn('the owner could not be settled; the session is volatile', { error })
    sessions.commitVolatileAppSession(mode, accountOwnerId)
  } finally {
    release()
  }
  try {
    if (mode === 'local') moveFormerFiles(userDataDir)
  } catch (error) {
    log.warn('what the user has allowed for good is asked again', { error })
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
