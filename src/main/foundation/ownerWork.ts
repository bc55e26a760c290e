import type { PushChannel } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../shell/types'
import type { Accounts } from '../accounts'
import type { DbClient, LocalDb } from '../localDb'
import type { Router } from './router'

/** What runs for one data owner. Captured before the work begins; useless once another owner is active. */
export interface OwnerWork {
  isCurrent(): boolean
  /** Throws `OwnerScopeSupersededError` when the owner is no longer the active one. */
  readonly db: DbClient
  /** Tells every window but the one that knows, unless the owner has changed. */
  push<P>(channel: PushChannel<P>, payload: P, knowing?: AppWindow): void
}

export type CaptureOwner = () => OwnerWork

/** The work belonged to an owner who is no longer the active one, and was not done. */
export class OwnerScopeSupersededError extends Error {
  override readonly name = 'OwnerScopeSupersededError'
  readonly code = 'OWNER_SCOPE_SUPERSEDED'
  constructor() {
    super('the data owner has changed')
  }
}

export function createOwnerCapture({
  accounts,
  localDb,
  router,
}: {
  readonly accounts: Pick<Accounts, 'captureDataOwnerBroadcastScope' | 'isDataOwnerBroadcastScopeCurrent'>
  readonly localDb: Pick<LocalDb, 'getDbClient'>
  readonly router: Pick<Router, 'push'>
}): CaptureOwner {
  return () => {
    const scope = accounts.captureDataOwnerBroadcastScope()
    const isCurrent = () => accounts.isDataOwnerBroadcastScopeCurrent(scope)
    return {
      isCurrent,
      get db() {
        if (!isCurrent()) throw new OwnerScopeSupersededError()
        return localDb.getDbClient()
      },
      push(channel, payload, knowing) {
        if (isCurrent()) router.push(channel, payload, scope.ownerStamp, knowing)
      },
    }
  }
}
