/*
 * Plays whole conversations against a scripted model server and checks both what the window shows
 * and what lands on disk. The first test starts its own app on its own home because it has to
 * start it twice; the others take the shared app and separate themselves from each other with a
 * folder of their own. In each test the model's replies are scripted before the session opens, and
 * messages then go through the composer as a user would type them. The model server is closed
 * last, since the agent needs it as long as a turn can run.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { settled } from './support/host'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

// One message travels the whole road: composer, queue, session, Claude Code, model proxy, and back into the chat.

const openApp = sharedApp()

test('an answer streams into the chat and is there again after a restart', async () => {
  const home = freshHome()
  // The pieces must come out joined: their trailing spaces make one sentence of the three, and
  // that sentence is what the waits below look for.
  const model = await modelServer([{ user: 'greet me', answer: { text: ['Hello ', 'from ', 'the scripted model.'] } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'greet me')
  await app.page.getByText('Hello from the scripted model.').waitFor()
  await idle(app.page)
  await app.quit()

  // The same home again, so whatever is shown now was read back from what the first run stored.
  const again = await startApp({ home })
  await again.page.getByText('Hello from the scripted model.').waitFor()
  expect(await again.page.getByText('greet me', { exact: true }).count()).toBeGreaterThan(0)
  // The question may be found in several places, but the answer has to stand there exactly once,
  // so an answer restored twice fails here.
  expect(await again.page.getByText('Hello from the scripted model.').count()).toBe(1)
  await model.close()
})

test('the agent asks before it runs a command: one is allowed, one denied', async () => {
  const model = await modelServer([
    bash('write the file', 'echo made-by-the-agent > proof.txt'),
    bash('delete the file', 'rm proof.txt'),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await openApp()
  // The relative path in the scripted command ends up in this folder, which is why the file can be
  // looked for there.
  const folder = await openSession(app, model, ownFolder(app))
  await say(app.page, 'write the file')
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await app.page.getByText('The turn is over.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made-by-the-agent\n')
  await idle(app.page)

  await say(app.page, 'delete the file')
  await app.page.getByRole('button', { name: 'Deny', exact: true }).click()
  // Waiting for the closing sentence would prove nothing here, as the first turn has already left
  // it in the chat.
  await idle(app.page)
  expect(fs.existsSync(path.join(folder, 'proof.txt'))).toBe(true)
  await model.close()
})

test('a request takes the focus and gives it back, but never what the user is writing', async () => {
  const model = await modelServer([
    bash('first task', 'echo 1 > one.txt'),
    bash('second task', 'echo 2 > two.txt'),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  // Joined with another locator by `and`, this matches only if that very element has the focus, so
  // the waits below wait for the focus itself to move.
  const focused = page.locator(':focus')
  await say(page, 'first task')
  await page.getByRole('region', { name: 'The agent is waiting for you' }).and(focused).waitFor()
  await page.waitForTimeout(1000)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByText('The turn is over.').waitFor()
  await page.getByRole('textbox').and(focused).waitFor()

  // Goes to whatever has the focus, without a click, so it relies on the composer having got it
  // back.
  await page.keyboard.type('second task')
  await page.keyboard.press('Enter')
  await page.keyboard.type('my next wish')
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor()
  // Typed once the request is in sight. Had the request taken the focus, these letters would have
  // gone elsewhere and the joined text below would never appear.
  await page.keyboard.type(' goes on')
  await page.getByText('my next wish goes on').waitFor()
  // The key that stops a turn first leaves a field of the request.
  await page.getByRole('button', { name: 'Deny and say why…' }).click()
  await page.keyboard.press('Escape')
  // The button in sight means that the request still stands and Escape closed no more than the
  // field.
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor()
  await model.close()
})

test('who looks at another session comes back to the same place, with the same steps open and half an answer', async () => {
  const long = Array.from({ length: 60 }, (_, line) => `Paragraph ${line}.`).join('\n\n')
  const options = ['Red', 'Blue'].map((label) => ({ label, description: `It is ${label}.` }))
  const question = { question: 'Which colour?', header: 'Colour', options }
  const model = await modelServer([
    { user: 'look around', answer: { toolCalls: [{ name: 'Bash', input: { command: 'ls', description: 'List' } }] } },
    { user: 'ask me', answer: { toolCalls: [{ name: 'AskUserQuestion', input: { questions: [question] } }] } },
    { toolResult: /./, answer: { text: long } },
    { user: /tell/, answer: { text: long } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  for (const text of ['look around', 'tell one', 'tell two']) {
    await say(page, text)
    await idle(page)
  }
  await say(page, 'ask me')
  const answer = page.getByRole('textbox', { name: 'Something else…' })
  // Never sent, so the question stays open and the unfinished text has to survive the change of
  // session.
  await answer.fill('a dark gre')
  const log = page.getByRole('log')
  await log.focus()
  await page.keyboard.press('Home')
  const step = page.getByRole('button', { name: /^Looked through/ })
  await step.click()
  // A place that is neither the top nor the end, so that returning to either of them can't pass
  // for returning to this one.
  await log.evaluate((element) => element.scrollTo(0, 900))
  const fortieth = page.getByText('Paragraph 40.').first()
  const placeOf = () => fortieth.evaluate((element) => element.getBoundingClientRect().top)
  // Rows are measured as they come into sight.
  const before = await settled('the conversation to stand still', placeOf)

  await page.getByText('New session', { exact: true }).click()
  // The old view must really be gone, or the comparison below would measure a log that was never
  // left.
  await log.waitFor({ state: 'detached' })
  await page.goBack()
  await log.waitFor()
  // Compares distances from the top of the window in pixels: 412 before and 413.5 now is close
  // enough, 414 is not.
  await until('the place to be found again', async () => Math.abs((await placeOf()) - before) < 2)
  expect(await answer.inputValue()).toBe('a dark gre')
  await log.evaluate((element) => element.scrollTo(0, 0))
  expect(await step.getAttribute('aria-expanded')).toBe('true')
  await model.close()
})
