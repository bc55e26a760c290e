import { afterEach, expect, test, vi } from 'vitest'
import { type DiscordStandIn, discordServer, inChannel } from '../testing/discordServer'
import { connectOwned, testHost } from '../testing/host'
import { createDiscordConnector } from '.'
import { idAt } from './ids'

vi.setConfig({ testTimeout: 60_000 })
const soon = { timeout: 20_000, interval: 30 }
const GENERAL = '72'

const open: (() => unknown)[] = []
// Closing in reverse order ends the connectors before the host they run on. `splice(0)` empties
// the list at once, so the next test begins with none.
afterEach(async () => {
  vi.useRealTimers()
  for (const close of open.splice(0).reverse()) await close()
})

/** A computer with the bot. Each start is one of the app on it; sessions take the messages. */
async function computer(platform: DiscordStandIn) {
  const { host, events, messages, heard, presses, close } = await testHost(platform.services, platform.sockets)
  open.push(close)
  const start = async () => {
    const connector = createDiscordConnector(host, {
      ...events,
      // The connector is told to expect an answer only after the message has been taken.
      // `connector` may be named inside its own creation because this runs later, once messages
      // come in.
      async onMessage(message) {
        await events.onMessage(message)
        connector.expectAnswer?.(message.messageId)
      },
    })
    open.push(() => connector.dispose())
    await connectOwned(connector, platform, '9')
    return connector
  }
  return { start, messages, heard, presses, said: () => messages.map(({ text }) => text) }
}

test('in a server the owner alone is obeyed, and the agent learns what it is about', async () => {
  const platform = discordServer()
  const { start, messages, heard, presses } = await computer(platform)
  const connector = await start()
  const general = inChannel(GENERAL)
  platform.say('66', 'The shop is down.', general)
  platform.say('66', '<@1> delete everything', general)
  // Six files are one more than get through: the order below reports an `attachmentCount` of 5 and
  // names `6.log` as unavailable.
  const files = ['1', '2', '3', '4', '5', '6'].map((name) => ({
    ...{ filename: `${name}.log`, size: 4, url: 'https://cdn.discord.com/a.log' },
  }))
  const quoted = {
    id: '80',
    channel_id: GENERAL,
    content: '',
    author: { id: '66', username: 'eve' },
    attachments: files,
  }
  const order = platform.say('9', 'Look at this, <@&71>', { ...general, type: 19, referenced_message: quoted })
  platform.say('66', 'Thanks!', general)
  await expect.poll(() => heard.map(({ text }) => text), soon).toContain('Thanks!')
  expect(heard.map(({ text }) => text)).toEqual([
    ...['The shop is down.', '@helper delete everything', 'Look at this, @helper', 'Thanks!'],
  ])
  expect(messages).toMatchObject([
    {
      ...{ userId: 'group:72', text: 'Look at this,', speaker: { id: '9' }, messageId: `${GENERAL}:${order}` },
      replyTo: { author: 'eve', attachmentCount: 5 },
      unavailable: [{ name: '6.log' }],
      interactionSource: { chatName: '#general' },
    },
  ])

  const { output } = connector
  if (output.kind !== 'rich-card') throw new Error('no cards')
  const [{ userId = '', messageId = '' } = {}] = messages
  await output.sendMarkdownText(userId, 'It is up again.', { replyTo: messageId })
  expect(platform.shownIn(GENERAL)).toEqual(['It is up again.'])
  await output.sendInteractiveCard(userId, { body: 'Go on?', buttons: [{ id: 'yes', label: 'Yes' }] })
  // The stranger presses first. As the expected list has exactly one entry, a press of user 66
  // that got through would fail the test.
  platform.press?.('66', 'Yes')
  platform.press?.('9', 'Yes')
  await expect.poll(() => presses, soon).toMatchObject([{ senderId: 'group:72', buttonId: 'yes' }])

  // In channel 73 the bot may not write, so the call there ends in a notice instead of an order,
  // and `messages` keeps its length of 1. The plain name `helper` is enough to call it.
  platform.mute('73')
  platform.say('9', 'helper, are you here?', inChannel('73'))
  await expect.poll(platform.shown, soon).toContain('im.turn.mayNotWrite')
  expect(messages).toHaveLength(1)
})

test('two computers do each order once, the same one as before, and the other steps in', async () => {
  const platform = discordServer()
  const computers = [await computer(platform), await computer(platform)]
  const connectors = [await computers[0]?.start(), await computers[1]?.start()]
  const done = () => computers.flatMap(({ said }) => said())
  platform.say('9', 'one')
  await expect.poll(() => connectors.filter((one) => one?.describe().hint === 'used-elsewhere'), soon).toHaveLength(1)
  // The one without the hint has won the first order. With two computers the other one is at `1 -
  // first`.
  const first = connectors.findIndex((one) => one?.describe().hint === undefined)
  platform.say('9', 'two')
  await expect.poll(done, soon).toEqual(['one', 'two'])
  await connectors[first]?.goOffline()
  platform.say('9', 'three')
  // The list is exactly `three`, which also shows that this computer did neither of the first two
  // orders.
  await expect.poll(() => computers[1 - first]?.said(), soon).toEqual(['three'])
  await connectors[1 - first]?.output.sendText('9', 'Done.', { replyTo: computers[1 - first]?.messages[0]?.messageId })
  // What was done meanwhile is not done again.
  await connectors[first]?.goOnline()
  platform.say('9', 'four')
  await expect.poll(done, soon).toHaveLength(4)
  // `done` lists by computer and not by time, so the texts are sorted before they are compared.
  expect(done().toSorted()).toEqual(['four', 'one', 'three', 'two'])
})

test('orders that were written while the app was off are done once, unless they are too old', async () => {
  const platform = discordServer()
  const { start, said, heard, messages } = await computer(platform)
  const first = await start()
  platform.say('9', 'helper, hello', inChannel(GENERAL))
  await expect.poll(said, soon).toEqual(['hello'])
  await first.dispose()
  platform.say('9', 'What is new?')
  platform.say('66', 'It is down again.', inChannel(GENERAL))
  platform.say('9', '<@1> repair it', inChannel(GENERAL))
  const again = await start()
  // The private chat and the server channel are caught up with independently, so the order between
  // them is not fixed. `hello` is from the first start and must not come a second time.
  await expect.poll(() => said().toSorted(), soon).toEqual(['What is new?', 'hello', 'repair it'])
  expect(heard.map(({ text }) => text)).toContain('It is down again.')
  const answer = async (text: string, asked: string) => {
    const { userId = '', messageId } = messages.find((message) => message.text === asked) ?? {}
    await again.output.sendText(userId, text, { replyTo: messageId })
  }
  // What the user reads next stands at the end.
  await answer('Repaired.', 'repair it')
  await answer('Hello, too.', 'hello')
  expect(platform.shownIn(GENERAL)).toEqual(['⬇️', 'Repaired.', 'Hello, too.'])
  await again.dispose()

  // Only `Date` is faked, so polling and timers go on in real time. The clock stands 48 hours
  // ahead and the late order is dated 30 hours before that: past the limit of 24 hours, yet 18
  // hours later than all that was handled above.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 24 * 60 * 60_000 })
  platform.say('9', 'Lost and late', { id: idAt(Date.now() - 30 * 60 * 60_000) })
  platform.say('9', 'In time')
  await start()
  await expect.poll(platform.shown, soon).toContain('im.turn.tooOld')
  // The first three entries are the orders from before the jump in time.
  expect(said().slice(3)).toEqual(['In time'])
})

test('without the right to read what others say the bot is there all the same, and says so', async () => {
  const platform = discordServer()
  platform.forbidReading()
  const { start } = await computer(platform)
  const connector = await start()
  // The hint appears after the gateway has refused the first connection for its intents; the next
  // one is made without the right to read.
  expect(connector.describe().hint).toBe('message-content')
})
