/*
 * Turns what the service answers into typed records, or throws. The parsers at the top put
 * together one kind of record each; the small readers below them take one field and throw a
 * `ShareRecordError` if it has the wrong form. Long lists are cut and a person's unusable name or
 * picture is replaced, but one bad id, time or state fails the whole record, and a bad member or
 * request fails the share around it.
 */
import type {
  OwnedShare,
  ReceivedShare,
  ShareMember,
  SharePerson,
  SharePreview,
  ShareRequest,
  ShareRequestState,
} from '@marnu/maker-shared/channels/providerShares'
import { type JsonRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { isDeviceId, isScopeId } from '../../deviceLink/types'
import { scrubProviderShareLabel } from './shareLabels'

/**
 * What stands beyond this in a list is dropped without an error.
 */
const MAX_LISTED = 500
const MAX_LABEL_CHARS = 256

/** The service has answered with something that it never should. */
class ShareRecordError extends Error {
  override readonly name = 'ShareRecordError'
  /**
   * Only the field's name goes into the message, not the value that came.
   */
  constructor(field: string) {
    super(`the service for shared providers has answered without a valid ${field}`)
  }
}

export function parseOwned(value: unknown): OwnedShare {
  const record = recordOf(value)
  return {
    ...offered(record),
    hostDeviceId: deviceIn(record, 'hostDeviceId'),
    createdAt: timeIn(record, 'createdAt'),
    members: recordsIn(record.members).slice(0, MAX_LISTED).map(parseMember),
    requests: recordsIn(record.requests).slice(0, MAX_LISTED).map(parseRequest),
  }
}

/**
 * `hostOnline` takes nothing but `true`: a missing field or a 1 counts as off.
 */
export function parseReceived(value: unknown): ReceivedShare {
  const record = recordOf(value)
  return {
    ...offered(record),
    memberId: idIn(record, 'memberId'),
    hostDeviceId: deviceIn(record, 'hostDeviceId'),
    deviceName: nameIn(record, 'deviceName'),
    owner: personOf(record.owner),
    status: oneOf(record, 'status', ['active', 'paused']),
    hostOnline: record.hostOnline === true,
  }
}

export function parsePreview(value: unknown): SharePreview {
  const record = recordOf(value)
  return {
    ...offered(record),
    deviceName: nameIn(record, 'deviceName'),
    owner: personOf(record.owner),
    state: oneOf(record, 'state', ['unused', 'used', 'expired']),
    expiresAt: timeIn(record, 'expiresAt'),
  }
}

/**
 * The share and the member may be absent, and then the result has no such key. If one is there, it
 * must be valid.
 */
export function parseRequestState(value: unknown): ShareRequestState {
  const record = recordOf(value)
  return {
    requestId: idIn(record, 'requestId'),
    status: oneOf(record, 'status', ['pending', 'approved', 'rejected', 'withdrawn', 'expired']),
    pairingCode: codeIn(record),
    expiresAt: timeIn(record, 'expiresAt'),
    ...(record.shareId !== undefined && { shareId: idIn(record, 'shareId') }),
    ...(record.memberId !== undefined && { memberId: idIn(record, 'memberId') }),
  }
}

const parseMember = (record: JsonRecord): ShareMember => ({
  ...personOf(record),
  memberId: idIn(record, 'memberId'),
  status: oneOf(record, 'status', ['active', 'paused']),
  joinedAt: timeIn(record, 'joinedAt'),
})

const parseRequest = (record: JsonRecord): ShareRequest => ({
  ...personOf(record),
  requestId: idIn(record, 'requestId'),
  pairingCode: codeIn(record),
  createdAt: timeIn(record, 'createdAt'),
  expiresAt: timeIn(record, 'expiresAt'),
})

const offered = (record: JsonRecord) => ({
  shareId: idIn(record, 'shareId'),
  providerId: textIn(record, 'providerId', MAX_LABEL_CHARS),
  providerLabel: scrubProviderShareLabel(textIn(record, 'providerLabel', MAX_LABEL_CHARS)),
})

/**
 * A name of which nothing is left shows as "?", and a picture's address that is too long or
 * doesn't parse becomes null, so that neither costs the user the whole record.
 */
function personOf(value: unknown): SharePerson {
  const { displayName, avatarUrl } = recordOf(value)
  const address = typeof avatarUrl === 'string' && avatarUrl.length <= 2048 ? parseProviderUrl(avatarUrl) : null
  return { displayName: sanitizeSourceName(displayName) || '?', avatarUrl: address?.href ?? null }
}

function idIn(record: JsonRecord, field: string): string {
  const id = record[field]
  if (!isScopeId(id)) throw new ShareRecordError(field)
  return id
}

function deviceIn(record: JsonRecord, field: string): string {
  const id = record[field]
  if (!isDeviceId(id)) throw new ShareRecordError(field)
  return id
}

/**
 * An empty text counts as missing. The limit is in UTF-16 units, and exactly `maxChars` of them
 * still pass.
 */
function textIn(record: JsonRecord, field: string, maxChars: number): string {
  const text = record[field]
  if (typeof text !== 'string' || !text || text.length > maxChars) throw new ShareRecordError(field)
  return text
}

const nameIn = (record: JsonRecord, field: string): string => sanitizeSourceName(textIn(record, field, MAX_LABEL_CHARS))

/**
 * Whole numbers from 0 up: 0 passes, while -1, 1.5 and the text "5" fail.
 */
function timeIn(record: JsonRecord, field: string): number {
  const time = record[field]
  if (!Number.isSafeInteger(time) || Number(time) < 0) throw new ShareRecordError(field)
  return Number(time)
}

/**
 * Four to twelve digits, capitals or hyphens: "AB-12" passes, "ab12" and "A1" do not.
 */
function codeIn({ pairingCode }: JsonRecord): string {
  if (typeof pairingCode !== 'string' || !/^[\dA-Z-]{4,12}$/.test(pairingCode))
    throw new ShareRecordError('pairingCode')
  return pairingCode
}

/**
 * It gives back the entry of `allowed` and not the field, which is how the type narrows without a
 * cast.
 */
function oneOf<const T extends string>(record: JsonRecord, field: string, allowed: readonly T[]): T {
  const found = allowed.find((one) => one === record[field])
  if (found === undefined) throw new ShareRecordError(field)
  return found
}
