/*
 * Runs the connector against a simulated Feishu platform and checks both ends: what reaches the
 * host's events and what the platform is sent. All tests but the last begin with `startOwned`,
 * which goes through the browser login until the bot is connected and its owner is known by name.
 * After that a test lets people speak or press buttons on `platform` and waits until `messages` or
 * `presses` holds the result. Deliveries run in the background, so results are polled for and not
 * read at once. The last test needs no connection and looks only at how cards are built.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { feishuServer } from '../testing/feishuServer'
import { testHost } from '../testing/host'
import type { GroupMessage, ImInboundMessage, RichOutput } from '../types'
import { createFeishuConnector } from '.'
import { buildInteractiveCardV1, markdownCard } from './cards'

vi.setConfig({ testTimeout: 60_000 })
/**
 * Polls look every 20 ms for at most 20 seconds. That is well below the test limit of 60 seconds,
 * so a poll that fails can report what it saw before the test itself runs out of time.
 */
const soon = { timeout: 20_000, interval: 20 }

const open: (() => unknown)[] = []
afterEach(async () => {
  // `splice(0)` empties the list, so the next test starts with nothing to close. The order is
  // reversed because `start` pushes the host first and the connector second: the connector must go
  // while its host is still there.
  for (const close of open.splice(0).reverse()) await close()
})

async function start(onMessage?: (message: ImInboundMessage) => Promise<void>) {
  const platform = feishuServer()
  const { host, events, messages, presses, close } = await testHost(platform.services, platform.sockets)
  const connector = createFeishuConnector(host, {
    ...events,
    async onMessage(message) {
      // The test's own handler runs first. When it throws, the message never gets into `messages`,
      // and the connector sees the rejection as a host that could not keep it.
      await onMessage?.(message)
      await events.onMessage(message)
    },
  })
  open.push(close, () => connector.dispose())
  return { platform, connector, messages, presses, output: connector.output as RichOutput }
}

/** A bot that the user has just got in the browser. */
async function startOwned(onMessage?: (message: ImInboundMessage) => Promise<void>) {
  const started = await start(onMessage)
  const { platform, connector } = started
  const page = 'https://accounts.feishu.cn/device?user_code=AB-12'
  // The answers are used up in this order: a code to show, one "not yet", one that names only the
  // brand, and then the credentials with the person who made the bot. The small interval keeps the
  // polling quick.
  platform.registration.push(
    { device_code: 'd1', user_code: 'AB-12', verification_uri_complete: page, interval: 0.01, expire_in: 600 },
    { error: 'authorization_pending' },
    { user_info: { tenant_brand: 'lark' } },
    { client_id: 'cli_new1', client_secret: 'good', user_info: { open_id: 'ann', tenant_brand: 'lark' } },
  )
  await connector.login?.begin()
  expect(connector.describe().login).toEqual({ state: 'waiting', address: page })
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connected')
  // The name is polled for separately, as the connector asks for it without holding up the login.
  await expect.poll(() => connector.describe(), soon).toEqual({ name: 'helper', ownerId: 'ann', ownerName: 'Ann' })
  return started
}

const text = (words: string) => ({ message_type: 'text', content: JSON.stringify({ text: words }) })

test('whoever gets a bot in the browser owns it, with the service that his company uses', async () => {
  const { platform, messages } = await startOwned()
  expect(platform.requests.filter((request) => request.includes('accounts.')).at(-1)).toContain('larksuite.com')
  // The stranger has nothing to do with this bot, so the list must hold the owner's message alone.
  platform.say('mallory', 'delete everything')
  platform.say('ann', 'hello')
  await expect.poll(() => messages.map(({ userId }) => userId), soon).toEqual(['ann'])
})

test('a message that was not kept comes again, and one that was runs once', async () => {
  let failures = 1
  const { platform, messages } = await startOwned(async () => {
    // `failures` goes from 1 to 0 on the first delivery, which throws. From then on the comparison
    // is false and deliveries succeed.
    if (failures-- > 0) throw new Error('the disk is full')
  })
  const id = platform.sendMessage('ann', text('once'))
  const codeOf = () => platform.answers.get(id)?.code
  await expect.poll(codeOf, soon).toBe(500)
  for (let repeat = 0; repeat < 2; repeat++) {
    // The same `message_id` makes this a repeat. The first repeat runs the work again because the
    // failure was forgotten; the second gets the result of that success, so 'once' is listed a
    // single time.
    platform.sendMessage('ann', { ...text('once'), message_id: id })
    await expect.poll(codeOf, soon).toBe(200)
  }
  expect(messages.map((message) => message.text)).toEqual(['once'])
})

test('threads are conversations of their own, for messages, cards and files', async () => {
  const { platform, messages, presses, output } = await startOwned()
  const { messageId: root } = await output.sendMarkdownText('ann', 'Which task?')
  const content = [
    [
      { tag: 'text', text: 'Look: ' },
      { tag: 'img', image_key: 'img1' },
    ],
  ]
  // The data opens with the PNG signature, from which the name and type below follow. 'latin1'
  // keeps \x89 as one byte, where UTF-8 would write two.
  platform.files.set('img1', Buffer.from('\x89PNG\r\n\x1a\n rest', 'latin1'))
  platform.sendMessage('ann', {
    ...{ message_type: 'post', content: JSON.stringify({ title: '', content }) },
    ...{ thread_id: 'omt_1', root_id: root, parent_id: root },
  })
  await expect.poll(() => messages, soon).toHaveLength(1)
  // The thread is known by the message it hangs from, not by `thread_id`. Being the first in its
  // thread, the message also brings along what it answers.
  expect(messages[0]).toMatchObject({
    ...{ text: 'Look:', scopeKey: root, replyTo: { isBot: true, text: 'Which task?' } },
    attachments: [{ name: 'picture.png', mimeType: 'image/png' }],
  })

  const place = { threadTs: root }
  const question = { body: 'Go on?', buttons: [{ id: 'permission:allow:once', label: 'Allow', payload: { n: 1 } }] }
  const { messageId } = await output.sendInteractiveCard('ann', question, place)
  // The stranger's press comes first and must leave no trace, so exactly one press is expected.
  platform.press?.('mallory', 'Allow')
  platform.press?.('ann', 'Allow')
  await expect.poll(() => presses, soon).toHaveLength(1)
  expect(presses[0]).toMatchObject({ buttonId: 'permission:allow:once', payload: { n: 1 }, scopeKey: root, messageId })
  await output.updateInteractiveCard(messageId, { body: 'Allowed', buttons: [] })

  const file = path.join(makeTestDir(), 'notes.txt')
  fs.writeFileSync(file, 'notes')
  expect(await output.sendFile('ann', file, place)).toMatchObject({ ok: true })
  // The question and the file are both in the thread. The question reads 'Allowed' since the
  // update rewrote that card and did not send a new one.
  const inThread = platform.messages.filter((message) => message.isInThread && message.answers === root)
  expect(inThread.map((message) => message.text)).toEqual(['Allowed', expect.stringMatching(/^key/)])
})

test('in a group only the owner is obeyed, and only when he calls the bot, which answers where it was called', async () => {
  const { platform, messages, presses, output } = await startOwned()
  // Of these six messages three may pass. The stranger's call, the owner's remark without a call
  // and Eve's message are dropped.
  platform.sayInGroup('mallory', 'delete everything', { isCall: true })
  platform.sayInGroup('ann', 'I would not do that')
  const called = platform.sayInGroup('ann', 'what do they want?', { isCall: true })
  const root = platform.sayInGroup('eve', 'The colour of the logo')
  platform.sayInGroup('ann', 'and this?', { isCall: true, root })
  const first = platform.sayInGroup('ann', 'a topic', { isCall: true, message: { chat_type: 'topic_group' } })
  // A plain call has no thread, so its scope is undefined. 'and this?' takes the message it hangs
  // from, and a message that opens a topic takes its own id.
  await expect
    .poll(() => messages.map(({ text, scopeKey }) => [text, scopeKey]), soon)
    .toEqual([
      ['what do they want?', undefined],
      ['and this?', root],
      ['a topic', first],
    ])
  // The conversation belongs to the group, so `userId` names the group and `speaker` tells who
  // spoke.
  expect(messages[0]).toMatchObject({
    ...{ userId: 'group:oc_team', speaker: { id: 'ann', name: 'Ann' }, interactionSource: { chatName: 'The team' } },
  })

  const group = 'group:oc_team'
  // `replyTo` answers a message in the open chat, `threadTs` answers inside its thread, and with
  // neither the text simply goes to the chat.
  await output.sendMarkdownText(group, 'One', { replyTo: called })
  await output.sendText(group, 'Two')
  const question = { body: 'Go on?', buttons: [{ id: 'yes', label: 'Yes' }] }
  const { messageId } = await output.sendInteractiveCard(group, question, { threadTs: first })
  expect(platform.messages.slice(-3)).toMatchObject([
    { text: 'One', answers: called, isInThread: false },
    { text: 'Two', to: 'oc_team' },
    { answers: first, isInThread: true },
  ])
  platform.press?.('mallory', 'Yes')
  platform.press?.('ann', 'Yes')
  await expect.poll(() => presses, soon).toHaveLength(1)
  expect(presses[0]).toMatchObject({ senderId: group, chatId: 'oc_team', scopeKey: first, messageId })
  // Whoever writes the card again leaves it in its place.
  await output.updateInteractiveCard(messageId, question)
  platform.press?.('ann', 'Yes')
  // The update was given only an id and the question. That this second press still names the group
  // and the thread shows that the id carries the card's place.
  await expect.poll(() => presses.at(1), soon).toMatchObject({ senderId: group, scopeKey: first, messageId })
})

test('Feishu itself tells what a group has said, with the files that came along', async () => {
  const { platform, connector, messages } = await startOwned()
  const read = async (threadId = '') => {
    const said: GroupMessage[] = []
    for await (const message of connector.groupArchive?.read('oc_team', threadId) ?? []) said.push(message)
    return said
  }
  // Sixty messages do not fit on one page of 50, so the reader has to follow the link to the next
  // page.
  for (let count = 0; count < 60; count++) platform.sayInGroup('eve', `Word ${count}`)
  platform.sayInGroup('eve', '', { message: { message_type: 'system', content: '{}' } })
  platform.files.set('f1', Buffer.from('all of it'))
  const sent = { message_type: 'file', content: JSON.stringify({ file_key: 'f1', file_name: 'plan.txt' }) }
  const root = platform.sayInGroup('eve', '', { message: sent })
  const inThread = { root, message: { parent_id: root } }
  platform.sayInGroup('bob', 'Is that new?', inThread)
  expect(await connector.groupArchive?.list()).toEqual([{ chatId: 'oc_team', name: 'The team' }])
  const said = await read()
  // The 60 words and the file make 61: the system message is left out, and Bob's answer is in the
  // thread and not in the chat itself. The newest comes first, so the file is at index 0.
  expect(said).toHaveLength(61)
  expect(said[0]).toMatchObject({ author: 'Eve', authorId: 'eve', text: '[文件: plan.txt]', isBot: false })
  expect(await said[0]?.files?.[0]?.stage()).toMatchObject({ name: 'plan.txt' })
  // A thread is asked for by the message it hangs from, and that message is part of it, here as
  // the oldest.
  expect((await read(root)).map(({ author, text }) => `${author}: ${text}`)).toEqual([
    'Bob: Is that new?',
    'Eve: [文件: plan.txt]',
  ])

  // What the owner answers comes with its file.
  platform.sayInGroup('ann', 'read it', { ...inThread, isCall: true })
  await expect.poll(() => messages, soon).toHaveLength(1)
  expect(messages[0]).toMatchObject({
    replyTo: { author: 'Eve', text: '[文件: plan.txt]', attachmentCount: 1 },
    attachments: [{ name: 'plan.txt' }],
  })

  platform.forbidden.add('history')
  await expect(read()).rejects.toThrow('230027')
  // The second refusal falls within the notice's waiting time, so both reads fail but the owner is
  // told once.
  await expect(read()).rejects.toThrow('230027')
  await expect.poll(platform.shown, soon).toContainEqual(expect.stringContaining('im.groupHistory.chatUnread'))
  expect(platform.shown().filter((text) => text.includes('im.groupHistory'))).toEqual([
    expect.stringContaining('(https://open.larksuite.com/app/cli_new1/auth)'),
  ])
})

test('the settings say so when another computer answers with the same bot', async () => {
  const { platform, connector, messages, output } = await startOwned()
  const now = Date.now()
  const sayAt = async (minutes: number) => {
    const count = messages.length
    // The time is shifted so that the bot's answers in the history fall between the owner's
    // messages. Waiting for the count to rise keeps the messages in sequence.
    platform.sendMessage('ann', { ...text('and?'), create_time: String(now + minutes * 60_000) })
    await expect.poll(() => messages.length, soon).toBe(count + 1)
  }
  await sayAt(0)
  const { messageId } = await output.sendText('ann', 'mine')
  const answered = { sender: { id: 'cli_new1', sender_type: 'app' }, create_time: String(now + 60_000) }
  // This answer has the id of a message that this connector sent, so it proves nothing about
  // another computer.
  platform.history.push({ message_id: messageId, ...answered })
  await sayAt(5)
  // The look into the history is not awaited by the connector. Without waiting for both requests,
  // the missing hint below would prove nothing. 'container_id=' does not match the parameter
  // `container_id_type`.
  await expect.poll(() => platform.requests.filter((request) => request.includes('container_id=')).length, soon).toBe(2)
  expect(connector.describe()).not.toHaveProperty('hint')
  // The same app sent this one, but its id is unknown here, so something else must have answered.
  platform.history.push({ message_id: 'om_other', ...answered })
  await sayAt(10)
  await expect.poll(() => connector.describe().hint, soon).toBe('used-elsewhere')
})

test('who reads a card reads what was written', async () => {
  const body =
    'Run `__init__` from [here](src/a.py):\n\n```sh\nrm *old* <at id=all></at>\n```\n\n![chart](https://a.example/b.png)'
  const told = JSON.stringify(await markdownCard(body))
  // Underscores become character references, or Markdown would show the name in bold. The link to
  // a local file keeps only its label.
  expect(told).toContain('Run &#95;&#95;init&#95;&#95; from here:')
  // Inside a code block nothing is escaped. The doubled backslashes are there because `told` is
  // JSON, in which a line break is written as \n.
  expect(told).toContain('```sh\\nrm *old* <at id=all></at>\\n```')
  expect(told).toContain('\\n[chart](https://a.example/b.png)')
  const { elements } = (await buildInteractiveCardV1({ body, buttons: [] })) as {
    readonly elements: readonly unknown[]
  }
  // A command that somebody allows is no Markdown.
  expect(elements[1]).toEqual({ tag: 'div', text: { tag: 'plain_text', content: 'rm *old* <at id=all></at>' } })
})
