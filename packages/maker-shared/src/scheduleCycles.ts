/*
 * Translates between the trigger that a schedule stores and the fields that its form shows. On the
 * way out, triggerOf handles manual and interval itself and leaves the rest to presetToCron. On
 * the way in, cycleOf fills every form with what it can read of the expression and keeps the one
 * that presetToCron writes back identically. Both directions thus rest on presetToCron, and a
 * change there also changes which expressions are recognised.
 */
import { parseCron } from './cron'
import { type ScheduleTrigger, USUAL_CRON } from './schedules'

export const SCHEDULE_CYCLES = [
  'daily',
  'weekdays',
  'weekly',
  'monthly',
  'hourly',
  'intervalMinutes',
  'custom',
  'manual',
] as const

/** Every five hours, say, would begin anew at midnight: only these are the same length apart. */
export const HOUR_STEPS = [1, 2, 3, 4, 6, 8, 12] as const

/** When a schedule runs, as its form shows it. */
export interface ScheduleCycle {
  readonly mode: (typeof SCHEDULE_CYCLES)[number]
  readonly minute: number
  readonly hour: number
  /** From 0 for Sunday. */
  readonly weekday: number
  readonly monthDay: number
  readonly intervalMinutes: number
  readonly intervalHours: number
  readonly customCron: string
}

const USUAL: ScheduleCycle = {
  mode: 'daily',
  minute: 0,
  hour: 9,
  weekday: 1,
  monthDay: 1,
  intervalMinutes: 30,
  intervalHours: 1,
  customCron: USUAL_CRON,
}

export function presetToCron(cycle: ScheduleCycle): string {
  const { mode, minute, hour, weekday, monthDay, intervalHours, customCron } = cycle
  const time = `${minute} ${hour}`
  switch (mode) {
    case 'weekdays':
      return `${time} * * 1-5`
    case 'weekly':
      return `${time} * * ${weekday}`
    case 'monthly':
      return `${time} ${monthDay} * *`
    case 'hourly':
      return intervalHours > 1 ? `0 */${intervalHours} * * *` : '0 * * * *'
    case 'custom':
      return customCron.trim()
    default:
      // Manual and intervalMinutes would end here as daily too, so triggerOf has to take them out
      // beforehand.
      return `${time} * * *`
  }
}

export function triggerOf(cycle: ScheduleCycle): ScheduleTrigger {
  if (cycle.mode === 'manual') return { kind: 'manual' }
  if (cycle.mode === 'intervalMinutes') return { kind: 'interval', intervalMs: cycle.intervalMinutes * 60_000 }
  return { kind: 'cron', cronExpr: presetToCron(cycle) }
}

/** What none of the forms says is shown as it is written. */
export function cycleOf(trigger: ScheduleTrigger): ScheduleCycle {
  if (trigger.kind === 'manual') return { ...USUAL, mode: 'manual' }
  if (trigger.kind === 'interval')
    return { ...USUAL, mode: 'intervalMinutes', intervalMinutes: Math.round(trigger.intervalMs / 60_000) }
  const { cronExpr } = trigger
  const custom = { ...USUAL, customCron: cronExpr }
  const [minute = 0, hour = 9] = readNumbers(cronExpr)
  const everyHours = Number(/^0 \*\/(\d+) /.exec(cronExpr.trim())?.[1] ?? 1)
  const cycle = { ...custom, minute, hour }
  const candidates: ScheduleCycle[] = [
    { ...cycle, mode: 'daily' },
    { ...cycle, mode: 'weekdays' },
    { ...cycle, mode: 'weekly', weekday: readNumbers(cronExpr)[4] ?? 1 },
    { ...cycle, mode: 'monthly', monthDay: readNumbers(cronExpr)[2] ?? 1 },
    { ...cycle, mode: 'hourly', intervalHours: HOUR_STEPS.find((step) => step === everyHours) ?? 1 },
  ]
  return candidates.find((candidate) => presetToCron(candidate) === cronExpr.trim()) ?? { ...custom, mode: 'custom' }
}

const readNumbers = (cronExpr: string) =>
  cronExpr
    .trim()
    .split(/\s+/)
    .map((field) => (/^\d+$/.test(field) ? Number(field) : undefined))

export function isCron(text: string): boolean {
  try {
    return parseCron(text) !== undefined
  } catch {
    return false
  }
}
