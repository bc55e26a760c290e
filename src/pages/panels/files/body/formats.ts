/*
 * Turns byte counts and millisecond timestamps into text for the current locale.
 */
import { currentLocale } from '../../../texts'

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte'] as const

export function formatSize(bytes: number): string {
  // Steps go by thousands: 1500 gives step 1 and amount 1.5. Zero counts as 1, so the logarithm
  // stays finite.
  const step = Math.min(UNITS.length - 1, Math.floor(Math.log10(Math.max(bytes, 1)) / 3))
  const amount = bytes / 1000 ** step
  return new Intl.NumberFormat(currentLocale(), {
    style: 'unit',
    unit: UNITS[step],
    maximumFractionDigits: step && amount < 10 ? 1 : 0,
  }).format(amount)
}

export const formatTime = (ms: number): string =>
  new Intl.DateTimeFormat(currentLocale(), { dateStyle: 'medium', timeStyle: 'short' }).format(ms)
