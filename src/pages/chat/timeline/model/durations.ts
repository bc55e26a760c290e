/*
 * Turns milliseconds into short texts through the translator: durations, exact or in whole
 * seconds, and times relative to now. The unit follows from the size of the value, and the
 * calendar date takes over after seven days.
 */
import type { Translate } from '../../../texts'

/** "2.4s", "1m 05s", "1h 2m"; empty for nothing. */
export function formatDurationMs(ms: number | undefined, t: Translate): string {
  // Zero, negative and non-finite values are all shown as nothing.
  if (ms === undefined || !Number.isFinite(ms) || ms <= 0) return ''
  // Number drops trailing zeros: 2400 ms gives "2.40" and then 2.4. Rounding comes before the
  // comparison, so 59,960 ms becomes 60 and reads as 1m 00s, not as 60 seconds.
  const value = Number((ms / 1000).toFixed(ms < 10_000 ? 2 : 1))
  if (value < 60) return t('usageDetails.durationSeconds', { value })
  const total = Math.round(ms / 1000)
  const minutes = Math.floor(total / 60)
  const hours = Math.floor(minutes / 60)
  // 90,000 seconds are 25 hours: 1 day, 1 hour, 0 minutes.
  if (total >= 86_400) {
    return t('usageDetails.durationDaysHoursMinutes', {
      days: Math.floor(hours / 24),
      hours: hours % 24,
      minutes: minutes % 60,
    })
  }
  if (hours) return t('usageDetails.durationHoursMinutes', { hours, minutes: minutes % 60 })
  return t('usageDetails.durationMinutesSeconds', { minutes, seconds: String(total % 60).padStart(2, '0') })
}

/** The same in whole seconds, for what is read in passing. */
export function formatElapsed(ms: number | undefined, t: Translate): string {
  // At least one second, as a rounded zero would come out empty.
  return ms === undefined ? '' : formatDurationMs(Math.max(1000, Math.round(ms / 1000) * 1000), t)
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const MAX_RELATIVE = 7 * DAY

/** "5 minutes ago", or the date when that is long ago. */
export function formatRelativeTime(time: number, now: number, t: Translate): string {
  const elapsed = now - time
  // A time that lies ahead of `now` gives a negative span and ends here too.
  if (elapsed < MINUTE) return t('chat.messageActionBar.relative.justNow')
  if (elapsed < HOUR) return t('chat.messageActionBar.relative.minutesAgo', { count: Math.floor(elapsed / MINUTE) })
  if (elapsed < DAY) return t('chat.messageActionBar.relative.hoursAgo', { count: Math.floor(elapsed / HOUR) })
  if (elapsed < MAX_RELATIVE) return t('chat.messageActionBar.relative.daysAgo', { count: Math.floor(elapsed / DAY) })
  const date = new Date(time)
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${two(date.getMonth() + 1)}-${two(date.getDate())} ${two(date.getHours())}:${two(date.getMinutes())}`
  // The year is added only when it differs from the current one, in local time.
  return date.getFullYear() === new Date(now).getFullYear() ? day : `${date.getFullYear()}-${day}`
}
