import { narrowUnit } from './narrowUnit'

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

const SHORT_UNITS = [
  ['minute', 60 * SECOND],
  ['hour', HOUR],
  ['day', DAY],
] as const
/** For so long the name of a month says which one it was. */
const HALF_A_YEAR = 180 * DAY

/** How long ago something was, in as few letters as possible; the day when that was more than a week ago. */
export function createAgeFormat(locale: string): (time: number, now: number) => string {
  const formats = SHORT_UNITS.map(([unit]) => narrowUnit(locale, unit))
  const justNow = new Intl.RelativeTimeFormat(locale, { numeric: 'auto', style: 'narrow' }).format(0, 'second')
  const date = new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' })
  const dateWithYear = new Intl.DateTimeFormat(locale, { month: 'short', year: 'numeric' })
  return (time, now) => {
    if (!Number.isFinite(time)) return ''
    const age = now - time
    if (age < 60 * SECOND) return justNow
    if (age >= 7 * DAY) {
      const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
      return (isThisYear || age < HALF_A_YEAR ? date : dateWithYear).format(time)
    }
    const index = SHORT_UNITS.findLastIndex(([, length]) => age >= length)
    return formats[index]?.format(Math.floor(age / (SHORT_UNITS[index]?.[1] ?? SECOND))) ?? ''
  }
}
