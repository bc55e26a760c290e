import { createHash } from 'node:crypto'
import type { PeerKey } from './types'

const PREFIX = 'away-'

/** What this computer calls something that another one has named. */
export const awayIdOf = (device: PeerKey, id: string): string =>
  PREFIX + createHash('sha256').update(`${device}\n${id}`).digest('hex').slice(0, 32)

export const isAwayId = (id: string): boolean => id.startsWith(PREFIX)
