/*
 * Speaks into the composer while a scripted model tidies the words, and checks how that gets on
 * with undoing, sending and correcting by hand. The scripted tidying is predictable: it turns "one
 * two three" into "One, two, three.", so the text shows whether and on which words it was applied.
 * Each test starts its own app through startSpeaking, with the words the microphone is to play. A
 * flag in the first test holds the model's answer back and releases it, and the last test adds a
 * second rule that answers for the dictionary.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { type SpeechServer, speechServer } from '../src/main/voice/testing/speechServer'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import type { ScriptedRequest } from './support/modelRequests'
import { type ModelServer, modelServer, type Rule } from './support/modelServer'
import { listenWith, speakingBrowser } from './support/speaking'

/**
 * Told by a sentence in the system prompt. It is turned into JSON first, so the search works
 * whether the prompt is a string or a list of blocks.
 */
const isTidying = ({ body }: ScriptedRequest) => JSON.stringify(body.system ?? '').includes('You tidy dictated text')

/** Sets commas and a full stop, and says who has asked for what. */
const tidies = (isSlow = () => false): Rule => ({
  when: isTidying,
  answer: ({ userText }) => {
    const [first = '', ...others] = String(JSON.parse(userText).dictation).split(' ')
    // For "one two three" the first word becomes "One", the join gives "One, two, three" and the
    // full stop follows. An empty dictation would come back as a lone full stop.
    const text = `${[first.charAt(0).toUpperCase() + first.slice(1), ...others].join(', ')}.`
    // The flag is read when this is called, not when the rule is made, so a test can release a
    // waiting answer by changing its variable.
    return { text, until: () => !isSlow() }
  },
})

async function startSpeaking(model: ModelServer, speech: SpeechServer, words: readonly string[]) {
  const home = freshHome()
  // The tests' homes begin without a small model.
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  const app = await startApp({ home, env: { TOVRA_SHELL_BROWSER: await speakingBrowser(home, words) } })
  const { page } = app
  await openSession(app, model)
  await listenWith(page, speech)
  const text = page.getByRole('main').getByRole('textbox')
  const written = async () => (await text.innerText()).trim()
  return { page, text, written, microphone: page.getByRole('button', { name: 'Speak instead of typing' }) }
}

test('what was said is tidied, corrected and sent; a slow model holds no message up and writes over no correction', async () => {
  const speech = await speechServer()
  let isSlow = false
  const model = await modelServer([tidies(() => isSlow)])
  const { page, text, written, microphone } = await startSpeaking(model, speech, ['one', 'two', 'three'])
  const stop = page.getByRole('button', { name: 'Stop recording' })
  // Requests for tidying carry the same words. Those that offer tools are the messages of the
  // conversation, so the others are passed over.
  const sent = (part: string) =>
    until('the message', async () => model.requests.find((one) => one.toolNames.length && one.userText.includes(part)))

  // The pause is enough: the microphone is still open.
  await microphone.click()
  await text.getByText('one two three').waitFor()
  await until('the tidied text', async () => (await written()) === 'One, two, three.')
  await stop.click()
  await microphone.waitFor()
  await until('the end', async () => (await page.getByText('Tidying your words…').count()) === 0)
  // One undo takes back the whole tidying and one redo brings it back, so it has to be a single
  // step in the composer's history.
  await page.keyboard.press('Control+Z')
  expect(await written()).toBe('one two three')
  await page.keyboard.press('Control+Shift+Z')
  expect(await written()).toBe('One, two, three.')
  // Takes away the full stop, so that the sentence goes on as "One, two, three and four".
  await page.keyboard.press('Backspace')
  await page.keyboard.type(' and four')
  await page.keyboard.press('Enter')
  await sent('One, two, three and four')

  isSlow = true
  await microphone.click()
  await text.getByText('one two three').waitFor()
  // The model gives no tidied text while the flag is set, so the message has to leave without it.
  // The words are then expected as they were spoken, in small letters and without commas.
  const since = Date.now()
  await page.keyboard.press('Enter')
  await until('the message', async () => (await written()) === '')
  expect(Date.now() - since).toBeLessThan(6_000)
  await sent('one two three')

  await microphone.click()
  await text.getByText('one two three').waitFor()
  await stop.click()
  await page.getByText('Tidying your words…').waitFor()
  await page.keyboard.press('End')
  // One step back for each of the five letters, which leaves "one two " for the new word.
  for (const _ of 'three') await page.keyboard.press('Backspace')
  await page.keyboard.type('tree')
  // Releases the answer now that the correction stands there. It was made from the old words and
  // must not replace the new ones.
  isSlow = false
  await page.getByText('Tidying your words…').waitFor({ state: 'detached' })
  // Nothing should change any more, so there is no state to wait for. The short pause gives a late
  // overwrite time to show.
  await wait(200)
  expect(await written()).toBe('one two tree')
  await Promise.all([speech.close(), model.close()])
}, 150_000)

test('who corrects a word and speaks on keeps it, and has the rest tidied', async () => {
  const [speech, model] = await Promise.all([speechServer(), modelServer([tidies()])])
  // Silence in the middle, long enough for the first two words to be tidied while the microphone
  // stays open.
  const pause = Array.from({ length: 25 }, () => '')
  const { page, written, microphone } = await startSpeaking(model, speech, ['one', 'two', ...pause, 'three', 'four'])
  await microphone.click()
  await until('the first words', async () => (await written()) === 'One, two.')
  // Makes "one, two." out of "One, two." and puts the cursor back at the end, where speaking goes
  // on.
  await page.keyboard.press('Home')
  await page.keyboard.press('Delete')
  await page.keyboard.type('o')
  await page.keyboard.press('End')
  // The corrected part was left out of the second request. Had it been sent along, the rule would
  // have split it at the spaces too and given "One,, two., three, four."
  await until('the last words', async () => (await written()) === 'one, two. Three, four.')
  await page.getByRole('button', { name: 'Stop recording' }).click()
  await microphone.waitFor()
  expect(await written()).toBe('one, two. Three, four.')
  await Promise.all([speech.close(), model.close()])
}, 100_000)

test('a corrected name is learned, told to whoever tidies next, and forgotten for good when the user wants that', async () => {
  const speech = await speechServer()
  // What the model answers when asked to keep the dictionary. The alias is the word that was
  // heard, the term is what the user put in its place.
  const learned = { action: 'add_entry', term: 'Threema', aliases: ['three'], type: 'name', confidence: 'high' }
  const model = await modelServer([
    tidies(),
    {
      when: ({ body }) => JSON.stringify(body.system ?? '').includes('You keep the dictionary'),
      answer: { text: JSON.stringify({ actions: [learned] }) },
    },
  ])
  const { page, written, microphone } = await startSpeaking(model, speech, ['one', 'two', 'three'])
  // Expects an empty composer, because the tidied text is compared as a whole. The second call can
  // rely on the first message having been sent.
  const speak = async () => {
    await microphone.click()
    await until('the tidied text', async () => (await written()) === 'One, two, three.')
    await page.getByRole('button', { name: 'Stop recording' }).click()
    await microphone.waitFor()
  }
  await speak()
  await page.keyboard.press('End')
  // Six steps back: five letters and the full stop.
  for (const _ of 'three.') await page.keyboard.press('Backspace')
  await page.keyboard.type('Threema.')
  await page.keyboard.press('Enter')
  // Has to be waited for: a dictation begun earlier could be tidied before the name is in the
  // dictionary.
  await page.getByText('Learned for dictation: Threema').waitFor()

  await speak()
  // The last request belongs to the second dictation. If there were none, the empty object would
  // fail the comparison instead of the parsing.
  const told = model.requests.filter(isTidying).at(-1)
  expect(JSON.parse(told?.userText ?? '{}')).toMatchObject({ dictionary: ['Threema'] })
  await page.getByRole('button', { name: 'Forget' }).click()
  await until('the empty dictionary', () =>
    page.evaluate(async () => {
      // Runs inside the page, where the bridge is a global. The cast merely tells the compiler
      // about it.
      const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await voiceInput.dictionary.get()).entries.length === 0
    }),
  )
  await Promise.all([speech.close(), model.close()])
}, 100_000)
