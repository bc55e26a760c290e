import { expect, test } from 'vitest'
import { startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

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
