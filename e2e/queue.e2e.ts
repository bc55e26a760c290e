/*
 * Brings an agent into turns that are busy, limited, silent or cut off, and checks what happens to
 * waiting messages and how the work is taken up again. The scripted server and a command that
 * waits for a file decide how long a turn stands still, so the page can be worked on meanwhile.
 * Three tests get their app from one shared opener; the crash test starts its own, since it kills
 * it and starts another on the same home. Results are read from the page and from the stored
 * transcript.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { bash, idle, openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const SHOTS = process.env.SHOTS
/**
 * Tests that open the app this way take a folder of their own, so that files such as "begun" and
 * "finish" do not meet those of another test.
 */
const openApp = sharedApp()

test('what waits for the agent can be steered, edited, moved, held and removed', async () => {
  // The first rule wants a tool result together with "by the way", which happens when the steered
  // message joins the running turn. The last one repeats the final line of the user's text, so an
  // answer shows which message it belongs to: "second thoughts" gives "answer to second thoughts".
  const model = await modelServer([
    { toolResult: /./, when: ({ userText }) => userText.includes('by the way'), answer: { text: 'I see it.' } },
    bash('work long', 'touch begun; until test -e finish; do sleep 0.2; done; echo done'),
    { user: /./, answer: ({ userText }) => ({ text: `answer to ${userText.trim().split('\n').at(-1)}` }) },
  ])
  const app = await openApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model, undefined, ownFolder(app))
  await say(page, 'work long')
  const waiting = page.getByRole('region', { name: 'Waiting messages' })
  for (const text of ['first', 'second', 'third']) await say(page, text)
  await waiting.getByText('third').waitFor()
  // The file proves that the command is running. It now loops until "finish" exists, and the queue
  // can be rearranged without haste.
  await until('the command', async () => fs.existsSync(path.join(folder, 'begun')), 60_000)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/queue.png` })

  const row = (text: string) => waiting.getByRole('listitem').filter({ hasText: text })
  // Dropped 4 pixels below the upper edge of "first", to land before it: first, second, third
  // becomes third, first, second.
  await row('third').dragTo(row('first'), { targetPosition: { x: 60, y: 4 } })
  await until(
    'the drop',
    async () => (await waiting.getByRole('listitem').first().textContent())?.includes('third') ?? false,
  )

  // The running turn reads it after the command.
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('by the way')
  await page.keyboard.press('Control+Enter')
  await waiting.getByText('Read after this step').waitFor()

  await row('second').getByRole('button', { name: 'Edit' }).click()
  // Typed without clicking into a field: editing has to put the cursor behind the text, so that
  // "second" becomes "second thoughts".
  await page.keyboard.type(' thoughts')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/editing.png` })
  await waiting.getByText('These messages wait until you are done editing.').waitFor()
  // Who goes on with another message has said how this one reads.
  await row('third').getByRole('button', { name: 'Edit' }).click()
  await row('second thoughts').waitFor()
  // Leaves "third" as it was. An edit left open would keep the queue waiting after the turn has
  // ended.
  await page.keyboard.press('Escape')
  // The focus tells the key presses below which row to move.
  await row('third').getByRole('button', { name: 'Edit' }).focus()
  await page.keyboard.press('Alt+ArrowUp')
  await page.keyboard.press('Alt+ArrowUp')
  await row('first').getByRole('button', { name: 'More' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/menu.png` })
  await page.getByRole('menuitem', { name: 'Hold back' }).click()
  await row('first').getByText('On hold').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/held.png` })
  // Ends the loop of the command. The rearranging must be done by now, since the queue moves on
  // once the turn is over.
  fs.writeFileSync(path.join(folder, 'finish'), '')

  await page.getByText('answer to second thoughts').waitFor({ timeout: 60_000 })
  await idle(page)
  const users = async () => (await transcript(page)).filter(({ role }) => role === 'user').map(({ content }) => content)
  // "first" is missing because it is on hold. The steered message stands before the queued ones,
  // although it was written after them.
  expect(await users()).toEqual(['work long', 'by the way', 'third', 'second thoughts'])
  await row('first').getByRole('button', { name: 'Send now' }).click()
  await page.getByText('answer to first').waitFor()
  expect(await users()).toHaveLength(5)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/end.png` })
  await model.close()
})

test('a usage limit is shown with its end and waited out; the user can go on at once', async () => {
  // 7200 seconds are two hours, so the work cannot go on by itself while the test runs; it takes
  // the button.
  const limited = { status: 429, error: 'Usage limit reached', headers: { 'retry-after': '7200' } }
  const model = await modelServer([{ user: 'limited', answer: limited }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'limited')
  const notice = page.getByRole('region', { name: 'Interrupted work' })
  await notice.getByText(/usage limit is reached.*continues at/).waitFor({ timeout: 60_000 })
  await say(page, 'afterwards')
  await page.getByRole('region', { name: 'Waiting messages' }).getByText('afterwards').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/limit.png` })
  // Both answers are scripted before the click, because the requests follow it: first the one that
  // takes up the interrupted work, then the waiting message.
  model.script({ user: /interrupted/, answer: { text: 'Here I go on.' } })
  model.script({ user: 'afterwards', answer: { text: 'And that, too.' } })
  await notice.getByRole('button', { name: 'Continue now' }).click()
  await page.getByText('Here I go on.').waitFor()
  await page.getByText('And that, too.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/after-limit.png` })
  await until('no error row', async () => !(await transcript(page)).some(({ role }) => role === 'error'))
  const { errorTailPending } = await page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return { errorTailPending: await localDb.sessions.errorTailPending() }
  })
  expect(errorTailPending).toEqual([])
  await model.close()
})

test('a model that ends its turn without a word is asked to go on, unless the user calls that off', async () => {
  const model = await modelServer([
    { user: 'interrupted you', times: 1, answer: { text: 'Here I am.' } },
    { user: /be silent|say nothing|interrupted you/, answer: { text: '' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'be silent')
  await page.getByText('Here I am.').waitFor({ timeout: 60_000 })
  await idle(page)
  await say(page, 'say nothing')
  const notice = page.getByRole('region', { name: 'Interrupted work' })
  // The first pause is a short one.
  await notice.getByText('try 2 of 4').waitFor({ timeout: 60_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/silent.png` })
  await notice.getByRole('button', { name: 'Don’t continue' }).click()
  await page.getByRole('alert').filter({ hasText: 'gave no answer' }).waitFor()
  await notice.waitFor({ state: 'detached' })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/silent-end.png` })
  await model.close()
})

test('a turn that a crash of the app cut off goes on with one click', async () => {
  const home = freshHome()
  // 400 pieces at 50 ms take about 20 seconds, so the answer is far from its end when "word5"
  // appears.
  const model = await modelServer([
    { user: 'The app was closed', answer: { text: 'Where was I? Here.' } },
    {
      user: 'talk long',
      times: 1,
      answer: { text: Array.from({ length: 400 }, (_, index) => `word${index} `), delayMs: 50 },
    },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'talk long')
  await app.page.getByText(/word5 /).waitFor()
  // Unlike quitting, this leaves the app no time to tidy up: what the next start shows must be on
  // disk already.
  await app.kill()
  const { page } = await startApp({ home })
  await page.getByText('talk long').first().click()
  const notice = page.getByRole('region', { name: 'Interrupted work' })
  await notice.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/crash.png` })
  await notice.getByRole('button', { name: 'Continue', exact: true }).click()
  await page.getByText('Where was I? Here.').waitFor({ timeout: 40_000 })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/after-crash.png` })
  await model.close()
})
