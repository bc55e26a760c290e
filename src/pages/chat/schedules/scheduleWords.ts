/*
 * Puts schedules and their runs into words of the current locale: how often, where, when next, and
 * how a run went. describeRuns joins several of these into one line, with scheduleLabel for the
 * rhythm, nextRuns and timeText for the time of a schedule that runs once, and scheduleTargetText
 * for the place. Some of the functions also read the clock and the time zone of this machine, so
 * the same schedule can read differently elsewhere.
 */
import { parseCron } from '@marnu/maker-shared/cron'
import { baseName } from '@marnu/maker-shared/paths'
import { cycleOf, isCron } from '@marnu/maker-shared/scheduleCycles'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import { nextFireAt, type ScheduleInput, type ScheduleRecord } from '@marnu/maker-shared/schedules'
import { AGENT_NAMES } from '../../common/agentNames'
import { timeAgo } from '../../common/timeAgo'
import { visibleText } from '../../common/visibleText'
import { currentLocale, type Translate } from '../../texts'
import { localTimezone } from './localTimezone'

/** A Sunday. */
const FIRST_WEEKDAY = Date.UTC(2023, 0, 1)
const DAY_MS = 24 * 60 * 60_000

/**
 * Counts from 0 for Sunday, so 3 is 4 January 2023, a Wednesday, and 7 is Sunday again. The date
 * is made and printed in UTC; in a local zone west of it, midnight would fall on the day before.
 */
export const weekdayName = (weekday: number) =>
  new Date(FIRST_WEEKDAY + weekday * DAY_MS).toLocaleDateString(currentLocale(), { weekday: 'long', timeZone: 'UTC' })

const twoDigits = (value: number) => String(value).padStart(2, '0')

export const clockTime = ({ hour, minute }: { readonly hour: number; readonly minute: number }) =>
  `${twoDigits(hour)}:${twoDigits(minute)}`

export function scheduleLabel(t: Translate, schedule: ScheduleRecord): string {
  // What runs once has no rhythm to tell. A manual one goes on to its own words even when it isn't
  // recurring.
  if (!schedule.recurring && schedule.trigger.kind !== 'manual') return t('schedules.cycle.once')
  const cycle = cycleOf(schedule.trigger)
  // When cronText gives nothing, a custom cycle falls back to the text that can quote the
  // expression itself.
  const words =
    (cycle.mode === 'custom' && cronText(t, cycle.customCron)) ||
    t(`schedules.cycle.${cycle.mode}`, {
      time: clockTime(cycle),
      weekday: weekdayName(cycle.weekday),
      day: cycle.monthDay,
      count: cycle.mode === 'hourly' ? cycle.intervalHours : cycle.intervalMinutes,
      cron: cycle.customCron,
    })
  // Only a cron expression means hours on somebody's clock, so only there does another zone need
  // telling.
  const isElsewhere = schedule.trigger.kind === 'cron' && schedule.timezone !== localTimezone()
  return isElsewhere ? `${words} (${schedule.timezone})` : words
}

const MOST_TIMES = 4

/** "08:00, 20:00 · Saturday, Sunday", or "Every hour · :30"; nothing when that would be too long to read. */
function cronText(t: Translate, expression: string): string | undefined {
  if (!isCron(expression)) return undefined
  const { minute, hour, dayOfMonth, month, dayOfWeek, domRestricted, dowRestricted } = parseCron(expression)
  const isHourly = hour.length === 24
  if (minute.length * (isHourly ? 1 : hour.length) > MOST_TIMES) return undefined
  const times = isHourly
    ? minute.map((minutes) => `:${twoDigits(minutes)}`)
    : hour.flatMap((hours) => minute.map((minutes) => clockTime({ hour: hours, minute: minutes })))
  return [
    isHourly && t('schedules.cycle.hourly', { count: 1 }),
    times.join(', '),
    dowRestricted && dayOfWeek.map(weekdayName).join(', '),
    domRestricted && `${t('schedules.form.monthDay')}: ${dayOfMonth.join(', ')}`,
    month.length < 12 && month.map(monthName).join(', '),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Cron counts months from 1 and Date.UTC from 0.
 */
const monthName = (month: number) =>
  new Date(Date.UTC(2023, month - 1)).toLocaleDateString(currentLocale(), { month: 'long', timeZone: 'UTC' })

const SHOWN_RUNS = 3

type Timing = Pick<ScheduleInput, 'trigger' | 'timezone' | 'recurring'>

/** When it would run, as far as the expression is a sound one. */
export function nextRuns(timing: Timing): readonly number[] {
  if (timing.trigger.kind === 'cron' && !isCron(timing.trigger.cronExpr)) return []
  const times: number[] = []
  // Each time found is where the search for the next one begins. The push stands in the loop's
  // last clause, which a break skips, so null never gets into the list; it is shorter when no more
  // times come.
  for (let after: number | null = Date.now(); times.length < (timing.recurring ? SHOWN_RUNS : 1); times.push(after)) {
    after = nextFireAt(timing, after)
    if (after === null) break
  }
  return times
}

/** Where its runs work. */
export function scheduleTargetText(t: Translate, schedule: ScheduleRecord): string {
  const { executionMode, workingDir, targetSessionId, persistentSession, useWorktree } = schedule
  const folder = baseName(workingDir ?? '')
  // Scripts come first because they work in no session. A session shared by the runs comes before
  // the folder, and without a folder name there is only the dialogue to speak of.
  if (executionMode === 'script') return t('schedules.place.script', { folder })
  if (targetSessionId || persistentSession) return t('schedules.place.oneSession')
  if (!folder) return t('schedules.place.dialogue')
  return t(useWorktree ? 'schedules.place.worktree' : 'schedules.place.session', { folder })
}

/** When a run would come, and who would work where. */
export function describeRuns(t: Translate, schedule: ScheduleRecord): string {
  const { agentKind, model } = schedule
  const agent = [AGENT_NAMES[agentKind], model].filter(Boolean).join(', ')
  // A recurring schedule tells its rhythm in the label; one that runs once says only "once" there,
  // so its time is added.
  const only = schedule.recurring ? [] : nextRuns(schedule).map(timeText)
  return visibleText([scheduleLabel(t, schedule), ...only, agent, scheduleTargetText(t, schedule)].join(' · '))
}

const clock = (time: number) =>
  new Date(time).toLocaleTimeString(currentLocale(), { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })

/** "Yesterday · 08:30" for a week, then the date. */
export function runDayText(time: number, now: number): string {
  // Days are compared from noon to noon, so 23:50 and 00:10 lie one day apart and not 20 minutes.
  // A change of the clocks makes such a day 23 or 25 hours long, which the rounding evens out. A
  // time in the future counts as today.
  const dayOf = (at: number) => new Date(at).setHours(12, 0, 0, 0)
  const days = Math.max(0, Math.round((dayOf(now) - dayOf(time)) / DAY_MS))
  if (days >= 7) return timeText(time)
  const day = new Intl.RelativeTimeFormat(currentLocale(), { numeric: 'auto' }).format(-days, 'day')
  return `${day.charAt(0).toUpperCase()}${day.slice(1)} · ${clock(time)}`
}

/** "Started 2 min. ago" */
export function runStartedText(t: Translate, start: number, now: number): string {
  return t('schedules.started', { ago: timeAgo(start, now, currentLocale(), 'short') })
}

/** Why it came to nothing. What others have said stays as it is. */
export function runReasonText(t: Translate, errorMsg: string): string {
  const reasons = Object.keys(RUN_REASONS) as (keyof typeof RUN_REASONS)[]
  // Looks the stored message up backwards, from text to key. It must match as a whole to be
  // translated.
  const known = reasons.find((reason) => RUN_REASONS[reason] === errorMsg)
  return known ? t(`schedules.reasons.${known}`) : errorMsg
}

export function timeText(time: number): string {
  // Today is the local calendar day, not the last 24 hours.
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
 * The order decides: a run under way is told even of a paused schedule, and a paused or expired
 * one never shows a next time. `nextFireAt` is the field of the record here and hides the imported
 * function of that name.
 */
export function stateText(t: Translate, { status, nextFireAt, trigger }: ScheduleRecord, isRunning: boolean): string {
  if (isRunning) return t('schedules.running')
  if (status === 'paused') return t('schedules.paused')
  if (status === 'expired') return t('schedules.over')
  if (trigger.kind === 'manual') return t('schedules.never')
  return nextFireAt === null ? '' : t('schedules.next', { time: timeText(nextFireAt) })
}
