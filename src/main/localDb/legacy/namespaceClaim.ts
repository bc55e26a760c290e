import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { dataOwnerStorageKey } from '../../foundation/ownerStorageKey'

export type LegacyNamespaceClaim = ReturnType<typeof createLegacyNamespaceClaim>

/** Data from before owners had any of their own goes to one of them alone. */
export function createLegacyNamespaceClaim(userDataDir: string) {
  const file = path.join(userDataDir, 'legacy-owner-claim.json')
  const read = () => {
    const { version, ownerKey, complete } = parseJsonRecord(readAtomicFileSync(file)) ?? {}
    return version === 1 && typeof ownerKey === 'string' ? { ownerKey, complete: complete === true } : null
  }
  return {
    isLegacyOwnerNamespaceClaimedByOtherOwner(ownerId: string): boolean {
      const claim = read()
      // A claim that can't be read is somebody's.
      return claim ? claim.ownerKey !== dataOwnerStorageKey(ownerId) : fs.existsSync(file)
    },
    hasLegacyOwnerNamespaceClaim(ownerId: string): boolean {
      const claim = read()
      return claim?.complete === true && claim.ownerKey === dataOwnerStorageKey(ownerId)
    },
    /** "complete": all that the owner wanted is there. */
    claim(ownerId: string, complete: boolean): void {
      atomicWriteFileSync(file, JSON.stringify({ version: 1, ownerKey: dataOwnerStorageKey(ownerId), complete }))
    },
  }
}
