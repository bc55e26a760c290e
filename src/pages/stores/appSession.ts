import { Store } from '../ui/Store'

/** Who uses the app and whether it may be entered. */
export interface AppSession {
  readonly isInitializing: boolean
  readonly isAuthenticated: boolean
  /** With or without an account. */
  readonly canEnterApp: boolean
  readonly dataOwnerId: string | undefined
  /** Rises each time the owner's data is restored. */
  readonly dataOwnerRecoveryEpoch: number
}

/** Everything belongs to the local owner, who needs no sign-in. */
export const appSession = new Store<AppSession>({
  isInitializing: false,
  isAuthenticated: false,
  canEnterApp: true,
  dataOwnerId: 'local',
  dataOwnerRecoveryEpoch: 0,
})

/** Changes with the owner and with each restore: whatever is keyed by it starts anew then. */
export function ownerKey({ dataOwnerId, dataOwnerRecoveryEpoch }: AppSession): string {
  return `${dataOwnerId ?? 'signed-out'}:${dataOwnerRecoveryEpoch}`
}
