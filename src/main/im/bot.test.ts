/*
 * Tests how a bot gets its owner: somebody sends the current code to `admit` and is from then on
 * the one whose messages are let through. `startBot` gives each test its own bot on a platform
 * that does nothing, and `told` collects the code as it stands at each change.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createBot } from './bot'
import { testHost } from './testing/host'

async function startBot(tell: () => Promise<unknown> = async () => {}) {
  const { host, close } = await testHost({})
  onTestFinished(close)
  const told: string[] = []
  const events = {
    onMessage: async () => {},
    onCardAction: async () => {},
    onGroupMessage: async () => {},
    // `bot` is declared further down, so a change reported before `createBot` returns would throw
    // here.
    onChange: () => void told.push(bot.describeOwner().ownerCode ?? ''),
  }
  const bot = createBot(host, events, {
    ...{ parse: (given) => given, botIdOf: () => 'bot', verify: async () => {}, run: async () => {}, tell },
  })
  await bot.common.setUp({})
  return { bot, told, code: () => bot.describeOwner().ownerCode ?? '' }
}

test('the code is never an order, also when the welcome fails and the platform repeats it', async () => {
  const { bot, code } = await startBot(() => Promise.reject(new Error('no network')))
  // The code counts in lower case and inside a sentence too.
  const text = `Here: ${code().toLowerCase()}`
  expect([await bot.admit('ann', text), await bot.admit('ann', text)]).toEqual([false, false])
  expect(bot.describeOwner()).toEqual({ ownerId: 'ann' })
  expect(await bot.admit('ann', 'Build it')).toBe(true)
})

test('nobody keeps the owner from becoming it, and codes are not guessed for long', async () => {
  const { bot, told, code } = await startBot()
  const first = code()
  // One sender goes through ten wrong codes twenty times each, and the code has to survive that.
  for (let count = 0; count < 200; count++)
    await bot.admit('mallory', `understand ABCDEFGH2${'JKLMNPQRST'[count % 10]}`)
  expect(code()).toBe(first)
  // After so many guesses even the right code doesn't help this sender.
  expect(await bot.admit('mallory', first)).toBe(false)
  expect(bot.describeOwner()).toEqual({ ownerCode: first })
  // The same wrong code from a hundred different senders does bring a new one.
  for (let count = 0; count < 100; count++) await bot.admit(`bot ${count}`, 'ABCDEFGH23')
  expect(code()).not.toBe(first)
  expect(told.at(-1)).toBe(code())
  // Both long words have ten letters, as many as the wrong codes above, yet they must not use up
  // Ann's attempts.
  for (let count = 0; count < 20; count++) await bot.admit('ann', 'I understand everything')
  await bot.admit('ann', code())
  expect(bot.describeOwner()).toEqual({ ownerId: 'ann' })
})
