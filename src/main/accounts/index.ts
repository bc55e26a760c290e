/*
 * Wires the account services for one user-data folder into a single object. The session store, the
 * owner boundary and the owner's stay are made once and shared, so folder paths and secrets follow
 * the owner whom the session names at the time of each call. The session store gets the writer of
 * the persisted mode, and readLastMode reads the same file back.
 */
import type { StringEncryption } from '../../shell/types'
import { createLogger } from '../foundation/logger'
import { createAppSessions } from './appSession'
import { enterOwner } from './enterOwner'
import { createOwnerBoundary } from './ownerBoundary'
import { createOwnerFolders } from './ownerFolders'
import { createOwnerStay } from './ownerStay'
import { createPersistedAppSession } from './persistedSession'
import { createSecrets } from './secrets'
import type { Accounts } from './types'

export { AuthApiError } from './authApiError'
export * from './credentialKeys'
export { createOwnerStay } from './ownerStay'
export { hasPersistedSessionHint } from './persistedSession'
export * from './types'

export interface AccountsOptions {
  readonly userDataDir: string
  readonly encryption: StringEncryption
  /** True for a second instance on the same user data. It never rewrites what the first one persists. */
  readonly passive?: boolean
}

/** Whose data the host works on, where it lies, and the secrets that belong to it. */
export function createAccounts({ userDataDir, encryption, passive = false }: AccountsOptions): Accounts {
  const log = createLogger('accounts')
  const persisted = createPersistedAppSession(userDataDir)
  const sessions = createAppSessions({ persistMode: persisted.writeMode, log })
  const boundary = createOwnerBoundary({ userDataDir, passive, log })
  const stay = createOwnerStay(log)

  return {
    ...sessions,
    ...createOwnerFolders(userDataDir, () => sessions.getActiveAppSession().dataOwnerId),
    ...boundary,
    ...stay,
    secrets: createSecrets({ userDataDir, encryption, session: sessions, log }),
    readLastMode: persisted.readMode,
    // The call inside reaches the imported function, not this method. The leaving flag that
    // endOwnerWork sets is cleared only after the session is committed, so until then
    // isOwnerLeaving still answers true.
    async enterOwner(mode, ownerId) {
      const entered = await enterOwner({ sessions, boundary, userDataDir, passive, log }, mode, ownerId)
      stay.ownerEntered()
      return entered
    },
  }
}
