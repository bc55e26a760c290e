const SECOND = 1000
const HOUR = 3600 * SECOND
const DAY = 24 * HOUR

const UNITS = [
  ['year', 365 * DAY],
  ['month', 30 * DAY],
  ['week', 7 * DAY],
  ['day', DAY],
  ['hour', HOUR],
  ['minute', 60 * SECOND],
] as const

/** How long ago something was, in whole units; empty for what is no time. */
export function timeAgo(time: number, now: number, locale: string, style: 'long' | 'short' = 'long'): string {
  if (Number.isNaN(time)) return ''
  const age = Math.max(0, now - time)
  const [unit, length] = UNITS.find(([, least]) => age >= least) ?? ['second', SECOND]
  return new Intl.RelativeTimeFormat(locale, { numeric: 'auto', style }).format(-Math.floor(age / length), unit)
}
