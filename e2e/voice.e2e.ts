/*
 * Speaks known words into the browser's microphone and follows them through a speech server into
 * the composer and on to the model. One test goes through a broken connection, a reload, a change
 * of session and a session that is just being made. Each stage starts with an empty composer and
 * builds on the service set up at the beginning. What the server noted in `speech.runs` is the
 * measure for what the page has to show.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { TONE_WORDS } from '../src/main/voice/testing/tones'
import { freshHome, startApp, until } from './support/app'
import { openConversation, openSession } from './support/conversation'
import { modelServer } from './support/modelServer'
import { speakingBrowser } from './support/speaking'

test('a message is spoken over a line that breaks twice, corrected and sent; no word is lost by a reload or in another session', async () => {
  const [speech, model] = await Promise.all([speechServer(), modelServer()])
  const home = freshHome()
  // The browser says `TONE_WORDS` whenever its microphone opens, so the right text is known
  // beforehand.
  const app = await startApp({ home, env: { TOVRA_SHELL_BROWSER: await speakingBrowser(home, TONE_WORDS) } })
  const { page } = app
  await openSession(app, model)
  const microphone = page.getByRole('button', { name: 'Speak instead of typing' })
  // There is nothing to speak to before a service is set up, so the button isn't offered.
  expect(await microphone.count()).toBe(0)

  const conversation = await page.evaluate(() => location.hash)
  await page.getByText('Settings', { exact: true }).click()
  await page.getByRole('button', { name: 'Show all' }).click()
  await page.getByRole('tab', { name: 'Voice' }).click()
  await page.getByRole('button', { name: 'Set up…' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('Your own server').click()
  await dialog.getByLabel('Address').fill(speech.address)
  await dialog.getByLabel('Model').fill('tones')
  await dialog.getByLabel('API key').fill('the-key')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await page.getByText('It answers. You can speak.').waitFor()

  // Set only now, so that the check behind “Connect” isn't cut. Two breaks split the one message
  // into three runs.
  speech.cutAfter(3, 4)
  await openConversation(page, conversation)
  await microphone.click()
  const text = page.getByRole('main').getByRole('textbox')
  await text.getByText('one two').waitFor()
  // Typed at the front while words still arrive. They must go on behind the spoken ones and not at
  // the caret, so that “Count: one two …” stays in order.
  await page.keyboard.press('Home')
  await page.keyboard.type('Count: ')
  await text.getByText(TONE_WORDS.slice(0, 9).join(' ')).waitFor()
  // The last words are still on their way.
  await page.keyboard.press('Enter')
  const sent = await until('the message', async () => model.requests.find(({ userText }) => userText.includes('Count')))
  // Takes the lower-case words behind “Count: ” up to the first other character.
  const said = /Count: ([a-z ]+)/.exec(sent.userText)?.[1]?.trim() ?? ''
  // The text has to be an unbroken beginning of the spoken words: one lost, doubled or misplaced
  // at a break would end the match. How far it goes depends on timing, but nine words were visible
  // before Enter.
  expect(TONE_WORDS.join(' ').startsWith(said)).toBe(true)
  expect(said).toContain('nine')
  // The first run is older than the microphone and left out. Each of the two new lines after a
  // break has to bring the key again.
  expect(speech.runs.slice(1).map(({ key }) => key)).toEqual(['the-key', 'the-key', 'the-key'])

  await microphone.click()
  await text.getByText('one two three').waitFor()
  // The page goes while words are still being spoken; the composer has to bring back what it had.
  await page.reload()
  await text.getByText('one two three').waitFor()
  // Compares with what the server heard in its latest run, so it holds whatever number of words
  // got through before the microphone closed.
  const isAllThere = async () => speech.runs.at(-1)?.words.join(' ') === (await text.innerText()).trim()
  await until('the last words', isAllThere)

  // Whoever goes elsewhere isn't heard there, and finds the words where they were said.
  await text.press('Control+A')
  await page.keyboard.press('Delete')
  await microphone.click()
  await text.getByText('one two three').waitFor()
  await page.keyboard.press('Control+N')
  await page.getByText('What should the agent do?').waitFor()
  await openConversation(page, conversation)
  await until('the last words', isAllThere)
  // An open microphone sends silence, too.
  const heardMs = speech.runs.at(-1)?.soundMs
  await wait(1000)
  expect(speech.runs.at(-1)?.soundMs).toBe(heardMs)

  // Whoever speaks on while a session is made goes on in its composer.
  await text.press('Control+A')
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+N')
  await page.getByText('What should the agent do?').waitFor()
  await page.keyboard.type('a wish')
  await page.keyboard.press('Enter')
  await microphone.click()
  await page.getByRole('log').getByText('a wish').waitFor()
  // Here the whole list is expected, not just what the last run heard, because the recording has
  // to outlive the change from the new session's page to its conversation.
  await until('the last words', async () => (await text.innerText()).trim() === TONE_WORDS.join(' '))
  await Promise.all([speech.close(), model.close()])
}, 150_000)
