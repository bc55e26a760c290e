/*
 * Runs one app with two windows on the same session and checks that the draft, the permission
 * question and the answers show in both. The windows take turns: the second writes and sends, the
 * first allows, then the first sends and both logs are compared. A scripted model supplies the
 * turns, so waiting for its texts is what keeps the steps in order. Quitting from the second
 * window has to end the whole app with code 0.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type RunningApp, startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

type Read = () => Promise<string>

async function openSecondWindow(app: RunningApp): Promise<Page> {
  const { page } = app
  await page.getByRole('tree').getByText('Untitled session').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  // A page still at a /boot address does not count, so the polling goes on until the page with
  // secondaryWindow=1 has moved past it.
  const second = await until('the second window', async () =>
    app.pages().find((one) => one.url().includes('secondaryWindow=1') && !one.url().includes('/boot')),
  )
  await second.getByRole('log').waitFor()
  return second
}

test('a session in two windows stays in step, whichever of them is used', async () => {
  const model = await modelServer([
    bash('Make a note', 'echo noted > note.txt'),
    { user: 'And now', answer: { text: ['One, ', 'two, ', 'three.'], delayMs: 100 } },
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await startApp()
  await openSession(app, model)
  const second = await openSecondWindow(app)
  const both = [app.page, second]
  expect(new URL(second.url()).hash).toBe(new URL(app.page.url()).hash)

  // What is written in one window shows in the other, and leaves it when it is sent.
  await second.getByRole('main').getByRole('textbox').click()
  // Typing pauses halfway, so that the first window has to show a draft that is not sent yet.
  await second.keyboard.type('Make a')
  await app.page.getByRole('textbox').getByText('Make a', { exact: true }).waitFor()
  await second.keyboard.type(' note')
  await second.keyboard.press('Enter')
  await second.evaluate(() => document.dispatchEvent(new Event('visibilitychange'))) // drafts are stored at once
  await Promise.all(both.map((page) => page.getByRole('button', { name: 'Allow', exact: true }).waitFor()))
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await Promise.all(both.map((page) => page.getByRole('log').getByText('The turn is over.').waitFor()))
  // count() does not wait. It is reliable here because the turn has already ended in both windows.
  expect(await second.getByRole('button', { name: 'Allow', exact: true }).count()).toBe(0)

  const draft = app.page.getByRole('main').getByRole('textbox')
  // Clearing the draft may reach this window later than the log does, and "And now" must not be
  // added to leftover text.
  await expect.poll(async () => (await draft.innerText()).trim()).toBe('')
  await say(app.page, 'And now')
  await Promise.all(both.map((page) => page.getByRole('log').getByText('One, two, three.').waitFor()))
  await Promise.all(both.map((page) => page.getByText('Working', { exact: true }).waitFor({ state: 'detached' })))
  // These are functions, not texts, so that until() reads both logs afresh at each try.
  const [text, other] = both.map((page) => () => page.getByRole('log').innerText()) as [Read, Read]
  await until('both to show the same', async () => (await text()) === (await other()))
  // A window that showed its own copy beside the shared one would give two matches.
  expect((await text()).match(/And now/g)).toHaveLength(1)

  await idle(second)
  // It began with its session alone.
  await second.getByRole('button', { name: 'Show sidebar' }).click()
  await second.getByRole('button', { name: 'Menu', exact: true }).click()
  await second.getByRole('menuitem', { name: 'Quit Marnu' }).click()
  expect(await app.ended).toBe(0)
  await model.close()
})
