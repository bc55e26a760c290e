/*
 * Turns the position of the last run on a page into a text for the caller, and checks that text
 * when it comes back, before it is used as a position.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { TEXT_LIMITS } from './limits'

/** The last run of a page: the next one begins behind it. */
export interface ListPosition {
  readonly startedAt: number
  readonly id: string
}

const MAX_CURSOR = 512

export function encodeCursor({ startedAt, id }: ListPosition): string {
  return Buffer.from(JSON.stringify({ startedAt, id })).toString('base64url')
}

export function decodeCursor(cursor: string | undefined): ListPosition | undefined {
  if (cursor === undefined) return undefined
  // Buffer.from does not throw on characters outside the base64url alphabet, so they are refused
  // here, as are empty and overlong texts. Whatever fails ends in INVALID_PARAMS.
  const isPlausible = cursor.length <= MAX_CURSOR && /^[\w-]+$/.test(cursor)
  const position = isPlausible ? parseJson(Buffer.from(cursor, 'base64url').toString()) : undefined
  return isPosition(position) ? position : throwIpcError('INVALID_PARAMS', 'invalid Subagent list cursor')
}

function isPosition(value: unknown): value is ListPosition {
  if (!isRecord(value)) return false
  const { startedAt, id } = value
  const isTime = Number.isSafeInteger(startedAt) && Number(startedAt) >= 0
  return isTime && typeof id === 'string' && id !== '' && id.length <= TEXT_LIMITS.id
}
