import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('a session works on by itself until its goal is reached', async () => {
  const answers = ['Half of it is done.', 'Nearly there.', 'All tests pass, I ran them. <!-- goal reached -->']
  const model = await modelServer([
    { user: /The user has set a goal.*All tests pass/s, answer: { text: answers[0], delayMs: 300 } },
    { user: /Go on towards the goal/, times: 1, answer: { text: ['Nearly ', 'there.'], delayMs: 2000 } },
    { user: /Go on towards the goal/, answer: { text: answers[2] } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, '/goal All tests pass')
  const goal = page.getByRole('region', { name: 'Goal' })
  await goal.getByText('Works towards a goal, turn 2 of 50').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/goalRunning.png` })
  await goal.getByText('Goal reached').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/goalReached.png` })
  const said = (await transcript(page)).filter(({ role }) => role === 'assistant')
  expect(said.map(({ content }) => content)).toEqual(answers)
  await page.getByRole('treeitem', { name: 'All tests pass' }).waitFor()
  await page.getByRole('log').getByText('Works towards its goal').first().waitFor()
  await goal.getByRole('button', { name: 'Close' }).click()
  await goal.waitFor({ state: 'detached' })
  await model.close()
})

test('the user sets the limits of a goal, and a turn that a crash cuts off goes on with the next start', async () => {
  const model = await modelServer([
    {
      user: /The app was closed while you were working/,
      answer: { text: 'All tests pass now. <!-- goal reached -->' },
    },
    {
      user: /The user has set a goal/,
      answer: { text: Array.from({ length: 400 }, (_, at) => `step ${at}. `), delayMs: 100 },
    },
  ])
  const app = await startApp()
  await openSession(app, model)
  await say(app.page, '/goal All tests pass')
  await app.page.getByText('step 3.').waitFor({ timeout: 60_000 })
  const notice = app.page.getByRole('region', { name: 'Goal' })
  await notice.getByRole('button', { name: 'Change…' }).click()
  const dialog = app.page.getByRole('dialog')
  await dialog.getByLabel('Turns', { exact: true }).fill('7')
  if (SHOTS) await app.page.screenshot({ path: `${SHOTS}/goalLimits.png` })
  await dialog.getByRole('button', { name: 'Save' }).click()
  await notice.getByText('turn 1 of 7').waitFor()
  await app.kill()

  const { page } = await startApp({ home: app.home })
  await page.getByRole('region', { name: 'Goal' }).getByText('Goal reached').waitFor({ timeout: 60_000 })
  await page.getByRole('log').getByText('All tests pass now.').waitFor()
  await model.close()
})
