/*
 * Keeps the active session in memory and hands out copies of it. Commits go through `commit`,
 * which raises the generation and, on a real change of mode or owner, also the epoch. Work started
 * for an owner captures a scope and later asks whether it is still current. Open boundaries mark
 * the time in between, when keyed scopes don't count as current and account features are refused.
 */
import { createHook } from '@marnu/maker-shared/hook'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isSameOwnerStamp } from '@marnu/maker-shared/owner'
import { dataOwnerStorageKey } from '../foundation/ownerStorageKey'
import type { Logger } from '../foundation/types'
import {
  type AppCapabilities,
  type AppSession,
  type AppSessionMode,
  type AppSessions,
  LOCAL_DATA_OWNER_ID,
  type OwnerChange,
} from './types'

export interface AppSessionOptions {
  /** Keeps the mode for the next start. Throws when it can't. */
  readonly persistMode: (mode: AppSessionMode) => void
  readonly log: Logger
}

export function createAppSessions({ persistMode, log }: AppSessionOptions): AppSessions {
  // Replaced as a whole and never changed in place, so copies handed out earlier keep their
  // values.
  let active: AppSession = { mode: 'signed-out', dataOwnerId: null, generation: 0 }
  /** Counts the changes of mode or owner, so that a forced commit of the same owner leaves the scope key alone. */
  let ownerEpoch = 0
  // A count and not a flag, because boundaries can overlap: the switch is over when the last one
  // is released.
  let openBoundaries = 0
  const hook = createHook<(change: OwnerChange) => void>(() => {})

  function commit(mode: AppSessionMode, ownerId: string | undefined, force: boolean, stable: boolean): AppSession {
    const dataOwnerId = resolveOwner(mode, ownerId)
    const changed = mode !== active.mode || dataOwnerId !== active.dataOwnerId
    // Returns before anything is saved or counted, so repeating a commit is harmless to running
    // work.
    if (!changed && !force) return { ...active }
    // Comes before the changes in memory: when saving throws, session, epoch and generation stay
    // as they were.
    if (stable) persistMode(mode)
    if (changed) {
      // Must run before `active` is replaced, as the hook may read the former session. If it
      // throws, that session remains.
      hook.call({ previous: { ...active }, next: { mode, dataOwnerId } })
      ownerEpoch++
    }
    active = { mode, dataOwnerId, generation: active.generation + 1 }
    log.info(`${stable ? 'stable' : 'volatile'} app session committed`, active)
    return { ...active }
  }

  const sessions: AppSessions = {
    appSessionCommitBoundaryHook: hook,
    getActiveAppSession: () => ({ ...active }),
    commitActiveAppSession: (mode, ownerId, force = false) => commit(mode, ownerId, force, true),
    commitVolatileAppSession: (mode, ownerId, force = false) => commit(mode, ownerId, force, false),

    beginAppSessionBoundary() {
      // Belongs to this one boundary, so releasing it twice lowers the count once.
      let open = true
      openBoundaries++
      return () => {
        if (open) openBoundaries--
        open = false
      }
    },
    isAppSessionBoundaryPending: () => openBoundaries > 0,

    activeOwnerScopeKey() {
      if (active.dataOwnerId === null) throw new Error('no data owner is active')
      // The epoch tells two stays of one owner apart: local, signed out and local again gives a
      // key ending in `#1` and then one in `#3`.
      return `${dataOwnerStorageKey(active.dataOwnerId)}#${ownerEpoch}`
    },
    // The null check comes before the key is built, since `activeOwnerScopeKey` throws without an
    // owner.
    isOwnerScopeCurrent: (key) =>
      openBoundaries === 0 && active.dataOwnerId !== null && sessions.activeOwnerScopeKey() === key,
    captureDataOwnerBroadcastScope() {
      const ownerStamp = sessions.getActiveDataOwnerPushStamp()
      return active.dataOwnerId === null
        ? { ownerStamp }
        : { ownerScopeKey: sessions.activeOwnerScopeKey(), ownerStamp }
    },
    // With a key a forced commit of the same owner doesn't matter. A bare stamp is compared by
    // generation too and goes stale then.
    isDataOwnerBroadcastScopeCurrent: ({ ownerScopeKey, ownerStamp }) =>
      ownerScopeKey === undefined
        ? isSameOwnerStamp(ownerStamp, sessions.getActiveDataOwnerPushStamp())
        : sessions.isOwnerScopeCurrent(ownerScopeKey),
    getActiveDataOwnerPushStamp: () => ({ dataOwnerId: active.dataOwnerId, ownerGeneration: active.generation }),

    getAppCapabilities: () => deriveAppCapabilities(active.mode, openBoundaries > 0),
    requireAppCapability(capability, message = 'This feature requires a Marnu account.') {
      if (sessions.getAppCapabilities()[capability]) return
      // Capabilities are off during a switch even for a signed-in user, so this is asked first to
      // tell "try again" from "not allowed".
      if (openBoundaries > 0) {
        throwIpcError('PRECONDITION_FAILED', 'App session is switching; retry after the owner boundary settles.')
      }
      throwIpcError('PERMISSION_DENIED', message)
    },
  }
  return sessions
}

/** While the owner changes nothing that needs an account may start. */
function deriveAppCapabilities(mode: AppSessionMode, boundaryPending: boolean): AppCapabilities {
  const signedIn = mode === 'cloud' && !boundaryPending
  return { canUseMarnuAccountServices: signedIn, canUseMarnuGateway: signedIn, canUseDeviceLink: signedIn }
}

function resolveOwner(mode: AppSessionMode, ownerId: string | undefined): string | null {
  if (mode === 'local') return LOCAL_DATA_OWNER_ID
  if (mode === 'signed-out') return null
  const verified = ownerId?.trim()
  // An id of blanks only is trimmed to nothing and refused like a missing one.
  if (!verified) throw new Error('cloud app session requires a verified data owner')
  return verified
}
