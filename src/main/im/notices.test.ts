/*
 * Runs createNotices with connectors that record what they are told to send and a handler that
 * answers for the WeCom host. Each call of start builds one such set and hands back the arrays
 * that the tests read. Settings and presence live in the folder, so a second start on the same
 * folder acts like the next run of the app. The last test needs none of this and calls
 * parseWebhookUrl directly.
 */
import type { ImChannel } from '@marnu/maker-shared/im'
import { afterEach, expect, test } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { silentLogger } from '../sessions/records.testing'
import { createNotices } from './notices'
import { testHost } from './testing/host'
import { readBody } from './testing/standIn'
import type { ImConnector } from './types'
import { parseWebhookUrl } from './wecomGroup'

const open: (() => unknown)[] = []
afterEach(async () => {
  // Emptying the list while reading it keeps a host from being closed again after the next test.
  for (const close of open.splice(0)) await close()
})

const ADDRESS = 'https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=right'

async function start(dir = makeTestDir()) {
  const group: string[] = []
  const { host, close } = await testHost({
    async 'qyapi.weixin.qq.com'(request, response) {
      const { markdown } = JSON.parse(String(await readBody(request))) as { readonly markdown: { content: string } }
      const isRight = request.url?.endsWith('key=right')
      if (isRight) group.push(markdown.content)
      // A refusal shows only in errcode: the HTTP status is 200 for a wrong key too.
      response.end(JSON.stringify({ errcode: isRight ? 0 : 93000, errmsg: 'invalid webhook url' }))
    },
  })
  open.push(close)
  const secrets = new Map<string, string>()
  const sent: string[] = []
  // Read anew on each describe, so a test can take an owner away midway.
  const owners: Partial<Record<ImChannel, string>> = { feishu: 'ann', discord: 'ann' }
  const connector = (channel: ImChannel) => ({
    describe: () => ({ ownerId: owners[channel] }),
    output: {
      kind: 'rich-card',
      sendText: async (to: string, text: string) => void sent.push(`${channel} ${to}: ${text}`),
      sendMarkdownText: async (to: string, text: string) => void sent.push(`${channel} ${to}: ${text}`),
    },
  })
  const notices = createNotices({
    dir,
    secrets: {
      read: (key) => secrets.get(key) ?? null,
      write: (key, value) => Boolean(secrets.set(key, value)),
      remove: (key) => void secrets.delete(key),
      list: () => [...secrets.keys()],
    },
    network: host.network,
    conversations: {
      async of(id) {
        // One private chat and one group; any other session has no chat.
        const userId = { followed: '42', called: 'group:-5' }[id]
        if (userId === undefined) return undefined
        return { channel: 'telegram', botContextId: '1', userId, scopeKey: '', isTakenOver: true }
      },
    },
    connectorOf: async (channel) => connector(channel) as unknown as ImConnector,
    t: (key) => key,
    log: silentLogger,
  })
  return { notices, sent, group, owners }
}

test('the owner hears of sessions once he wants to, but not of those that he follows in a chat', async () => {
  const { notices, sent, owners } = await start()
  const news = [
    { sessionId: 'followed', text: 'Chat: Done' },
    { sessionId: 'called', text: 'Team: Done' },
    { sessionId: 's1', text: 'Fix the login: Done' },
  ]
  await notices.tellOfSessions(news)
  expect(sent).toEqual([])
  notices.set('feishu', { sessions: true, presence: false })
  await notices.tellOfSessions(news)
  // A session called in a group still counts as news for the owner; only the private chat drops
  // its line. What is left goes out as one message.
  expect(sent).toEqual(['feishu ann: Team: Done\nFix the login: Done'])
  delete owners.feishu
  // Without an owner the sending fails, but that is only logged, so the call still resolves.
  await notices.tellOfSessions(news)
  expect(sent).toHaveLength(1)
})

test('a bot says that it comes and goes only to who wants it, and not after each cut', async () => {
  const dir = makeTestDir()
  const { notices, sent } = await start(dir)
  notices.set('discord', { sessions: false, presence: true })
  // Feishu stays silent because its presence is off, and the second discord call because that bot
  // has already greeted.
  for (const channel of ['feishu', 'discord', 'discord'] as const) notices.noteConnected(channel)
  await notices.sayGoodbye()
  expect(sent).toEqual(['discord ann: im.notices.online', 'discord ann: im.notices.offline'])
  // The second one ends without a word.
  const lives = [await start(dir), await start(dir)]
  // The order matters: the goodbye above cleared the presence mark, so the first life finds none
  // and sets it. The second then finds it still set and reports the cut.
  for (const life of lives) life.notices.noteConnected('discord')
  await expect
    .poll(() => lives.flatMap((life) => life.sent))
    .toEqual(['discord ann: im.notices.online', 'discord ann: im.notices.cutOff\nim.notices.online'])
})

test('a group in WeCom hears of runs, by an address that is known to be right', async () => {
  const { notices, group, sent } = await start()
  await expect(notices.setWecomGroup(ADDRESS.replace('right', 'wrong'))).rejects.toThrow('im.notices.wrongGroup')
  // The refused address was not kept.
  expect(await notices.places()).toEqual({ feishu: true, wecomGroup: false })
  await notices.setWecomGroup(` ${ADDRESS} `)
  // Each pair takes 4 bytes in UTF-8, so the text has 12000, far over the 4096 checked below. The
  // pattern also proves that no character was split.
  await notices.tellOfRun({ text: '✅ '.repeat(3000), feishu: true, wecomGroup: true })
  expect(group[0]).toBe('im.notices.groupGreeting')
  expect(Buffer.byteLength(group[1] ?? '')).toBeLessThanOrEqual(4096)
  expect(group[1]).toMatch(/^(?:✅ ?)+…$/)
  expect(sent).toHaveLength(1)
  await notices.setWecomGroup(null)
  await notices.tellOfRun({ text: 'x', feishu: false, wecomGroup: true })
  // Still the greeting and the first run: after null, a run meant for the group is dropped without
  // an error.
  expect(group).toHaveLength(2)
})

// Each row spoils the accepted address in one respect. The long key has 5 + 252 = 257 characters.
test.each([
  ['another server', ADDRESS.replace('qyapi', 'api')],
  ['no safe line', ADDRESS.replace('https', 'http')],
  ['a port', ADDRESS.replace('.com/', '.com:8443/')],
  ['a user', ADDRESS.replace('qyapi', 'ann@qyapi')],
  ['a fragment', `${ADDRESS}#a`],
  ['a second parameter', `${ADDRESS}&to=all`],
  ['a key that is too long', ADDRESS + 'x'.repeat(252)],
  ['no key', ADDRESS.replace('right', '')],
])('an address of a group is refused for %s', (_, address) => {
  expect(() => parseWebhookUrl(address)).toThrow('WECOM_GROUP_WEBHOOK_INVALID')
})
