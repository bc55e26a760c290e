/*
 * Words for a schedule's rhythm, its times and its state, in the current locale. scheduleLabel
 * takes its parts from weekdayName and clockTime, and stateText its time from timeText.
 */
import { cycleOf } from '@marnu/maker-shared/scheduleCycles'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { currentLocale, type Translate } from '../../texts'

/** A Sunday. */
const FIRST_WEEKDAY = Date.UTC(2023, 0, 1)
const DAY_MS = 24 * 60 * 60_000

/**
 * 0 is Sunday and 1 is Monday, 2 January 2023. UTC on both sides keeps the local zone from moving
 * the day.
 */
export const weekdayName = (weekday: number) =>
  new Date(FIRST_WEEKDAY + weekday * DAY_MS).toLocaleDateString(currentLocale(), { weekday: 'long', timeZone: 'UTC' })

export const clockTime = ({ hour, minute }: { readonly hour: number; readonly minute: number }) =>
  `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`

export function scheduleLabel(t: Translate, schedule: ScheduleRecord): string {
  const cycle = cycleOf(schedule)
  // All values go along in each mode; the text of the mode uses those it names.
  return t(`schedules.cycle.${cycle.mode}`, {
    time: clockTime(cycle),
    weekday: weekdayName(cycle.weekday),
    day: cycle.monthDay,
    count: cycle.intervalMinutes,
    cron: cycle.customCron,
  })
}

export function timeText(time: number): string {
  const isToday = new Date(time).toDateString() === new Date().toDateString()
  return new Date(time).toLocaleString(currentLocale(), {
    ...(!isToday && { weekday: 'short', month: 'short', day: 'numeric' }),
    hour: '2-digit',
    minute: '2-digit',
    // As cycles are told.
    hourCycle: 'h23',
  })
}

/**
 * The first that holds wins, so a next time shows only when nothing above it applies. Null gives
 * an empty text.
 */
export function stateText(t: Translate, { status, nextFireAt, manual }: ScheduleRecord, isRunning: boolean): string {
  if (isRunning) return t('schedules.running')
  if (status === 'paused') return t('schedules.paused')
  if (status === 'expired') return t('schedules.over')
  if (manual) return t('schedules.never')
  return nextFireAt === null ? '' : t('schedules.next', { time: timeText(nextFireAt) })
}
