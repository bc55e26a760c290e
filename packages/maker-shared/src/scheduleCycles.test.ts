/*
 * Sends cron expressions through cycleOf and back through triggerOf, to show that the form picked
 * is the expected one and that the expression survives unchanged, even where it falls to custom.
 */
import { expect, test } from 'vitest'
import { cycleOf, triggerOf } from './scheduleCycles'

test.each([
  ['30 8 * * *', { mode: 'daily', hour: 8, minute: 30 }],
  ['0 8 * * 1-5', { mode: 'weekdays', hour: 8 }],
  ['5 20 * * 0', { mode: 'weekly', weekday: 0, hour: 20, minute: 5 }],
  ['0 9 31 * *', { mode: 'monthly', monthDay: 31 }],
  ['0 * * * *', { mode: 'hourly', intervalHours: 1 }],
  ['0 */6 * * *', { mode: 'hourly', intervalHours: 6 }],
  ['0 */5 * * *', { mode: 'custom', customCron: '0 */5 * * *' }],
  ['*/7 3 * * *', { mode: 'custom', customCron: '*/7 3 * * *' }],
])('%s is shown in its form, and comes out of it as it was', (cronExpr, expected) => {
  const trigger = { kind: 'cron', cronExpr } as const
  const cycle = cycleOf(trigger)
  expect(cycle).toMatchObject(expected)
  // The match above checks only the named fields; this one needs the whole trigger.
  expect(triggerOf(cycle)).toEqual(trigger)
})
