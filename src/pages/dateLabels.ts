import type { Locale } from '@marnu/maker-shared/texts'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { currentLocale } from './texts'

export interface DateLabels {
  /** "5 minutes ago" for what happened lately, the date for the rest. */
  relative(time: number): string
  /** Month and day, with the year when it is another one. */
  date(time: number): string
}

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour
/** From here on a date says more than a count of days. */
const relativeLimit = 7 * day

/** Labels for times in the language of the page. */
export function useDateLabels(): DateLabels {
  const { language } = useTranslation().i18n
  // biome-ignore lint/correctness/useExhaustiveDependencies: the locale follows the language.
  return useMemo(() => createDateLabels(currentLocale()), [language])
}

export function createDateLabels(locale: Locale, now: () => number = Date.now): DateLabels {
  const relativeFormat = new Intl.RelativeTimeFormat(locale, { numeric: 'auto', style: 'short' })
  const date = (time: number): string => {
    const value = new Date(time)
    if (Number.isNaN(value.getTime())) return ''
    const year = value.getFullYear() === new Date(now()).getFullYear() ? undefined : 'numeric'
    return value.toLocaleDateString(locale, { month: 'short', day: 'numeric', year })
  }
  const relative = (time: number): string => {
    if (!Number.isFinite(time)) return ''
    // Clocks of two machines differ a little: what seems to lie ahead has just happened.
    const age = Math.max(0, now() - time)
    if (age >= relativeLimit) return date(time)
    if (age < minute) return relativeFormat.format(0, 'second')
    if (age < hour) return relativeFormat.format(-Math.floor(age / minute), 'minute')
    if (age < day) return relativeFormat.format(-Math.floor(age / hour), 'hour')
    return relativeFormat.format(-Math.floor(age / day), 'day')
  }
  return { relative, date }
}
