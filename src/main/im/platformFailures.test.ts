import { afterEach, expect, test, vi } from 'vitest'
import { createDingTalkConnector } from './dingtalk'
import { createDiscordConnector } from './discord'
import { type DingTalkStandIn, dingtalkServer } from './testing/dingtalkServer'
import { type DiscordStandIn, discordServer } from './testing/discordServer'
import { connectOwned, testHost } from './testing/host'
import type { StandIn } from './testing/standIn'
import { wecomServer } from './testing/wecomServer'
import type { CreateConnector } from './types'
import { createWecomConnector } from './wecom'

vi.setConfig({ testTimeout: 60_000 })
/**
 * One poll gives up after 20 s, well inside the 60 s of a test, so a failed expectation is
 * reported as itself and not as a test timeout.
 */
const soon = { timeout: 20_000, interval: 30 }

const open: (() => unknown)[] = []
afterEach(async () => {
  // The fake-timer test can fail before it restores the clock itself, and closing might then wait
  // for a timer that never fires.
  vi.useRealTimers()
  // The last registered goes first, so a connector is disposed before the `close` of its host
  // runs. `splice(0)` also empties the list for the next test.
  for (const close of open.splice(0).reverse()) await close()
})

async function start<Server extends StandIn>(
  create: CreateConnector,
  server: () => Server,
  hear: (text: string) => void = () => {},
) {
  const platform = server()
  const { host, events, messages, close } = await testHost(platform.services, platform.sockets)
  const connector = create(host, {
    ...events,
    // `hear` comes before the real handler, so when it throws, the message is not recorded and the
    // connector sees a rejected promise.
    async onMessage(message) {
      hear(message.text)
      await events.onMessage(message)
    },
  })
  open.push(close, () => connector.dispose())
  const isConnected = () => expect.poll(() => connector.getStatus().kind, soon).toBe('connected')
  return { platform, connector, messages, isConnected, said: () => messages.map(({ text }) => text) }
}

/** Ann is its owner. */
async function startOwned<Server extends StandIn>(...given: Parameters<typeof start<Server>>) {
  const started = await start(...given)
  const { platform, connector } = started
  await connectOwned(connector, platform)
  // Waiting for the welcome keeps the claiming of the bot apart from what the test itself does and
  // counts.
  await expect.poll(platform.shown, soon).toContain('im.owner.welcome')
  return started
}

test('a message that is not taken is tried again, and its writer hears when that is in vain', async () => {
  const check = async (create: CreateConnector, server: () => StandIn) => {
    let failures = 0
    const { platform, said } = await startOwned(create, server, (text) => {
      // 'first' fails while `failures++` yields 0 and 1 and passes at the third delivery, where it
      // yields 2. 'unlucky' fails at every delivery.
      if (text === 'unlucky' || (text === 'first' && failures++ < 2)) throw new Error('the database is away')
    })
    for (const text of ['first', 'unlucky', 'last']) platform.say('ann', text)
    // 'last' has to arrive although 'unlucky' was given up, and the retries of 'first' must not
    // let it fall behind.
    await expect.poll(said, soon).toEqual(['first', 'last'])
    expect(platform.shown().filter((text) => text === 'im.turn.notTaken')).toHaveLength(1)
  }
  await Promise.all([
    check(createDiscordConnector, discordServer),
    check(createDingTalkConnector, dingtalkServer),
    check(createWecomConnector, wecomServer),
  ])
})

test.each<[string, CreateConnector, () => DiscordStandIn | DingTalkStandIn, string]>([
  ['discord', createDiscordConnector, discordServer, 'im.failure.token'],
  ['dingtalk', createDingTalkConnector, dingtalkServer, 'im.failure.credentials'],
])('%s: credentials that were revoked are told from a platform that is away', async (_, create, server, reason) => {
  const { platform, connector, isConnected } = await start(create, server)
  // The same connector goes through all the refusals, so a failed `setUp` must leave it fit for
  // the next one.
  platform.refuse(503)
  await expect(connector.setUp(platform.credentials)).rejects.toThrow('im.failure.unreachable')
  platform.refuse(401)
  await expect(connector.setUp(platform.credentials)).rejects.toThrow(reason)
  platform.refuse(undefined)
  await connector.setUp(platform.credentials)
  await isConnected()
  await connector.goOffline()
  // The refusal begins only while the connector is offline, so the error has to come from
  // connecting again. `goOnline` itself is not expected to reject; the reason shows in the status.
  platform.refuse(401)
  await connector.goOnline()
  await expect.poll(() => connector.getStatus(), soon).toEqual({ kind: 'error', reason })
})

test('Discord is found again when the address of the session is gone, with what was missed', async () => {
  const { platform, isConnected, connector, said } = await startOwned(createDiscordConnector, discordServer)
  // The address has to be gone before the cut, or the connector could simply resume at the old
  // one.
  platform.moveAway()
  platform.cut()
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connecting')
  platform.say('ann', 'missed')
  await isConnected()
  await expect.poll(said, soon).toEqual(['missed'])
})

test('a message that Discord has taken without a word does not come twice', async () => {
  const { platform, connector } = await startOwned(createDiscordConnector, discordServer)
  // The platform keeps the text but its answer is lost, so the first call rejects. Repeating it
  // must leave one 'Done.'; the same text sent again after a success is a new message and makes
  // two.
  platform.loseNextAnswer()
  await expect(connector.output.sendText('ann', 'Done.')).rejects.toThrow()
  await connector.output.sendText('ann', 'Done.')
  expect(platform.shown().filter((text) => text === 'Done.')).toHaveLength(1)
  await connector.output.sendText('ann', 'Done.')
  expect(platform.shown().filter((text) => text === 'Done.')).toHaveLength(2)
})

test('pictures arrive when they are forwarded, and when the platform does not call them pictures', async () => {
  const discord = await startOwned(createDiscordConnector, discordServer)
  const attachments = [{ url: 'https://cdn.discord.com/a.png', filename: 'a.png', size: 4 }]
  // The message's own text is empty, so both the words and the picture have to come out of the
  // snapshot.
  discord.platform.say('ann', '', { message_snapshots: [{ message: { content: 'Look', attachments } }] })
  await expect.poll(() => discord.messages, soon).toMatchObject([{ text: 'Look', attachments: [{ name: 'a.png' }] }])

  const dingtalk = await startOwned(createDingTalkConnector, dingtalkServer)
  dingtalk.platform.say('ann', '', { msgtype: 'picture', content: { downloadCode: 'd' } })
  await expect.poll(() => dingtalk.messages, soon).toMatchObject([{ attachments: [{ mimeType: 'image/png' }] }])
})

test('nothing is lost while DingTalk changes the connection', async () => {
  const { platform, said } = await startOwned(createDingTalkConnector, dingtalkServer)
  platform.retire()
  // Said straight after `retire`, without waiting for the new connection, so that it falls into
  // the change.
  platform.say('ann', 'in between')
  await expect.poll(said, soon).toEqual(['in between'])
  await expect.poll(platform.connections, soon).toBe(2)
  platform.say('ann', 'afterwards')
  await expect.poll(said, soon).toEqual(['in between', 'afterwards'])
})

test('a long turn leaves no empty message behind in WeCom', async () => {
  const { platform, connector, messages, said } = await startOwned(createWecomConnector, wecomServer)
  const { output } = connector
  if (output.kind !== 'chunked-text') throw new Error('WeCom shows texts only')
  platform.say('ann', 'build it')
  await expect.poll(said, soon).toEqual(['build it'])
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  output.beginReply?.('ann', { replyTo: messages[0]?.messageId })
  // The wait for the answer to that is over.
  await expect.poll(() => vi.getTimerCount(), soon).toBe(1)
  // Five minutes pass at once, which fires the single timer counted above. Real timers return
  // before the polls and the sending that follow.
  vi.advanceTimersByTime(5 * 60_000)
  vi.useRealTimers()
  await expect.poll(platform.shown, soon).toContain('im.turn.takesLonger')
  await output.sendText('ann', 'Built.')
  // An empty message left between or after these two would push one of them out of the last two
  // places.
  expect(platform.shown().slice(-2)).toEqual(['im.turn.takesLonger', 'Built.'])
})
