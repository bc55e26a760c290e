/*
 * Tells the app's own requests from those of the turns by their text, and counts them. The scripts
 * put the rules for titles and guesses ahead of one that answers everything else with 'I see.'.
 * The tests follow a title from the first turn to a name given by hand, a refusal by the provider,
 * and a suggested message that is taken over with Tab.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer, type Rule } from './support/modelServer'

// What the app asks a model by itself: titles of sessions, and what the user may say next.

const isTitle = ({ userText }: ScriptedRequest) => userText.includes('Generate a concise title')
const isGuess = ({ userText }: ScriptedRequest) => userText.startsWith('<conversation>')
/**
 * `more` is spread last, so it can replace the answer, as the test with the refusal does.
 */
const title = (text: string, more: Partial<Rule> = {}): Rule => ({ when: isTitle, answer: { text }, ...more })

async function startWithSmallJobs() {
  const home = freshHome()
  // freshHome has to have written this file, as rmSync without `force` throws when there is none.
  // The tests here need the small jobs that run without it.
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  return startApp({ home })
}

const session = (page: Page, name: string) => page.getByRole('treeitem', { name })

async function chooseInMenu(page: Page, name: string, entry: string) {
  await session(page, name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: entry }).click()
}

test('a session is named after its first turn, anew on request, and never over a name of the user', async () => {
  const model = await modelServer([title('Login fails after midnight'), { user: /./, answer: { text: 'I see.' } }])
  const app = await startWithSmallJobs()
  const { page } = app
  await openSession(app, model)
  await say(page, 'so I have this thing where people get kicked out')
  await session(page, 'Login fails after midnight').waitFor()
  await say(page, 'go on')
  await idle(page)
  // Counted after the second turn has come to rest, so a title asked for once more would be seen.
  expect(model.requests.filter(isTitle)).toHaveLength(1)

  model.script(title('Sessions expire in UTC'))
  await chooseInMenu(page, 'Login fails after midnight', 'Make a new title')
  await session(page, 'Sessions expire in UTC').waitFor()

  await chooseInMenu(page, 'Sessions expire in UTC', 'Rename')
  // Keys go to whatever has the focus, so typing has to wait until the field in the tree has it.
  await page.getByRole('tree').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Mine')
  await page.keyboard.press('Enter')
  await session(page, 'Mine').waitFor()
  await say(page, 'and now')
  await idle(page)
  await session(page, 'Mine').waitFor()
  // One for the first turn and one for the menu. The turn after the renaming has added none.
  expect(model.requests.filter(isTitle)).toHaveLength(2)
  await model.close()
})

test('a refused request for a title is made once, and the turns know nothing of it', async () => {
  const refusal = { status: 401, error: 'not with this key' }
  const model = await modelServer([title('', { answer: refusal }), { user: /./, answer: { text: 'I see.' } }])
  const app = await startWithSmallJobs()
  const { page } = app
  // Both sessions use the same model. In the second round a title request is already on record, so
  // that wait ends at once, and the count at the end has to show that no other was made.
  for (const text of ['one wish', 'another wish']) {
    await openSession(app, model)
    await say(page, text)
    await page.getByText('I see.').waitFor()
    await until('the request for a title', async () => model.requests.some(isTitle))
  }
  await idle(page)
  await chooseInMenu(page, 'another wish', 'Make a new title')
  await page.getByText('No model can write a title').waitFor()
  // Without a title the session keeps the words of its first message as its name.
  await session(page, 'one wish').waitFor()
  expect(model.requests.filter(isTitle)).toHaveLength(1)
  await model.close()
})

test('who wants it takes the next message with the Tab key', async () => {
  const model = await modelServer([
    title('Tests'),
    { when: isGuess, answer: { text: 'Now run the tests' } },
    { user: /./, answer: { text: 'I see.' } },
  ])
  const app = await startWithSmallJobs()
  const { page } = app
  await openSession(app, model)
  await say(page, 'write a test')
  await session(page, 'Tests').waitFor()
  // Suggestions are off until the switch is used. Waiting for the title first gives a wrong guess
  // the time to show up.
  expect(model.requests.filter(isGuess)).toHaveLength(0)

  const { hash } = new URL(page.url())
  await page.evaluate(() => (location.hash = '#/settings?tab=general'))
  await page.getByRole('switch', { name: 'Suggest my next message' }).click()
  await openConversation(page, hash)
  await say(page, 'write another one')
  await page.getByText('Now run the tests').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // A guess wraps the conversation in a tag and may contain the same words. Without a '<' it is
  // the message that the user has sent.
  await until('the message', async () =>
    model.requests.some(({ userText }) => userText.includes('Now run the tests') && !userText.includes('<')),
  )
  await model.close()
})
