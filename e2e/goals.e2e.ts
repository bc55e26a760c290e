/*
 * Runs one goal through the real app with a scripted model. The goal is set by a command, its turn
 * limit is changed while the first turn runs, and the app is then killed. A second start on the
 * same home has to go on by itself until the model says that the goal is reached. The scripted
 * answers mark the stages, and the transcript at the end shows that they came in order.
 */
import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { idle, openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('a session works on by itself until its goal is reached, within the limits that the user sets and after a crash', async () => {
  const answers = ['Half of it is done.', 'Nearly there.', 'All tests pass, I ran them. <!-- goal reached -->']
  // The 400 delayed pieces keep the first turn busy while the limit is changed and the app killed.
  // The rule with times: 1 is used up by one request, so the next request to go on falls through
  // to the answer that ends the goal.
  const model = await modelServer([
    { user: /The app was closed while you were working/, answer: { text: answers[0] } },
    {
      user: /The user has set a goal.*All tests pass/s,
      answer: { text: Array.from({ length: 400 }, (_, at) => `step ${at}. `), delayMs: 100 },
    },
    { user: /Go on towards the goal/, times: 1, answer: { text: ['Nearly ', 'there.'], delayMs: 1000 } },
    { user: /Go on towards the goal/, answer: { text: answers[2] } },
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
  const goal = page.getByRole('region', { name: 'Goal' })
  await goal.getByText('Works towards a goal, turn 2 of 7').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/goalRunning.png` })
  await goal.getByText('Goal reached').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/goalReached.png` })
  await idle(page)
  const said = (await transcript(page)).filter(({ role }) => role === 'assistant').map(({ content }) => content)
  // Just the last three count, as the answer that was broken off may stand before them.
  expect(said.slice(-3)).toEqual(answers)
  await page.getByRole('treeitem', { name: 'All tests pass' }).waitFor()
  await page.getByRole('log').getByText('Works towards its goal').first().waitFor()
  await goal.getByRole('button', { name: 'Close' }).click()
  await goal.waitFor({ state: 'detached' })
  await model.close()
})
