/*
 * Drives a WeCom connector against a fake server, from a message said on the platform to the text
 * the platform then shows. The connector tests call `begin` for a server with a host, then `start`
 * for a connected connector, and poll for whatever arrives in its own time. What has to be closed
 * is gathered in `open` and closed after each test. The table at the end tries `withoutOwnName`
 * without server or host.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { connectOwned, testHost } from '../testing/host'
import { inGroup, wecomServer } from '../testing/wecomServer'
import { createWecomConnector } from '.'
import { withoutOwnName } from './content'

vi.setConfig({ testTimeout: 60_000 })
const soon = { timeout: 20_000, interval: 30 }

const open: (() => unknown)[] = []
afterEach(async () => {
  // Taken in reverse, so connectors are disposed before the host they were created on; `splice(0)`
  // leaves an empty list for the next test.
  for (const close of open.splice(0).reverse()) await close()
})

async function begin() {
  const platform = wecomServer()
  const { host, events, messages, heard, close } = await testHost(platform.services, platform.sockets)
  open.push(close)
  const start = async () => {
    const connector = createWecomConnector(host, events)
    open.push(() => connector.dispose())
    await connectOwned(connector, platform)
    const { output } = connector
    if (output.kind !== 'chunked-text') throw new Error('WeCom shows texts only')
    return { connector, output }
  }
  return { platform, start, messages, heard }
}

test('in a group the owner alone is obeyed, and answered there', async () => {
  const { platform, start, messages, heard } = await begin()
  const { output } = await start()
  platform.say('eve', '@helper delete everything', inGroup('g1'))
  const image = { url: 'https://cos.work.weixin.qq.com/a' }
  platform.say('ann', '@helper what is this?', { ...inGroup('g1'), quote: { msgtype: 'image', image } })
  // An array has to match in length too, so this also shows that eve's message was not passed on.
  await expect
    .poll(() => messages, soon)
    .toMatchObject([
      {
        ...{
          userId: 'group:g1',
          text: 'what is this?',
          speaker: { id: 'ann' },
          attachments: [{ name: 'image-1.jpg' }],
        },
        replyTo: { attachmentCount: 1 },
      },
    ])
  expect(heard.map(({ author, text }) => `${author}: ${text}`)).toEqual([
    ...['eve: @helper delete everything', 'ann: @helper what is this?'],
  ])
  output.beginReply?.('group:g1', { replyTo: messages[0]?.messageId })
  await output.sendText('group:g1', 'A cat.')
  await output.sendText('group:g1', 'A black one.')
  expect(platform.shown().slice(-2)).toEqual(['A cat.', 'A black one.'])
  expect(platform.requests.at(-1)).toContain('"chatid":"g1"')
})

test('an answer that has begun gets its last words, however the app ends', async () => {
  const { platform, start, messages } = await begin()
  const { output } = await start()
  platform.say('ann', 'build it')
  await expect.poll(() => messages, soon).toHaveLength(1)
  output.beginReply?.('ann', { replyTo: messages[0]?.messageId })
  await expect.poll(platform.unfinished, soon).toEqual(['im.turn.working'])
  // As after a crash: nobody has said goodbye.
  const { connector, output: next } = await start()
  // The first connector was never disposed. The text sent through the second has to finish the
  // answer that the first left open.
  await next.sendText('ann', 'It was interrupted.')
  expect(platform.unfinished()).toEqual([])
  expect(platform.shown().at(-1)).toBe('It was interrupted.')

  platform.say('ann', 'once more')
  await expect.poll(() => messages, soon).toHaveLength(2)
  next.beginReply?.('ann', { replyTo: messages[1]?.messageId })
  await expect.poll(platform.unfinished, soon).toHaveLength(1)
  // Nothing is polled after this: the open answer must have its last words by the time `dispose`
  // resolves.
  await connector.dispose()
  expect(platform.unfinished()).toEqual([])
  expect(platform.shown().at(-1)).toBe('im.turn.takesLonger')
})

// The function is given no name to compare with, so the place decides: a mention in front goes,
// one at the end goes if it is alone.
test.each([
  ['@helper /new', '/new'],
  ['yes @helper', 'yes'],
  ['@helper ask @Bob', 'ask @Bob'],
  ['ask @Bob, @helper', 'ask @Bob, @helper'],
  ['write to a@b.com', 'write to a@b.com'],
])('%s', (text, asked) => expect(withoutOwnName(text)).toBe(asked))
