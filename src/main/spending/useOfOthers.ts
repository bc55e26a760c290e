import type { UseOfOthers } from '@marnu/maker-shared/channels/spending'
import type { OwnerWork } from '../foundation/ownerWork'
import { firstDayOf } from './spendingDays'

/** What the rows call a guest. Devices of the account stand there by their ids. */
export const guestOf = (memberId: string): string => `guest:${memberId}`

const THEIRS = { devices: "NOT LIKE 'guest:%'", guests: "LIKE 'guest:%'" }

/** What the providers here have done for others in so many days that end with this one. */
export const readUseOf = (
  who: keyof typeof THEIRS,
  { db }: Pick<OwnerWork, 'db'>,
  days: number,
): Promise<readonly UseOfOthers[]> =>
  db.query<UseOfOthers>(
    `SELECT provider_id AS providerId, used_for AS usedFor, max(used_at) AS lastAt,
       sum(input_tokens + output_tokens + cache_read_tokens + cache_create_tokens) AS tokens
     FROM spending WHERE day >= ? AND used_for ${THEIRS[who]} AND provider_id IS NOT NULL
     GROUP BY provider_id, used_for`,
    [firstDayOf(days, new Date())],
  )
