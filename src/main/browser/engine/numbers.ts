import { PageRefusal } from './refusal'

export const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** A number that a request may name, kept between these bounds. */
export const bounded = (value: unknown, least: number, most: number, otherwise: number): number =>
  isNumber(value) ? Math.min(most, Math.max(least, Math.floor(value))) : otherwise

/** A number that has to be one where it is given, or nothing. */
export function numberOf(value: unknown, label: string, [least, most] = [-Infinity, Infinity]): number | undefined {
  if (value === undefined || value === null || value === '') return undefined
  const number = typeof value === 'string' ? Number(value) : value
  if (!isNumber(number)) throw new PageRefusal(`${label} must be a number.`, { status: 400 })
  if (number < least || number > most) {
    throw new PageRefusal(`${label} must be between ${least} and ${most}.`, { status: 400 })
  }
  return number
}
