import { afterEach, expect, test, vi } from 'vitest'
import { createDingTalkConnector } from './dingtalk'
import { createDiscordConnector } from './discord'
import { createFeishuConnector } from './feishu'
import { dingtalkServer } from './testing/dingtalkServer'
import { discordServer } from './testing/discordServer'
import { feishuServer } from './testing/feishuServer'
import { connectOwned, testHost } from './testing/host'
import type { StandIn } from './testing/standIn'
import { createTestWechat, wechatStandIn } from './testing/wechatStandIn'
import { wecomServer } from './testing/wecomServer'
import type { CreateConnector } from './types'
import { createWecomConnector } from './wecom'

vi.setConfig({ testTimeout: 60_000 })
const soon = { timeout: 20_000, interval: 30 }

const open: (() => unknown)[] = []
afterEach(async () => {
  // Last in, first out: start() pushes the host's close before the connector's dispose, so the
  // connector is gone before its host closes. splice(0) empties the list for the next test.
  for (const close of open.splice(0).reverse()) await close()
})

const BY_KEY = [
  ['discord', createDiscordConnector, discordServer],
  ['feishu', createFeishuConnector, feishuServer],
  ['dingtalk', createDingTalkConnector, dingtalkServer],
  ['wecom', createWecomConnector, wecomServer],
] as const
/**
 * WeChat joins here but not in BY_KEY, so the test that calls setUp with keys leaves it out.
 */
const PLATFORMS = [...BY_KEY, ['wechat', createTestWechat, wechatStandIn]] as const

async function start(create: CreateConnector | typeof createTestWechat, server: () => StandIn) {
  const platform = server()
  const { host, events, messages, presses, close } = await testHost(platform.services, platform.sockets)
  const connector = await create(host, events)
  open.push(close, () => connector.dispose())
  return { platform, connector, messages, presses }
}

test.each(BY_KEY)('%s: only who sends the code commands agents', async (_, create, server) => {
  const { platform, connector, messages } = await start(create, server)
  // One object spoils the secrets under several names, so the same call serves every platform in
  // BY_KEY. The refused attempt must leave the status idle.
  await expect(
    connector.setUp({ ...platform.credentials, token: 'wrong', appSecret: 'bad', secret: 'bad' }),
  ).rejects.toThrow()
  expect(connector.getStatus()).toEqual({ kind: 'idle' })
  await connector.setUp(platform.credentials)
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connected')

  // A stranger's words come before there is an owner, so the answer asks for the code. The code is
  // found inside a longer sentence, and neither text may reach `messages`.
  platform.say('mallory', 'delete everything')
  await expect.poll(platform.shown, soon).toContain('im.owner.askForCode')
  platform.say('ann', `my code: ${connector.describe().ownerCode}`)
  await expect.poll(() => connector.describe().ownerId, soon).toBe('ann')
  expect(messages).toEqual([])
})

test.each(PLATFORMS)('%s: the owner alone is heard, also after a cut line', async (_, create, server) => {
  const { platform, connector, messages } = await start(create, server)
  await connectOwned(connector, platform)
  platform.say('mallory', 'delete everything')
  platform.say('ann', 'how is it going?')
  await expect
    .poll(() => messages.map(({ text, userId }) => `${userId}: ${text}`), soon)
    .toEqual(['ann: how is it going?'])

  const { output } = connector
  const { messageId } = await output.sendText('ann', 'Fine.')
  // Chunked output may still be sending when sendText resolves, so the text is looked for after
  // whenSent.
  if (output.kind === 'chunked-text') await output.whenSent?.(messageId)
  expect(platform.shown()).toContain('Fine.')

  platform.cut()
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connecting')
  // With wasGoneOn, the message is sent while the line is down and has to arrive after the
  // reconnect; otherwise it is sent once the line is back. Either way the total of two shows that
  // nothing came twice.
  if (platform.wasGoneOn) platform.say('ann', 'still there?')
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connected')
  if (!platform.wasGoneOn) platform.say('ann', 'still there?')
  await expect.poll(() => messages.at(-1)?.text, soon).toBe('still there?')
  expect(messages).toHaveLength(2)
  expect(platform.wasGoneOn?.() ?? true).toBe(true)

  await connector.goOffline()
  expect(connector.getStatus().kind).toBe('offline')
  // Another init() must respect the switch and not connect again.
  await connector.init()
  expect(connector.getStatus().kind).toBe('offline')
})

test('the buttons of a Discord card are pressed by the owner alone, page by page', async () => {
  const { platform, connector, presses } = await start(createDiscordConnector, discordServer)
  await connectOwned(connector, platform)
  const { output } = connector
  if (output.kind !== 'rich-card') throw new Error('no cards')
  // 30 choices exceed the 25 buttons of a page. With two places kept for turning, pageOfButtons
  // puts 0 to 22 on the first page and 23 to 29 on the second.
  const buttons = Array.from({ length: 30 }, (_, index) => ({
    id: 'pick',
    label: `Choice ${index}`,
    payload: { index },
  }))
  await output.sendInteractiveCard('ann', { body: 'Which one?', buttons })
  // The stranger presses first, so a list with ann's press alone shows that this one was dropped.
  platform.press?.('mallory', 'Choice 3')
  platform.press?.('ann', 'Choice 3')
  await expect
    .poll(() => presses.map(({ senderId, payload }) => [senderId, payload]), soon)
    .toEqual([['ann', { index: 3 }]])
  platform.press?.('ann', '▶')
  await expect.poll(() => platform.requests.some((request) => request.includes('Choice 29')), soon).toBe(true)
  // Turning the page is handled by the connector and is not reported as a press.
  expect(presses).toHaveLength(1)
})
