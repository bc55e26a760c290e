/*
 * Turns unknown stored values into usable ones by falling back instead of throwing, so one bad
 * member does not spoil the rest of a group.
 */
import { isRecord } from '@marnu/maker-shared/records'

/** The members of a parsed settings value; anything but an object has none. */
export function membersOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {}
}

export function booleanOr(value: unknown, fallback: boolean): boolean {
  return typeof value === 'boolean' ? value : fallback
}

export function oneOfOr<const T, F>(value: unknown, allowed: readonly T[], fallback: F): T | F {
  return allowed.find((one) => one === value) ?? fallback
}

export function clampedIntegerOr(value: unknown, min: number, max: number, fallback: number): number {
  // NaN and the infinities take the fallback; finite numbers are rounded, then clamped, so 1e9
  // within 0 to 32 gives 32.
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback
  return Math.min(max, Math.max(min, Math.round(value)))
}
