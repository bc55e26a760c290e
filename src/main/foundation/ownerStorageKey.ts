import { createHash } from 'node:crypto'
import { LOCAL_DATA_OWNER_ID } from '../accounts/types'

/** Ids of cloud owners are outside data and may differ in letter case only, so their files carry a hash. */
export function dataOwnerStorageKey(ownerId: string): string {
  if (ownerId === LOCAL_DATA_OWNER_ID) return LOCAL_DATA_OWNER_ID
  return createHash('sha256').update(ownerId).digest('hex').slice(0, 32)
}
