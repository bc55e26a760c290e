import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import { appSession } from '../appSession'

/** Whether a push belongs to the owner whose data the page shows. */
export function isCurrentOwner(stamp: DataOwnerPushStamp | undefined): boolean {
  return !stamp || stamp.dataOwnerId === (appSession.getSnapshot().dataOwnerId ?? null)
}
