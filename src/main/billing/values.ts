import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'

// The texts of which the billing service's answers are made. What fits goes on to the page as the service wrote it.

export const MAX_NAME_LENGTH = 200
export const MAX_QR_VALUE_LENGTH = 4096
export const MAX_CURSOR_LENGTH = 1024
export const MAX_QUOTED_AMOUNT_MINOR = 1_000_000_000_000
const MAX_STRING_LENGTH = 256

/** The service has answered something that can't be so; nothing of it is shown. */
export const invalidResponse = (): IpcError => new IpcError('INTERNAL', 'billing service returned an invalid response')

export function requireRecord(value: unknown): JsonRecord {
  if (isRecord(value)) return value
  throw invalidResponse()
}

/** The first argument when it is there, and else the end of the whole answer. */
export function required<T>(value: T | null): T {
  if (value === null) throw invalidResponse()
  return value
}

/** An amount with nine decimal places, as it was written and as a whole number of billionths. */
export interface LedgerDecimal {
  readonly source: string
  readonly scaled: bigint
}

export function ledgerDecimal(value: unknown): LedgerDecimal | null {
  if (typeof value !== 'string' || !/^-?(0|[1-9]\d{0,19})\.\d{9}$/.test(value)) return null
  return { source: value, scaled: BigInt(value.replace('.', '')) }
}

const matching = (pattern: RegExp) => (value: unknown) =>
  typeof value === 'string' && pattern.test(value) ? value : null

/** A price or an amount of credit: never below zero. */
export const decimal = matching(/^(0|[1-9]\d{0,19})(\.\d{1,9})?$/)
export const currency = matching(/^[A-Z]{3}$/)
export const code = matching(/^[A-Za-z0-9][\w.:-]{0,127}$/)
/** Long enough that nobody's is guessed or met by chance. */
export const idempotencyKey = matching(/^[\w-]{16,128}$/)

export function boundedString(value: unknown, maxLength = MAX_STRING_LENGTH): string | null {
  const isSound = typeof value === 'string' && value !== '' && value.length <= maxLength && !/\p{Cc}/u.test(value)
  return isSound ? value : null
}

export const oneOf =
  <const T extends string>(known: readonly T[]) =>
  (value: unknown): T | null =>
    known.find((one) => one === value) ?? null

export const wholeNumber = (value: unknown, { min = Number.MIN_SAFE_INTEGER, max = Number.MAX_SAFE_INTEGER } = {}) =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= min && value <= max ? value : null

const RFC3339_UTC_PATTERN = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2}):(\d{2})(\.\d{1,9})?Z$/
const MONTHS = [31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31]

/** A time that exists, in UTC; null for any other text. */
export function observedAt(value: unknown): string | null {
  const [text, ...parts] = (typeof value === 'string' && RFC3339_UTC_PATTERN.exec(value)) || []
  if (text === undefined) return null
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = parts.slice(0, 6).map(Number)
  const isLeap = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0)
  const days = month === 2 && isLeap ? 29 : (MONTHS[month - 1] ?? 0)
  return day >= 1 && day <= days && hour <= 23 && minute <= 59 && second <= 59 ? text : null
}

const ISO_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(:\d{2}(\.\d{1,9})?)?(Z|[+-]\d{2}:\d{2})$/
export const isoTime = (value: unknown): string | null =>
  typeof value === 'string' && ISO_TIME.test(value) && !Number.isNaN(Date.parse(value)) ? value : null

/** Null where nothing is said; what is said has to fit. */
export function optional<T>(value: unknown, read: (value: unknown) => T | null): T | null {
  return value === null || value === undefined ? null : required(read(value))
}
