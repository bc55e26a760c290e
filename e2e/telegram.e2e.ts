import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { TELEGRAM_TOKEN } from '../src/main/im/testing/telegramServer'
import { startApp, until } from './support/app'
import { begin } from './support/chat/telegramChat'
import { bash, openConversation } from './support/conversation'

/**
 * Connects the bot in the settings, then sends the code that the page shows back through the chat,
 * which makes the sender the owner. It waits for both the chat and the page to say so, and returns
 * to the conversation it came from, since callers go on there.
 */
async function own({ page, telegram }: Awaited<ReturnType<typeof begin>>): Promise<void> {
  const address = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=im-bot'
  })
  await page.getByRole('button', { name: 'Connect' }).first().click()
  await page.getByLabel('Bot token').fill(TELEGRAM_TOKEN)
  await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click()
  await page.getByText('Connected').waitFor()
  telegram.say('Hello?')
  telegram.say(`Hello ${await page.locator('code').textContent()}`)
  await until('the bot to have its owner', async () => telegram.sent.some(({ text }) => /owner/.test(text)))
  await page.getByText('Choose another owner').waitFor()
  await openConversation(page, address)
}

test('a message from the phone is answered there, and a command is allowed by a button', async () => {
  const started = await begin([
    { user: 'How is the air', answer: { text: 'The air is **clear**.' } },
    { toolResult: 'made', answer: { text: 'There it is.' } },
    bash('Make a file', 'touch made.txt && echo made'),
    { user: 'Is that right', answer: { text: 'Friday is right.' } },
    { user: 'And after that', answer: { text: 'The weekend.' } },
  ])
  const { telegram, page } = started
  await own(started)
  telegram.say('I want in', { from: 66 })
  const asked = telegram.say('How is the air?')
  // The model's Markdown has to reach the chat as HTML: `**clear**` arrives as `<b>clear</b>`.
  const answer = await until('the answer', async () => telegram.sent.find(({ text }) => text.includes('<b>clear</b>')))
  expect(answer.chat_id).toBe('42')
  // The mark is a reaction on the question itself, found by its message id. The `u` flag makes the
  // class match whole emoji and not halves of surrogate pairs.
  await until('the mark of the end', async () => /[👍👌🔥🎉💯🏆]/u.test(telegram.reactions.get(asked) ?? ''))

  telegram.say('Make a file')
  await until('the question', async () =>
    telegram.sent.some(({ keyboard }) => keyboard.some(({ text }) => text === 'Allow')),
  )
  // Number 66 is not the owner and presses first; the owner's press on the same question follows.
  telegram.press('Allow', 66)
  telegram.press('Allow')
  await until('the second answer', async () => telegram.sent.find(({ text }) => text.includes('There it is.')), 60_000)
  expect(telegram.sent.some(({ text }) => text.includes('Allowed'))).toBe(true)
  // The growing message loses its heading with the last edit.
  await until('no "Working"', async () => !telegram.sent.some(({ text }) => text.includes('Working')))

  // The desk shows which group it is, and what the user has answered there.
  const chat = { id: -5, type: 'supergroup', title: 'The shop' }
  const from = { id: 66, is_bot: false, first_name: 'Eve' }
  const said = { message_id: 3, date: 1, chat, from, text: 'The release is on Friday.' }
  // In a group the bot is called by its name. The message replied to comes from somebody else, and
  // the desk must show it as a quote with the first name in front.
  telegram.say('@ann_helper_bot Is that right?', { chat, reply_to_message: said })
  await until('the answer there', async () => telegram.sent.some(({ text }) => text === 'Friday is right.'))
  await page.getByText('Is that right?').first().click()
  await page.getByRole('button', { name: 'Chat: Telegram · The shop' }).waitFor()
  await page.getByRole('blockquote').getByText('Eve: The release is on Friday.').waitFor()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=im-bot'
  })
  const listen = { name: 'Answer me in The shop without being called' }
  await page.getByRole('switch', listen).click()
  // Waits until the switch is on. A message sent earlier could arrive while the bot still expects
  // to be called.
  await page.getByRole('switch', { ...listen, checked: true }).waitFor()
  telegram.say('And after that?', { chat })
  await until('the answer to what nobody called for', async () =>
    telegram.sent.some(({ text }) => text === 'The weekend.'),
  )
  await started.services.close()
})

test('after a kill the chat hears of it, nothing runs twice, and the next message goes on', async () => {
  // 400 paragraphs of 26 to 28 characters make 11,888 with the blank lines between them. Telegram
  // takes at most 4096 in a message, so the answer has to be split.
  const long = Array.from({ length: 400 }, (_, line) => `Line ${line} of the long answer.`).join('\n\n')
  const started = await begin([
    // The agent hears of the first message again, beside the second one.
    { user: 'Now all of it', answer: { text: long } },
    { user: 'Work long', answer: { text: ['Half of it', ' and more'], until: () => false } },
  ])
  const { telegram, model, home, env, app } = started
  await own(started)
  telegram.say('Work long')
  // The kill has to hit a turn that is under way, so the test waits until the model has been
  // asked.
  await until('the agent to work', async () =>
    model.requests.some(({ body }) => JSON.stringify(body).includes('Work long')),
  )
  // SIGKILL can not be caught, so the host gets no chance to tidy up or to tell the chat.
  app.host.kill('SIGKILL')
  telegram.repeatLast()
  const again = await startApp({ home, env })
  await until('the news', async () => telegram.sent.find(({ text }) => text.includes('ended in the middle')))
  telegram.say('Now all of it')
  const lines = () => telegram.sent.flatMap(({ text }) => text.match(/Line \d+/g) ?? [])
  await until('the whole answer', async () => lines().length === 400, 60_000)
  // Compares the numbers in the order of sending, so a line that is lost, doubled or misplaced at
  // a split shows up.
  expect(lines()).toEqual(Array.from({ length: 400 }, (_, line) => `Line ${line}`))
  const sessions = await again.page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return (await localDb.sessions.list({ limit: 50, status: 'active' })).filter(({ source }) => source === 'telegram')
      .length
  })
  // One session means that the repeated message and the restart have not opened another.
  expect(sessions).toBe(1)
  await started.services.close()
})
