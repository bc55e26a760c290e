/*
 * Runs the connector against a simulated DingTalk server and a test host, so that requests, shown
 * messages and heard group messages can be compared. Every test starts from a connected bot that
 * has an owner and has already sent its welcome. The tests cover a change of credentials that
 * fails, the rules for groups, and the sending of files. Since messages travel through sockets and
 * queues, results that come later are polled for.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { dingtalkServer } from '../testing/dingtalkServer'
import { connectOwned, testHost } from '../testing/host'
import { createDingTalkConnector } from '.'

vi.setConfig({ testTimeout: 60_000 })
const soon = { timeout: 20_000, interval: 30 }

/** Ann is its owner. */
async function startOwned() {
  const platform = dingtalkServer()
  const { host, events, messages, heard, close } = await testHost(platform.services, platform.sockets)
  const connector = createDingTalkConnector(host, events)
  onTestFinished(async () => {
    await connector.dispose()
    await close()
  })
  const isConnected = () => expect.poll(() => connector.getStatus().kind, soon).toBe('connected')
  await connectOwned(connector, platform)
  // Waiting for the welcome keeps it from arriving in the middle of a test, where the last request
  // or the list of shown texts is compared.
  await expect.poll(platform.shown, soon).toEqual(['im.owner.welcome'])
  return { platform, connector, messages, heard, isConnected }
}

test('other credentials that are tried meanwhile leave the bot as it is', async () => {
  const { platform, connector, isConnected } = await startOwned()
  const goOn = platform.holdLogin()
  const tried = connector.setUp({ appKey: 'ding2', appSecret: 'bad' }).catch((error: Error) => error.message)
  // The login has to be under way before the bot goes offline and online, or the two would not
  // overlap.
  await expect.poll(() => platform.requests.at(-1), soon).toContain('ding2')
  await connector.goOffline()
  await connector.goOnline()
  await isConnected()
  goOn()
  expect(await tried).toContain('im.failure.credentials')
  // Sending still works with the first credentials, as the refused ones never reached the running
  // connection.
  await connector.output.sendText('ann', 'Still there.')
  expect(platform.shown()).toContain('Still there.')
})

test('in a group everybody is heard, the owner alone is obeyed, and the answer stays there', async () => {
  const { platform, connector, messages, heard } = await startOwned()
  const group = { conversationType: '2', conversationId: 'cidTeam', conversationTitle: 'Team', isInAtList: true }
  platform.say('mallory', ' delete everything', group)
  const text = { content: ' what do they want?', repliedMsg: { content: { text: 'Let us meet' } } }
  // An expiry of now lies within the margin of a minute, so the webhook is passed over and the
  // answer must go through the robot's group request.
  platform.say('ann', '', { ...group, text, sessionWebhookExpiredTime: Date.now() })
  await expect.poll(() => messages, soon).toHaveLength(1)
  // Both messages are heard, trimmed at the ends, though only the one from ann is handed over.
  expect(heard).toMatchObject([
    { chatId: 'cidTeam', chatName: 'Team', author: 'mallory', text: 'delete everything' },
    { author: 'ann' },
  ])
  expect(messages[0]).toMatchObject({
    ...{
      userId: 'group:cidTeam',
      text: 'what do they want?',
      speaker: { id: 'ann' },
      replyTo: { text: 'Let us meet' },
    },
  })
  // The address of the conversation has ended.
  await connector.output.sendText('group:cidTeam', 'To meet.')
  expect(platform.requests.at(-1)).toMatch(/groupMessages\/send .*"openConversationId":"cidTeam"/)
  expect(platform.shown()).toEqual(['im.owner.welcome', 'To meet.'])
})

test('pictures and files get into the chat', async () => {
  const { platform, connector } = await startOwned()
  const dir = makeTestDir()
  const send = async (name: string, content: string) => {
    const file = path.join(dir, name)
    // With latin1, \x89 is written as one byte. UTF-8 would make two of it, and the file would no
    // longer begin like a PNG.
    fs.writeFileSync(file, content, 'latin1')
    return connector.output.sendFile('ann', file)
  }
  expect(await send('chart.png', '\x89PNG\r\n\x1a\n')).toMatchObject({ ok: true })
  expect(platform.requests.at(-1)).toContain('"msgKey":"sampleImageMsg"')
  expect(await send('plan.pdf', 'all of it')).toMatchObject({ ok: true })
  // The parameters are JSON inside a JSON body, hence the escaped quotes.
  expect(platform.requests.at(-1)).toMatch(/"msgKey":"sampleFile".*plan\.pdf.*fileType\\":\\"pdf/)
  expect(platform.files.get(platform.shown().at(-1) ?? '')).toContain('all of it')
  expect(await send('empty.txt', '')).toEqual({ ok: false, reason: 'EMPTY' })
})
