/*
 * Turns values of unknown type into typed ones. A value that passes comes back unconverted, so "5"
 * is no integer and "true" no boolean; the others end in throwIpcError, and a handler goes on only
 * with checked arguments. Rules narrow what the type check lets through.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'

// Checks for what a page sends to a handler. Each fails with INVALID_PARAMS and names the argument.

/** A plain record; lists count as none. */
export function requireObject(value: unknown, name: string): Record<string, unknown> {
  if (isRecord(value)) return value
  return throwIpcError('INVALID_PARAMS', `${name} must be an object`)
}

export interface StringRule {
  /** Without this an empty text is refused. */
  readonly allowEmpty?: boolean
  /** In UTF-16 code units. */
  readonly maxLength?: number
}

export function requireString(value: unknown, name: string, rule: StringRule = {}): string {
  if (typeof value !== 'string') return throwIpcError('INVALID_PARAMS', `${name} must be a string`)
  // Only the empty text is refused here: a single space passes.
  if (!value && !rule.allowEmpty) return throwIpcError('INVALID_PARAMS', `${name} must not be empty`)
  if (rule.maxLength !== undefined && value.length > rule.maxLength) {
    return throwIpcError('INVALID_PARAMS', `${name} must have at most ${rule.maxLength} characters`)
  }
  return value
}

export function requireEnum<const T extends string>(value: unknown, allowed: readonly T[], name: string): T {
  // Answers the entry of the list itself, which has the type T without a cast.
  const found = allowed.find((one) => one === value)
  return found ?? throwIpcError('INVALID_PARAMS', `${name} must be one of ${allowed.join('/')}`)
}

export function requireBoolean(value: unknown, name: string): boolean {
  return typeof value === 'boolean' ? value : throwIpcError('INVALID_PARAMS', `${name} must be a boolean`)
}

export interface IntegerRule {
  readonly min?: number
  readonly max?: number
}

export function requireInteger(value: unknown, name: string, rule: IntegerRule = {}): number {
  // Refuses NaN, the infinities, fractions such as 1.5, and whole numbers beyond 2^53 - 1, which
  // could have lost digits.
  if (typeof value !== 'number' || !Number.isSafeInteger(value)) {
    return throwIpcError('INVALID_PARAMS', `${name} must be an integer`)
  }
  // Both bounds belong to the range: with min 1, 1 passes and 0 fails. Nothing is returned here,
  // so the check relies on throwIpcError throwing.
  if (rule.min !== undefined && value < rule.min) throwIpcError('INVALID_PARAMS', `${name} must be >= ${rule.min}`)
  if (rule.max !== undefined && value > rule.max) throwIpcError('INVALID_PARAMS', `${name} must be <= ${rule.max}`)
  return value
}
