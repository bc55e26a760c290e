/*
 * Puts a usage window into words: the name of its limit, and when it resets.
 */
import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'
import { currentLocale, type Translate } from '../texts'

const DAY = 24 * 60
const WEEK = 7 * DAY

/** "Weekly limit", "5-hour limit for Opus". */
export function limitName(t: Translate, { minutes = 0, models }: UsageWindow): string {
  // Only exactly 10080 minutes make a week. 300 minutes give 5 hours, 2880 give 2 days, and 20 are
  // raised to 1 hour instead of rounding to 0. Missing or zero minutes give the general name.
  const limit =
    minutes === WEEK
      ? t('settings.providers.usage.week')
      : minutes >= DAY
        ? t('settings.providers.usage.days', { count: Math.round(minutes / DAY) })
        : minutes
          ? t('settings.providers.usage.hours', { count: Math.max(1, Math.round(minutes / 60)) })
          : t('settings.providers.usage.limit')
  return models ? t('settings.providers.usage.ofModels', { limit, models }) : limit
}

/** "Resets at 15:20", or with the day when that is another one. */
export function resetTime(t: Translate, { resetsAtMs }: UsageWindow, now: number): string {
  if (!resetsAtMs) return ''
  const isToday = new Date(resetsAtMs).toDateString() === new Date(now).toDateString()
  // Under six days ahead a weekday is clear enough; a full week ahead would bear today's name, so
  // later resets get month and day.
  const isSoon = resetsAtMs - now < 6 * DAY * 60_000
  const day = isToday ? {} : isSoon ? ({ weekday: 'long' } as const) : ({ month: 'short', day: 'numeric' } as const)
  const format = new Intl.DateTimeFormat(currentLocale(), { ...day, hour: 'numeric', minute: '2-digit' })
  return t('settings.providers.usage.resets', { time: format.format(resetsAtMs) })
}
