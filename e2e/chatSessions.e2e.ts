import { expect, test } from 'vitest'
import { until } from './support/app'
import { begin, own } from './support/chat/telegramChat'
import { bash, idle, say } from './support/conversation'

test('a session of the desk goes on from the phone, with its files, until the desk takes it back', async () => {
  const started = await begin([
    { user: 'Look at the shop', answer: { text: 'The shop is open.' } },
    { user: 'And tomorrow', answer: { text: 'Closed tomorrow.' } },
    { toolResult: 'written', answer: { text: 'Here it is: ![the list](list.txt)' } },
    bash('Write the list', 'echo milk > list.txt && echo written'),
    { user: 'Whose turn', answer: { text: 'A new one.' } },
  ])
  const { page, telegram } = started
  // Searches all messages sent so far, so a text that was already sent earlier would pass at once.
  // Each awaited text therefore has to be new at that point.
  const told = (text: string) => until(text, async () => telegram.sent.some((message) => message.text.includes(text)))
  await say(page, 'Look at the shop')
  await idle(page)
  await own(started)
  telegram.say('/sessions')
  await until('the list', async () => telegram.sent.some(({ keyboard }) => keyboard.length > 1))
  telegram.press('Look at the shop · project')
  await told('The shop is open.')

  const mark = page.getByRole('button', { name: 'Chat: Telegram' })
  await mark.waitFor()
  await say(page, 'And tomorrow?')
  await told('And tomorrow?')
  await told('Closed tomorrow.')

  telegram.say('Write the list')
  await until('the question', async () => telegram.sent.some(({ keyboard }) => keyboard[0]?.text === 'Allow'))
  // The phone shows the question too, but the answer is given at the desk, and the turn goes on
  // from there.
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await until('the file', async () => telegram.files.some(({ name }) => name === 'list.txt'), 60_000)
  // The image link is taken apart for the chat: `![the list](list.txt)` leaves its label in the
  // text, while list.txt arrives as a file of its own.
  expect(telegram.sent.at(-1)?.text).toContain('Here it is: the list')

  await mark.click()
  await page.getByRole('button', { name: 'Take it back' }).click()
  await told('taken back on your computer')
  await mark.waitFor({ state: 'detached' })
  // The chat stays usable after the session has left it, and this message gets its own answer
  // there.
  telegram.say('Whose turn is it?')
  await told('A new one.')
  await started.services.close()
})
