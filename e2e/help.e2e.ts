/*
 * Asks the built-in help the same way a user would, first without a model provider and then with
 * one. The scripted model plays two parts: it names the help topic that fits the question, then
 * answers from that topic's text. The conversation has to survive a reload and a change of page
 * until the user starts a new one, and it must not appear among the sessions.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { freshHome, startApp } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('the help answers questions about the app beside whatever the window shows, and keeps them', async () => {
  const model = await modelServer([
    { user: 'You route a product help question', answer: { text: 'worktrees' } },
    { user: 'You are the help assistant', answer: { text: 'Turn on **Fresh worktree** in a new session.' } },
  ])
  const home = freshHome()
  // As for users who have chosen no small model.
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  const app = await startApp({ home })
  const { page } = app
  const help = page.getByRole('complementary', { name: 'Help' })
  const question = help.getByRole('textbox', { name: 'Your question' })
  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Help' }).click()
  await page.getByRole('menuitem', { name: 'Ask about Marnu' }).click()
  // No provider has been added yet, as openSession comes later, so the question has to end in an
  // alert that leads to the providers.
  await question.fill('Hello?')
  await page.keyboard.press('Enter')
  await help.getByRole('alert').getByRole('button', { name: 'Model providers' }).waitFor()

  await openSession(app, model)
  await question.fill('How can two agents work at once?')
  await page.keyboard.press('Enter')
  await help.getByText('Fresh worktree').waitFor({ timeout: 60_000 })
  const asked = model.requests
    .map(({ userText }) => userText)
    .filter((text) => text.includes('You are the help assistant'))
  // One request exactly: the earlier Hello? never got to the model. The title shows that the
  // routing answer, worktrees, chose the text that was sent along.
  expect(asked).toEqual([expect.stringContaining('<help_text title="Worktrees">')])
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/help.png` })

  await page.keyboard.press('Escape')
  await help.waitFor({ state: 'detached' })
  await page.reload()
  // A new hash changes the page without another reload, so the answer has to turn up beside the
  // settings as well.
  await page.evaluate(() => {
    location.hash = '#/settings?tab=about'
  })
  await page.getByRole('button', { name: 'Ask', exact: true }).click()
  await help.getByText('Fresh worktree').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/helpInSettings.png` })
  await help.getByRole('button', { name: 'New conversation' }).click()
  await help.getByText('Fresh worktree').waitFor({ state: 'detached' })
  // It was a session of nobody's.
  const sessions = await page.evaluate(() =>
    (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.localDb.sessions.list({
      limit: 10,
      status: 'active',
    }),
  )
  // The one session is that of openSession; a help conversation stored as an active session would
  // make it two.
  expect(sessions).toHaveLength(1)
  await model.close()
})
