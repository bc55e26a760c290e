/*
 * Tests that a schedule fires without anybody pressing a button, first for a time missed while the
 * app was closed and then at its time while it is open. The schedule is made over the bridge of
 * the page, and the test then moves its next time directly in the app's SQLite database instead of
 * waiting for 08:00. The same home folder carries the schedule from the first start to the second.
 * At the end the page has to show both runs as one group.
 */
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import Sqlite from 'better-sqlite3'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

const { SHOTS } = process.env

test('a schedule fires by itself: once, late, for what came while the app was closed, and on time while it is open', async () => {
  const model = await modelServer([{ user: 'look at the logs', answer: { text: 'No errors in the logs.' } }])
  const home = freshHome()
  const first = await startApp({ home })
  const workingDir = await openSession(first, model)
  const id = await first.page.evaluate(async (folder) => {
    const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const made = await schedules.create({
      name: 'Logs',
      prompt: 'look at the logs',
      trigger: { kind: 'cron', cronExpr: '0 8 * * *' },
      timezone: 'Europe/Berlin',
      recurring: true,
      agentKind: 'claude-code',
      model: 'scripted-model',
      providerId: 'scripted',
      effort: null,
      fastMode: false,
      workspaceKind: 'project',
      workingDir: folder,
      useWorktree: false,
      targetSessionId: null,
      persistentSession: true,
      preRunHook: null,
      notifyDesktop: true,
      notifyFeishu: false,
      notifyWecomGroup: false,
      silentWhenIdle: false,
      executionMode: 'agent',
      scriptConfig: null,
    })
    return made.id
  }, workingDir)
  // The app is closed before its database is changed, so the next start is the first to see the
  // time in the past.
  await first.quit()

  const database = new Sqlite(path.join(home, 'data/marnu-local.db'))
  const plan = (time: number) => database.prepare('UPDATE schedules SET next_fire_at = ? WHERE id = ?').run(time, id)
  // Three days back, a daily schedule has missed several times, yet a single run is expected to
  // make up for them.
  plan(Date.now() - 3 * 24 * 60 * 60_000)
  const { page } = await startApp({ home })
  const runs = () =>
    page.evaluate(async (of) => {
      const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await schedules.listRuns(of)).map(({ firedAt, status }) => ({ firedAt, status }))
    }, id)
  // Compares for equality, so a surplus successful run makes the wait fail instead of passing
  // unnoticed.
  const hasRun = async (times: number) => (await runs()).filter(({ status }) => status === 'success').length === times
  await until('the run that is late', () => hasRun(1), 60_000)
  // Counts runs of whatever status, so a failed or skipped one beside the success would show up
  // here.
  expect(await runs()).toHaveLength(1)
  const due = Date.now() + 2000
  plan(due)
  database.close()
  // It plans anew when it hears of a change.
  await page.evaluate(async (of) => {
    const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // The schedule goes back as it was read. The update serves as the notice of a change, and the
    // time written above has to survive it.
    const schedule = (await schedules.list()).find((one) => one.id === of)
    if (schedule) await schedules.update(of, schedule)
  }, id)
  await until('the run that is on time', () => hasRun(2), 60_000)
  // Takes the first run in the list as the newest. If there is none, the time falls back to 0 and
  // the comparison with the due time fails.
  const [onTime] = await runs()
  expect(Math.abs((onTime?.firedAt ?? 0) - due)).toBeLessThan(3000)
  expect(model.requests.filter(({ userText }) => userText.includes('look at the logs'))).toHaveLength(2)

  // Runs of one session stand together, and the user closes what is of no interest.
  await page.getByRole('link', { name: 'Schedules' }).click()
  const logs = page.getByRole('region', { name: 'Logs' })
  await logs.getByText(/Every day at 08:00 \(Europe\/Berlin\) · Next:/).waitFor()
  await logs.getByRole('button', { name: /^Runs of/ }).click()
  const group = logs.getByRole('button', { name: /Logs\s*2 runs/ })
  await group.waitFor()
  await expect.poll(() => logs.getByText('No errors in the logs.').count()).toBe(2)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/runGroups.png` })
  // The group starts open with both answers in sight, and this click folds it, so the count drops
  // from 2 to 0.
  await group.click()
  await expect.poll(() => logs.getByText('No errors in the logs.').count()).toBe(0)
  await model.close()
})
