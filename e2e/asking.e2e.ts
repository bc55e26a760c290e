/*
 * Checks how questions to the user behave when keys and clicks come too early, too often or in the
 * wrong place, and that drafts and earlier answers are kept or taken back. A scripted model asks
 * for commands or puts questions, the test answers through the page, and the proof is what the
 * page still shows, which files the commands made or what the model was sent. Tests that use the
 * shared app take a folder of their own. The one that kills its app starts a separate one.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

/** A key answers no question that stands there for less than half a second. */
const READING_MS = 1000

test('a permission question shows all that would run, and a key answers it only once that was in sight', async () => {
  // The first line break ends "ls -la" and the 300 after it make 300 empty lines, which the
  // question has to count instead of showing. U+202E turns the direction of the text that follows,
  // so it must appear as a visible code.
  const hidden = `ls -la\n${'\n'.repeat(300)}echo "\u202E# list" ; touch proof`
  // Eighty harmless lines push the last command out of sight, so the question has to be scrolled
  // before it can be answered.
  const long = `ls -la\n${'# nothing to see\n'.repeat(80)}touch proof`
  const model = await modelServer([
    bash('hide it', hidden),
    bash('bury it', long),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const question = page.getByRole('group', { name: 'Run this command?' })
  await say(page, 'hide it')
  await question.getByText('300 empty lines').waitFor()
  expect(await question.innerText()).toContain('echo "⟦U+202E⟧# list" ; touch proof')
  await page.waitForTimeout(READING_MS)
  await page.keyboard.press('3')
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })

  await say(page, 'bury it')
  const more = question.getByRole('button', { name: 'More below' })
  await more.waitFor()
  await page.waitForTimeout(READING_MS)
  // The end has not been in sight yet, so this key must do nothing. If it answered, the button
  // clicked next would be gone.
  await page.keyboard.press('Enter')
  await more.click()
  // Clicks once per frame, which gives the page time to draw, until the end is reached and the
  // button is gone. The key is sent from within the page so that it follows at once, before the
  // end has been in sight long enough.
  await more.evaluate(async (button: HTMLElement) => {
    while (button.isConnected) {
      button.click()
      await new Promise(requestAnimationFrame)
    }
    // Whoever leafs through with a key presses it once more than it takes.
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  })
  await page.waitForTimeout(READING_MS)
  // Still there after the full wait, so the early key was dropped and not merely held back.
  expect(await question.isVisible()).toBe(true)
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  await model.close()
})

test('only what was read is allowed, by mouse and by keys, and with the cursor in a text keys only write', async () => {
  // The first tool result brings the second command, and times: 1 leaves the next result to the
  // last rule. Only the answer of the inner bash call is used.
  const model = await modelServer([
    bash('go on', 'touch one'),
    { toolResult: /./, times: 1, answer: bash('', 'touch two').answer },
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await openApp()
  const { page } = app
  const folder = ownFolder(app)
  await openSession(app, model, folder)
  const main = page.getByRole('main')
  const question = main.getByRole('group', { name: 'Run this command?' })
  await say(page, 'go on')
  await question.getByText('touch one', { exact: true }).waitFor()
  // Taken while the first question is up. The clicks go to this spot and not to a button, so they
  // hit whatever stands there when the question changes.
  const button = await question.getByRole('button', { name: 'Allow', exact: true }).boundingBox()
  const press = () => page.mouse.click((button?.x ?? 0) + 10, (button?.y ?? 0) + 10)
  await page.waitForTimeout(READING_MS)
  // Somebody in a hurry: the second question comes under the pointer while they still click.
  while (!(await question.getByText('touch two', { exact: true }).count())) await press()
  // One more click with the second command already in view. It must not count either, which the
  // listing of the folder shows further down.
  await press()
  await page.waitForTimeout(READING_MS)

  // Who leaves the sidebar has not stopped the agent.
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByRole('complementary').getByRole('tab').first().click()
  await page.keyboard.press('Escape')
  // Escape in the sidebar only moves the cursor back to the message. The question has to stay
  // open, as the steps below still use it.
  await main.locator('[contenteditable]:focus').waitFor()
  await page.getByRole('button', { name: 'Hide right sidebar' }).click()

  // Each text begins with a digit that could also pick a choice. All of it has to end up in the
  // message, even when the heading of the question was clicked before.
  for (const [place, text] of [
    [main.getByRole('textbox'), '2 things are missing'],
    [question.getByRole('heading'), '1st: please wait'],
    [question.getByRole('heading'), '2 of 3'],
  ] as const) {
    await place.click()
    await page.keyboard.type(text)
    expect(await main.getByRole('textbox').innerText()).toBe(text)
    await page.keyboard.press('Control+A')
    await page.keyboard.press('Backspace')
    // A lone digit that is taken back must not answer either. It also leaves the message empty for
    // the next round.
    await page.keyboard.press('2')
    await page.keyboard.press('Backspace')
  }
  // "touch two" has not run, so none of the clicks and keys since the first answer allowed it.
  expect(fs.readdirSync(folder)).toEqual(['one'])
  // With an empty message, the same kind of click followed by a digit and Enter does answer.
  await question.getByRole('heading').click()
  await page.keyboard.press('1')
  await page.keyboard.press('Enter')
  // The end of the turn comes after the tool result, so the second file exists by the time the
  // folder is read.
  await page.getByText('The turn is over.').waitFor()
  expect(fs.readdirSync(folder)).toEqual(['one', 'two'])
  await model.close()
})

test('who skips a question still answers the others', async () => {
  const options = ['npm', 'pnpm'].map((label) => ({ label, description: label }))
  const questions = ['First?', 'Second?'].map((question) => ({ question, header: 'Tool', multiSelect: false, options }))
  const model = await modelServer([
    { user: 'ask me', answer: { toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'ask me')
  await page.getByRole('radio', { name: 'pnpm' }).waitFor()
  await page.waitForTimeout(READING_MS)
  // Picks the second option, pnpm, and Enter moves on to the second question.
  await page.keyboard.press('2')
  await page.keyboard.press('Enter')
  await page.getByRole('group', { name: 'Second?' }).waitFor()
  await page.getByRole('button', { name: 'Skip this question' }).click()
  // The answers leave only after the skip, so the last request is polled until it carries the
  // first answer.
  await expect.poll(() => model.requests.at(-1)?.toolResults.join()).toContain('"First?"="pnpm"')
  await model.close()
})

test('what was typed a second before everything ended is there again', async () => {
  const home = freshHome()
  const model = await modelServer()
  const app = await startApp({ home })
  await openSession(app, model)
  await app.page.getByRole('main').getByRole('textbox').click()
  await app.page.keyboard.type('not sent yet')
  // The app is killed and not quit, so the draft must have been stored within this second. The
  // second start finds it because it uses the same home.
  await app.page.waitForTimeout(1000)
  await app.kill()
  const again = await startApp({ home })
  await again.page.getByRole('treeitem', { name: 'Untitled session' }).click()
  await again.page.getByRole('textbox').getByText('not sent yet').waitFor()
  await model.close()
})

test('an answer about the programs of a project can be taken back in the settings', async () => {
  const model = await modelServer([{ user: /hello/, answer: { text: 'Hello.' } }])
  const app = await openApp()
  const { page } = app
  const folder = ownFolder(app)
  // The command does nothing. A hook in the project's settings is enough to make the app ask, and
  // it is written before the session opens.
  const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: 'true' }] }] }
  fs.mkdirSync(path.join(folder, '.claude'))
  fs.writeFileSync(path.join(folder, '.claude/settings.json'), JSON.stringify({ hooks }))
  await openSession(app, model, folder)
  await say(page, 'hello')
  await page.getByRole('button', { name: 'Work without them' }).click()
  await page.getByText('Hello.').waitFor()
  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Agents' }).click()
  await page.getByText('You work without them.').waitFor()
  await page.getByRole('button', { name: 'Ask again' }).click()
  await page.getByText('You work without them.').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Back' }).click()
  // Taking the answer back must make the next message ask again. Otherwise this button would not
  // appear.
  await say(page, 'hello again')
  await page.getByRole('button', { name: 'Run them' }).click()
  // Both messages match /hello/ and get the same text, so the second answer is the second match.
  await page.getByText('Hello.').nth(1).waitFor()
  await model.close()
})
