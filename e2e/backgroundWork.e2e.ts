/*
 * Starts a shell command and a subagent that outlast their turns, then checks that the page lists
 * them and can stop them one by one or together. The page is reloaded in between, so the list and
 * the stop buttons have to work from what is kept outside the page.
 */
import { test } from 'vitest'
import { startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

test('what goes on after the turn is seen and can be stopped, also by a window that was loaded anew', async () => {
  // Five minutes, so that it is still running when the test comes to stop it.
  const command = { command: 'sleep 300', description: 'Serve the page', run_in_background: true }
  const subagent = { description: 'Read the docs', prompt: 'read slowly', subagent_type: 'general-purpose' }
  // "read slowly" is the prompt of the subagent, so its own request gets the delayed answer and it
  // stays at work for a minute.
  const model = await modelServer([
    { user: 'serve it', answer: { toolCalls: [{ name: 'Bash', input: command }] } },
    { user: 'look it up', answer: { toolCalls: [{ name: 'Agent', input: subagent }] } },
    { user: 'read slowly', answer: { text: ['I ', 'read.'], delayMs: 60_000 } },
    { user: /task-notification/, answer: { text: 'I know that it has ended.' } },
    { toolResult: /./, answer: { text: 'It is on its way.' } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'serve it')
  await page.getByText('In the background: Serve the page').waitFor()
  await idle(page)
  await say(page, 'look it up')
  await page.getByText('In the background: Read the docs').waitFor()
  await page.getByRole('button', { name: /^Subagent: Read the docs\s*running/ }).waitFor()

  await page.reload()
  await page.getByRole('listitem').filter({ hasText: 'Read the docs' }).waitFor()
  await page.getByRole('tree').getByRole('img', { name: 'Working in the background' }).waitFor()
  await page.getByRole('button', { name: 'Stop “Read the docs”' }).click()
  await page.getByText('In the background: Read the docs').waitFor({ state: 'detached' })
  // The first command was not stopped, so a second one now runs beside it and "Stop all" has more
  // than one to end.
  await say(page, 'serve it')
  await page.getByRole('button', { name: 'Stop all' }).click()
  await page.getByText('In the background: Serve the page').first().waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Subagent: Read the docs\s*stopped/ }).waitFor()
  // The mark in the tree goes only when nothing is left running in the session.
  await page.getByRole('tree').getByRole('img', { name: 'Working in the background' }).waitFor({ state: 'detached' })
  await model.close()
})
