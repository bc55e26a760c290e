import type { AppOwner } from '@marnu/maker-shared/channels'
import { Store } from '../ui/Store'

/** Who uses the app and whether it may be entered. */
export interface AppSession {
  /** The data with which the app starts is not open yet, and nobody can tell whose it is. */
  readonly isInitializing: boolean
  readonly isAuthenticated: boolean
  /** With or without an account. */
  readonly canEnterApp: boolean
  readonly dataOwnerId: string | undefined
  /** Rises each time the owner's data is restored. */
  readonly dataOwnerRecoveryEpoch: number
  /** This window has asked for another owner's data. */
  readonly isChangingOwner: boolean
}

/** As long as nobody says otherwise everything belongs to the local owner, who needs no sign-in. */
class AppSessionStore extends Store<AppSession> {
  constructor() {
    super({
      isInitializing: false,
      isAuthenticated: false,
      canEnterApp: true,
      dataOwnerId: 'local',
      dataOwnerRecoveryEpoch: 0,
      isChangingOwner: false,
    })
  }

  readonly begin = ({ dataOwnerId, ownerGeneration }: AppOwner, isInitializing = false): void =>
    this.change({
      isInitializing,
      isAuthenticated: dataOwnerId !== null && dataOwnerId !== 'local',
      canEnterApp: dataOwnerId !== null,
      dataOwnerId: dataOwnerId ?? undefined,
      dataOwnerRecoveryEpoch: ownerGeneration,
    })

  readonly change = (change: Partial<AppSession>): void => this.replace({ ...this.getSnapshot(), ...change })
}

export const appSession = new AppSessionStore()

/** What a store of the page knows of an owner's data must not stay when another one comes. */
export function onOwnerChange(forget: () => void): void {
  let known = ownerKey(appSession.getSnapshot())
  // The stores live as long as the page, and so does this listener.
  appSession.subscribe(() => {
    const next = ownerKey(appSession.getSnapshot())
    if (next === known) return
    known = next
    forget()
  })
}

/** Changes with the owner and with each restore: whatever is keyed by it starts anew then. */
export function ownerKey({ dataOwnerId, dataOwnerRecoveryEpoch }: AppSession): string {
  return `${dataOwnerId ?? 'signed-out'}:${dataOwnerRecoveryEpoch}`
}
