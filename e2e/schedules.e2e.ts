import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/${name}.png` })
}

test('a schedule made by hand runs when it is told to, and one that an agent makes is confirmed first', async () => {
  const model = await modelServer([
    { user: 'look at the logs', answer: { text: 'No errors in the logs.' } },
    { toolResult: /"name":"Reminder"/, answer: { text: 'It is planned.' } },
    {
      user: 'remind me',
      answer: {
        toolCalls: [
          {
            name: 'mcp__marnu_scheduler__call_tool',
            input: {
              name: 'schedule_create',
              args: { name: 'Reminder', prompt: 'Remind the user.', cron: '0 8 * * 1-5' },
            },
          },
        ],
      },
    },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  const session = await page.evaluate(() => location.hash)
  await page.getByRole('link', { name: 'Scheduled tasks' }).click()
  await page.getByText('Nothing is scheduled').waitFor()
  await page.getByRole('button', { name: 'New schedule' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Save' }).click()
  expect(await dialog.getByRole('alert').count()).toBe(2)
  await dialog.getByLabel('Name').fill('Logs')
  await dialog.getByLabel('What the agent should do').fill('look at the logs')
  await dialog.getByLabel('Time').fill('07:30')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/scheduleForm.png` })
  await dialog.getByRole('button', { name: 'Save' }).click()
  const schedule = page.getByRole('region', { name: 'Logs' })
  await schedule.getByText(/Every day at 07:30 · Next:/).waitFor()
  await schedule.getByRole('button', { name: 'Run now' }).click()
  await schedule.getByRole('button', { name: 'Runs of “Logs”' }).click()
  await schedule.getByText('No errors in the logs.').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/schedules.png` })
  await schedule.getByRole('button', { name: 'Open session' }).click()
  await page.getByRole('log').getByText('No errors in the logs.').waitFor()

  await page.evaluate((hash) => {
    location.hash = hash
  }, session)
  await say(page, 'remind me')
  await page.getByText('schedule_create').first().waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/scheduleQuestion.png` })
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click()
  await page.getByText('It is planned.').waitFor()
  await page.getByRole('link', { name: 'Scheduled tasks' }).click()
  await page
    .getByRole('region', { name: 'Reminder' })
    .getByText(/Every weekday at 08:00/)
    .waitFor()
  await until('both', async () => (await page.getByRole('region').count()) >= 2)
  await model.close()
})

test('runs work in a worktree or in a chosen session, and one that can not run says so', async () => {
  const model = await modelServer([
    { user: /Run all tests/, answer: { text: 'Two tests fail.' } },
    { user: /and now\?/, answer: { text: 'Nothing new here.' } },
    { user: /./, answer: { text: 'Understood.' } },
  ])
  const app = await startApp()
  const { page } = app
  const project = path.join(app.home, 'garden')
  fs.mkdirSync(project)
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], {
      cwd: project,
      encoding: 'utf8',
    })
  git('init', '-q', '-b', 'main')
  git('commit', '-q', '--allow-empty', '-m', 'first')
  await openSession(app, model, project)
  await say(page, 'keep an eye on the garden')
  await page.getByRole('log').getByText('Understood.').waitFor()
  await page.getByRole('link', { name: 'Scheduled tasks' }).click()
  const dialog = page.getByRole('dialog')
  const save = async () => {
    await dialog.getByRole('button', { name: 'Save' }).click()
    await dialog.waitFor({ state: 'detached' })
  }
  const choose = async (label: string, option: string) => {
    await dialog.getByLabel(label, { exact: true }).click()
    await page.getByRole('option', { name: option }).click()
  }
  const chooseFolder = async () => {
    await dialog.getByRole('button', { name: /^Folder/ }).click()
    await page.getByRole('menuitem', { name: /garden/ }).click()
  }

  await page.getByRole('button', { name: /Tests at night/ }).waitFor()
  await shoot(page, 'templates')
  await page.getByRole('button', { name: /Tests at night/ }).click()
  await chooseFolder()
  await shoot(page, 'template')
  await save()
  const tests = page.getByRole('region', { name: 'Tests at night' })
  await tests.getByRole('button', { name: 'Run now' }).click()
  await tests.getByRole('button', { name: /^Runs of/ }).click()
  await tests.getByText('Two tests fail.').waitFor({ timeout: 60_000 })
  expect(git('worktree', 'list')).toMatch(/sched-\w{8}/)

  await page.getByRole('button', { name: 'New schedule' }).click()
  await dialog.getByLabel('Name').fill('Look again')
  await dialog.getByLabel('What the agent should do').fill('and now?')
  await choose('Session', 'An existing one')
  await choose('Which session', 'keep an eye')
  await shoot(page, 'scheduleBound')
  await save()
  const again = page.getByRole('region', { name: 'Look again' })
  await again.getByRole('button', { name: 'Run now' }).click()
  await again.getByRole('button', { name: /^Runs of/ }).click()
  await again.getByText('Nothing new here.').waitFor({ timeout: 60_000 })
  await again.getByRole('button', { name: 'Open session' }).click()
  await page.getByRole('log').getByText('Understood.').waitFor()

  await page.getByRole('link', { name: 'Scheduled tasks' }).click()
  await page.getByRole('button', { name: 'New schedule' }).click()
  await dialog.getByLabel('Name').fill('Backup')
  await dialog.getByRole('radio', { name: 'A script' }).click()
  await dialog.getByLabel('Command', { exact: true }).fill('echo the disk is full >&2; exit 3')
  await chooseFolder()
  await shoot(page, 'scheduleScript')
  await save()
  const backup = page.getByRole('region', { name: 'Backup' })
  await backup.getByRole('button', { name: 'Run now' }).click()
  await page.getByText('“Backup” could not run').waitFor()
  await backup.getByText('The last run failed').waitFor()
  await backup.getByRole('button', { name: /^Runs of/ }).click()
  await backup.getByText('the disk is full').waitFor()
  await shoot(page, 'schedulesAll')
  await model.close()
})
