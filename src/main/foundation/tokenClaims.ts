import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'

/** What a token says of itself. Only its service can tell whether that is true. */
export const claimsOf = (token: unknown): JsonRecord =>
  parseJsonRecord(Buffer.from(String(token).split('.')[1] ?? '', 'base64url').toString()) ?? {}
