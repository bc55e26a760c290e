import type { ShareUse } from '@marnu/maker-shared/channels/providerShares'
import type { OwnerWork } from '../../foundation/ownerWork'
import { USE_DAYS } from './limits'

interface UseRow extends ShareUse {
  readonly usedFor: string
}

/** What the rows of the spending call a guest. */
export const guestOf = (memberId: string): string => `guest:${memberId}`

/** What each guest has used lately, by `guestOf`. */
export async function readGuestUse({ db }: OwnerWork, now: number): Promise<ReadonlyMap<string, ShareUse>> {
  const rows = await db.query<UseRow>(
    `SELECT used_for AS usedFor, count(*) AS requests, max(used_at) AS lastAt,
       sum(input_tokens + output_tokens + cache_read_tokens + cache_create_tokens) AS tokens
     FROM spending WHERE used_for LIKE 'guest:%' AND used_at >= ? GROUP BY used_for`,
    [now - USE_DAYS * 24 * 3_600_000],
  )
  return new Map(rows.map(({ usedFor, ...use }) => [usedFor, use]))
}
