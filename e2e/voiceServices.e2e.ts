/*
 * Breaks or swaps the speech service behind a dictation and checks both the text and the keys the
 * servers were given. The first test enters two services in the settings, lets the first fail
 * while words are coming in, and then lets both fail. The second signs in to a local cloud whose
 * voice address points to the speech server, so that tickets take the place of a key. Each speech
 * server notes the key of every run, and the closing comparisons rest on that.
 */
import { expect, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { startServiceProxy } from '../src/main/foundation/network/serviceProxy.testing'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { TONE_WORDS } from '../src/main/voice/testing/tones'
import { freshHome, startApp, until } from './support/app'
import { openConversation, openSession } from './support/conversation'
import { modelServer } from './support/modelServer'
import { signIn } from './support/signIn'
import { speakingBrowser } from './support/speaking'

test('a message is spoken while the first service dies in mid-speech: another one hears the rest, and no key goes astray', async () => {
  const [own, openAi, model] = await Promise.all([speechServer(), speechServer(), modelServer()])
  // Requests for this host name end at the second speech server. The app learns of it through the
  // environment it is started with.
  const services = await startServiceProxy({}, { 'api.openai.com': openAi.listen })
  const home = freshHome()
  const browser = await speakingBrowser(home, TONE_WORDS)
  const app = await startApp({ home, env: { TOVRA_SHELL_BROWSER: browser, ...services.environment(home) } })
  const { page } = app
  await openSession(app, model)

  // The settings replace the conversation on the page, so its hash is kept to find the way back.
  const conversation = await page.evaluate(() => location.hash)
  await page.getByText('Settings', { exact: true }).click()
  await page.getByRole('button', { name: 'Show all' }).click()
  await page.getByRole('tab', { name: 'Voice' }).click()
  const dialog = page.getByRole('dialog')
  await page.getByRole('button', { name: 'Set up…' }).click()
  await dialog.getByText('Your own server').click()
  await dialog.getByLabel('Address').fill(own.address)
  await dialog.getByLabel('Model').fill('tones')
  await dialog.getByLabel('API key').fill('own-key')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await page.getByRole('button', { name: 'Add…' }).click()
  await dialog.getByText('OpenAI', { exact: true }).click()
  await dialog.getByLabel('API key').fill('openai-key')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await page.getByText('It answers. You can speak.').waitFor()

  await openConversation(page, conversation)
  const text = page.getByRole('main').getByRole('textbox')
  const microphone = page.getByRole('button', { name: 'Speak instead of typing' })
  // Set before the microphone opens, so that the very first run is the one that breaks off.
  own.cutAfter(4)
  await microphone.click()
  await text.getByText('one two three').waitFor()
  // Waits for the first words to stand in the text before the server starts refusing. Earlier, the
  // second service might have delivered the whole message and nothing would have been handed over.
  own.refuse(503)
  await text.getByText(TONE_WORDS.join(' ')).waitFor()
  await page.keyboard.press('Enter')
  const sent = await until('the message', async () => model.requests.find(({ userText }) => userText.includes('one')))
  // The words must follow each other without a gap, so one lost or doubled at the change of
  // service fails here.
  expect(sent.userText).toContain(TONE_WORDS.join(' '))
  // A set, because the first server may be tried any number of times, as long as it sees its own
  // key. The second has to be reached exactly twice, each time with the other key.
  expect(new Set(own.runs.map(({ key }) => key))).toEqual(new Set(['own-key']))
  expect(openAi.runs.map(({ key }) => key)).toEqual(['openai-key', 'openai-key'])

  // Nobody is left.
  own.refuse(401)
  // This time the second service breaks off too and reports a used-up quota, so there is nowhere
  // left to go on. The three words heard until then must stay in the text.
  openAi.trouble({ cutAfter: 3 }, { error: 'insufficient_quota' })
  await microphone.click()
  await page.getByText('Your own server doesn’t accept the key.').waitFor()
  expect((await text.innerText()).trim()).toBe('one two three')
  await page.getByText('Settings', { exact: true }).click()
  await page.getByRole('tab', { name: 'Voice' }).click()
  await page.getByText('The service doesn’t accept this key.').waitFor()
  await Promise.all([own.close(), openAi.close(), services.close(), model.close()])
}, 120_000)

test('whoever is signed in speaks with the service of the account, and needs no key', async () => {
  const [speech, cloud] = await Promise.all([speechServer(), startCloud()])
  cloud.voice.websocketUrl = speech.address
  const home = freshHome()
  const browser = await speakingBrowser(home, TONE_WORDS)
  const { page } = await startApp({ home, env: { TOVRA_SHELL_BROWSER: browser, ...cloud.environment() } })
  const dialog = page.getByRole('dialog')
  // Called before and after signing in, since the offer of the account depends on that.
  const openServices = async () => {
    await page.getByText('Settings', { exact: true }).click()
    await page.getByRole('button', { name: 'Show all' }).click()
    await page.getByRole('tab', { name: 'Voice' }).click()
    await page.getByRole('button', { name: 'Set up…' }).click()
    // Waits for a service that is listed either way. Without it, a count of zero just after could
    // mean that the list has not been drawn yet.
    await dialog.getByText('ElevenLabs', { exact: true }).waitFor()
  }
  const account = dialog.getByText(/ account$/)
  await openServices()
  expect(await account.count()).toBe(0)
  await signIn(page, cloud, 'ada@example.com')
  await openServices()
  await account.click()
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await page.getByText('It answers. You can speak.').waitFor()
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // Each line has a ticket of its own, also after a cut.
  speech.cutAfter(4)
  await page.getByRole('button', { name: 'Speak instead of typing' }).click()
  await page.getByRole('main').getByRole('textbox').getByText(TONE_WORDS.join(' ')).waitFor()
  // Both lists are compared in order and length, so a ticket left unused or shown twice fails the
  // test.
  expect(speech.runs.map(({ key }) => key)).toEqual(cloud.voice.tickets)
  expect(cloud.voice.tickets).toHaveLength(3)
  await Promise.all([speech.close(), cloud.close()])
}, 120_000)
