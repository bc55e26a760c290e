/*
 * Drives a Scheduler over a ScheduleStore on a test database, with a clock that moves when a test
 * sets `now` and a runner that does no work of its own. What the scheduler starts is added to
 * `runs` and lasts until the test ends it or its signal aborts. A test usually sets the time,
 * calls `check()` and then polls `runs` or the store, because runs begin and are recorded beside
 * the call. Database, store, clock and runs are new for each test. The tables at the end ask the
 * store and `nextFireAt` directly, without a scheduler.
 */
import type { ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'
import { nextFireAt } from '@marnu/maker-shared/schedules'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { silentLogger } from '../sessions/records.testing'
import { type RunContext, Scheduler } from './scheduler'
import { type RunEnd, ScheduleStore } from './scheduleStore'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/**
 * Daily at 08:00 UTC. The clock begins at 07:00, so the first run is due one hour into a test.
 * Tests spread this and replace what they need.
 */
const input: ScheduleInput = {
  name: 'Look at the pull requests',
  prompt: 'Look.',
  trigger: { kind: 'cron', cronExpr: '0 8 * * *' },
  timezone: 'UTC',
  recurring: true,
  agentKind: 'pi',
  model: 'm',
  providerId: null,
  effort: null,
  fastMode: false,
  workspaceKind: 'dialogue',
  workingDir: null,
  useWorktree: false,
  targetSessionId: null,
  persistentSession: false,
  preRunHook: null,
  notifyDesktop: true,
  notifyFeishu: false,
  notifyWecomGroup: false,
  silentWhenIdle: false,
  executionMode: 'agent',
  scriptConfig: null,
}

let database: TestDatabase
let store: ScheduleStore
let now: number
/**
 * In the order in which they began. `end` resolves the promise that the scheduler waits on.
 */
let runs: { schedule: ScheduleRecord; context: RunContext; end: (end: RunEnd) => void }[]
/**
 * Not reset before a test, but emptied after it, so `schedulers[0]` is the first one of the
 * current test.
 */
const schedulers: Scheduler[] = []

beforeEach(async () => {
  database = await createTestDatabase()
  store = new ScheduleStore(() => ({ db: database.client, isCurrent: () => true, push: () => {} }))
  now = Date.parse('2026-06-01T07:00:00Z')
  runs = []
})
afterEach(async () => {
  // Ending a run that is already over does nothing, as a promise settles once. The database closes
  // last, since schedulers may still write while they stop.
  for (const { end } of runs) end({ status: 'success' })
  await Promise.all(schedulers.splice(0).map((scheduler) => scheduler.stop()))
  database.close()
})

async function start(): Promise<Scheduler> {
  const scheduler = new Scheduler({
    store,
    log: silentLogger,
    // Read anew at each call, so a scheduler that is already running sees the clock move.
    now: () => now,
    onChanged: () => {},
    run: (schedule, context) =>
      new Promise((resolve, reject) => {
        // A run that is aborted must settle too, or whoever waits for its end would hang until the
        // test is cleaned up.
        context.signal.addEventListener('abort', () => reject(context.signal.reason))
        runs.push({ schedule, context, end: resolve })
      }),
  })
  // Listed before it starts, so that it is stopped even when starting fails.
  schedulers.push(scheduler)
  await scheduler.start()
  return scheduler
}

/**
 * Sets the clock to a day and minute of June 2026 and checks once: '01T08:00' becomes
 * 2026-06-01T08:00:00Z.
 */
async function at(scheduler: Scheduler, time: string): Promise<void> {
  now = Date.parse(`2026-06-${time}:00Z`)
  await scheduler.check()
}
/**
 * The newest run comes first.
 */
const statuses = async (id: string) => (await store.listRuns(id)).map(({ status }) => status)
/**
 * Tries again as long as the check throws, for ten seconds at most.
 */
const until = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 10_000)

test('what is due runs once, what runs does not run beside itself, and the next run is planned from its end', async () => {
  const scheduler = await start()
  const { id, nextFireAt: first } = await scheduler.create(input)
  expect(first).toBe(Date.parse('2026-06-01T08:00:00Z'))
  await at(scheduler, '01T07:59')
  expect(runs).toHaveLength(0)
  await at(scheduler, '01T08:00')
  // Two more checks at the same moment must not take the same due time again.
  await Promise.all([scheduler.check(), scheduler.check()])
  await until(() => expect(runs).toHaveLength(1))
  // The 08:00 of 2 June has passed while the first run still goes on. It starts nothing.
  await at(scheduler, '02T08:30')
  expect(runs).toHaveLength(1)
  runs[0]?.end({ status: 'success', resultText: 'done' })
  // Planned from the end at 08:30 on 2 June, so the 08:00 of that day is skipped and 3 June is
  // next.
  await until(async () => expect((await store.get(id))?.nextFireAt).toBe(Date.parse('2026-06-03T08:00:00Z')))
  expect(await store.listRuns(id)).toMatchObject([{ status: 'success', resultText: 'done', finishedAt: now }])
})

test('a run that was missed while the app was closed comes once, late; one that it cut off is said to be so', async () => {
  const first = await start()
  const { id } = await first.create(input)
  await at(first, '01T08:00')
  await until(() => expect(runs).toHaveLength(1))
  // The run is not ended first, so its row still says 'running', as it would after the app was
  // closed in the middle of it.
  await first.stop()
  expect(await statuses(id)).toEqual(['running'])
  now = Date.parse('2026-06-05T12:00:00Z')
  const second = await start()
  // The start marks the leftover row but begins no run: a new one would stand here as 'running'.
  expect(await statuses(id)).toEqual(['interrupted'])
  expect((await store.get(id))?.nextFireAt).toBe(Date.parse('2026-06-06T08:00:00Z'))
  await second.stop()
  // The times of 6, 7, 8 and 9 June have passed by now. One run makes up for all four.
  now = Date.parse('2026-06-09T12:00:00Z')
  await start()
  await until(() => expect(runs).toHaveLength(2))
  expect(await statuses(id)).toEqual(['running', 'interrupted'])
})

test('pausing ends what runs, and resuming makes up for nothing; a run may pause its own schedule', async () => {
  const scheduler = await start()
  const { id } = await scheduler.create({ ...input, trigger: { kind: 'interval', intervalMs: HOUR } })
  await at(scheduler, '01T08:00')
  await until(() => expect(runs).toHaveLength(1))
  await scheduler.pause(id)
  // Read without polling: the run has to be recorded as aborted by the time `pause` resolves.
  expect(await statuses(id)).toEqual(['aborted'])
  await at(scheduler, '02T20:00')
  expect(runs).toHaveLength(1)
  // Counted from the moment of resuming, 20:00 on 2 June, so the next run is at 21:00 and the
  // hours of the pause are dropped.
  expect((await scheduler.resume(id)).nextFireAt).toBe(now + HOUR)
  const runId = await scheduler.runNow(id)
  // While a run goes on, asking for another gives back the id of the one that is there.
  expect(await scheduler.runNow(id)).toBe(runId)
  // With the id of the run that asks, that run is spared: it ends with 'success' below, where the
  // pause above aborted its run.
  await scheduler.pause(id, runId)
  runs[1]?.end({ status: 'success' })
  await until(async () => expect(await statuses(id)).toEqual(['success', 'aborted']))
  expect(await store.get(id)).toMatchObject({ status: 'paused' })
  await scheduler.delete(id)
  expect([await store.get(id), await store.listRuns(id)]).toEqual([null, []])
  await expect(scheduler.resume(id)).rejects.toThrow(`Schedule not found: ${id}`)
})

test('what is deleted or paused while it is about to begin does not run', async () => {
  const scheduler = await start()
  for (const stop of ['delete', 'pause'] as const) {
    const { id } = await scheduler.create({ ...input, trigger: { kind: 'interval', intervalMs: HOUR } })
    now += HOUR
    // Both begin at the same moment, so the stop can fall between taking the due time and starting
    // the run. A run that got as far as starting must at least have been aborted.
    await Promise.all([scheduler.check(), scheduler[stop](id)])
    expect(runs.filter(({ context }) => !context.signal.aborted)).toEqual([])
    // Deleting takes the rows along. After pausing there are as many rows as runs that began, so
    // none stands for a run that never did.
    expect(await store.listRuns(id)).toHaveLength(stop === 'delete' ? 0 : runs.length)
  }
})

test('a run that the end of the app kept from beginning begins with the next start', async () => {
  const { id, nextFireAt: due } = await (await start()).create(input)
  await schedulers[0]?.stop()
  now = due ?? 0
  // Takes the due time by hand and starts nothing, which is the state left behind when the app
  // ends between the two.
  expect(await store.claimDueFire(id, now, now)).toBe(true)
  now += HOUR
  await start()
  await until(() => expect(runs).toHaveLength(1))
})

test('a clock that was years ahead costs no run once it is right again, and one that goes back an hour repeats none', async () => {
  const scheduler = await start()
  const { id } = await scheduler.create(input)
  const runAt = async (time: string) => {
    const before = runs.length
    now = Date.parse(time)
    await scheduler.check()
    await until(() => expect(runs).toHaveLength(before + 1))
    runs[before]?.end({ status: 'success' })
    // The next time is planned after the run has ended. Moving the clock earlier would meet a
    // schedule that still runs.
    await until(async () => expect((await store.get(id))?.nextFireAt).toBeGreaterThan(now))
  }
  await runAt('2026-06-01T08:00:00Z')
  // From 08:00 back to 07:30. The plan stays at 2 June, so 08:00 on the 1st does not come a second
  // time.
  await at(scheduler, '01T07:30')
  expect((await store.get(id))?.nextFireAt).toBe(Date.parse('2026-06-02T08:00:00Z'))
  await runAt('2031-01-01T12:00:00Z')
  // After the run in 2031 the next time lies in 2031 as well. A check with the right clock must
  // plan again, or nothing would run for years.
  await at(scheduler, '03T09:00')
  expect((await store.get(id))?.nextFireAt).toBe(Date.parse('2026-06-04T08:00:00Z'))
  await runAt('2026-06-04T08:00:00Z')
})

test('a new time counts from when it is set, also while it runs, and lets one run again that was over', async () => {
  const scheduler = await start()
  const { id } = await scheduler.create({ ...input, recurring: false })
  const change = async (part: Partial<ScheduleInput>) =>
    (await scheduler.update(id, { ...input, recurring: false, ...part })).nextFireAt
  await scheduler.runNow(id)
  expect(await change({ trigger: { kind: 'cron', cronExpr: '0 9 * * *' } })).toBe(Date.parse('2026-06-01T09:00:00Z'))
  runs[0]?.end({ status: 'success' })
  await until(async () => expect(await statuses(id)).toEqual(['success']))
  // The former time, 08:00, has passed without a run, since 09:00 replaced it.
  await at(scheduler, '01T08:30')
  expect(runs).toHaveLength(1)
  now = Date.parse('2026-06-01T09:01:00Z')
  // It is due, and what it says changes before it is taken.
  await change({ trigger: { kind: 'cron', cronExpr: '0 9 * * *' }, prompt: 'Look closely.' })
  // The trigger was sent unchanged, so the time that was due is kept instead of moving to the next
  // day, and the run gets the new prompt.
  await until(() => expect(runs[1]?.schedule).toMatchObject({ prompt: 'Look closely.' }))
  runs[1]?.end({ status: 'success' })
  await until(async () => expect(await store.get(id)).toMatchObject({ status: 'expired' }))
  // A new trigger makes an expired schedule active again: 09:01 plus one hour is 10:01.
  expect(await change({ trigger: { kind: 'interval', intervalMs: HOUR } })).toBe(now + HOUR)
  // The clock was two hours ahead.
  await at(scheduler, '01T07:01')
  // At 07:01 the planned 10:01 is further away than one interval, so it is planned again for
  // 08:01.
  expect(await store.get(id)).toMatchObject({ status: 'active', nextFireAt: now + HOUR })
})

test('a run that only waits keeps no other one from beginning, and what it has used stands beside it', async () => {
  const scheduler = await start()
  for (let count = 0; count < 5; count++) await scheduler.create({ ...input, name: `${count}` })
  await at(scheduler, '01T08:00')
  // Five are due together and four begin. The fifth gets its turn once one of them says that it
  // only waits.
  await until(() => expect(runs).toHaveLength(4))
  await runs[0]?.context.onSessionBound('s')
  runs[0]?.context.setWaiting(true)
  await until(() => expect(runs).toHaveLength(5))
  // One row was used a millisecond before the run began, the other at its start. Only the second
  // belongs to the run: with both, the sums would be 40 tokens and 1.0.
  for (const [useId, usedAt] of [
    ['before', now - 1],
    ['own', now],
  ] as const) {
    await database.client.exec(
      `INSERT INTO spending (use_id, part, day, used_at, session_id, agent_kind, model, input_tokens, output_tokens,
         cost_amount, cost_currency, cost_basis) VALUES (?, 0, '', ?, 's', 'pi', 'm', 10, 20, 0.5, 'USD', 'list-price')`,
      [useId, usedAt],
    )
  }
  const [run] = await store.listRuns(runs[0]?.schedule.id ?? '')
  expect(run?.spending).toMatchObject([{ outputTokens: 20, amount: 0.5, currency: 'USD' }])
})

// Each entry is a status with an optional error message. The last failure is already stored when
// the question is asked and does not count as its own match, as the second case shows. A success
// in between clears an earlier failure. A skipped run leaves 'a' standing but clears a failed
// pre-run hook.
test.each([
  [['failed a', 'failed a'], true],
  [['failed a', 'failed b'], false],
  [['failed a', 'skipped', 'failed a'], true],
  [['failed a', 'success', 'failed a'], false],
  [['failed pre-run hook', 'skipped', 'failed pre-run hook'], false],
])('after %j the last failure is known: %s', async (ends, isKnown) => {
  for (const [index, end] of ends.entries()) {
    // 'failed a' gives the status 'failed' and the message 'a'; 'skipped' gives an empty message.
    const [, status = '', errorMsg] = /^(\w+) ?(.*)$/.exec(end) ?? []
    await store.insertRun({ id: `r${index}`, scheduleId: 's', firedAt: index })
    await store.finishRun(`r${index}`, { status, errorMsg } as RunEnd, index)
  }
  const last = ends.at(-1)?.replace('failed ', '') ?? ''
  expect(await store.hasUnrecoveredMatchingFailure('s', last)).toBe(isKnown)
})

test('one that is set for a single time is over after it, and a failure is kept', async () => {
  const scheduler = await start()
  const { id } = await scheduler.create({ ...input, recurring: false })
  await at(scheduler, '01T08:00')
  await until(() => expect(runs).toHaveLength(1))
  runs[0]?.end({ status: 'failed', errorMsg: 'no' })
  // A failure uses up the single time just as a success does.
  await until(async () => expect(await store.get(id)).toMatchObject({ status: 'expired', nextFireAt: null }))
  expect(await store.listRuns(id)).toMatchObject([{ status: 'failed', errorMsg: 'no' }])
  await expect(scheduler.create({ ...input, trigger: { kind: 'cron', cronExpr: 'x' } })).rejects.toThrow(
    'need 5 fields',
  )
  await expect(scheduler.create({ ...input, prompt: ' ' })).rejects.toThrow('prompt is required')
})

// A month without a 31st uses its last day, which is 29 February in the leap year 2028. The result
// lies strictly after the given moment: noon on that day leads to 31 March, not to itself.
test.each([
  ['2028-02-15T00:00:00Z', '2028-02-29T12:00:00Z'],
  ['2028-02-29T12:00:00Z', '2028-03-31T12:00:00Z'],
  ['2026-12-31T12:00:00Z', '2027-01-31T12:00:00Z'],
])('the 31st after %s is %s', (after, expected) => {
  expect(nextFireAt({ ...input, trigger: { kind: 'cron', cronExpr: '0 12 31 * *' } }, Date.parse(after))).toBe(
    Date.parse(expected),
  )
})
