/*
 * Runs chats against a scripted agent and checks what their readers get to see. A message goes in
 * through `say`, the agent answers with the next entry of `turns` or with what a test emits by
 * hand, and the outcome is read back from the chat's texts, files and buttons or from the
 * database. Delivery goes on after `say` has returned, so outcomes are mostly polled for. Tests
 * that need a chat start their own, and within one the order of messages decides which scripted
 * turn answers which.
 */
import fs from 'node:fs'
import path from 'node:path'
import { imChannels } from '@marnu/maker-shared/channels'
import type { ImDefaultSettings } from '@marnu/maker-shared/im'
import { expect, test, vi } from 'vitest'
import { say as answer, done, fail } from '../../engine/testing/fakeAgent'
import { FakeClock, settled } from '../../engine/testing/fakeClock'
import { withoutPictures } from './answerPictures'
import { startChat } from './chat.testing'

/**
 * A check is tried again for as long as it throws, up to 5000 ms, and then its last error fails
 * the test. It has to hold an `expect`: one that merely returned false would pass at once.
 */
const until = <T>(check: () => T) => vi.waitFor(check, 5000)

// Each row holds the markdown, the text that stays and the paths to send. The second one has a
// path in angle brackets, which may hold spaces and parentheses, and a picture without a caption,
// which leaves no text: 'a' and two paths remain. Unclosed marks, code and web addresses yield no
// file.
test.each([
  ['Look: ![The chart](out/chart.png "now").', 'Look: The chart.', ['out/chart.png']],
  ['![a](<my report (2).pdf>)![](b.csv)', 'a', ['my report (2).pdf', 'b.csv']],
  ['[a](b) ![c] ![d', '[a](b) ![c] ![d', []],
  [') ![a](<b', ') ![a](<b', []],
  ['<p align="center">One<br/>two</p> `<b>` Map<K> a < b', 'One\ntwo `<b>` Map<K> a < b', []],
  ['![logo](https://a.example/b.png)', '[logo](https://a.example/b.png)', []],
  ['`![a](b.png)`\n\n```md\n![a](b.png)\n```\n![c](d.png)', '`![a](b.png)`\n\n```md\n![a](b.png)\n```\nc', ['d.png']],
])('%s: what it names goes as a file', (markdown, text, places) => {
  expect(withoutPictures(markdown)).toEqual({ text, places })
})

test('words come first, then each file, and a turn that failed says why', async () => {
  const chat = await startChat({
    turns: [
      [answer('Here: ![The plan](plan.txt) ![](gone.txt)'), done()],
      [answer('I try'), fail('Credit balance is too low')],
    ],
  })
  // Written before the message goes in, since the first turn names it at once. No gone.txt is
  // written, so that one turn has a file that arrives and one that fails.
  fs.writeFileSync(path.join(chat.dir, 'plan.txt'), 'all of it')
  await chat.say('Send me the plan')
  // The second picture has no caption, so nothing of it is left in the sentence, and its path
  // turns up in the line about the failure instead.
  const words = 'Here: The plan\n\ngone.txt could not be sent.'
  await until(() => expect([chat.texts(), chat.files]).toEqual([[words], ['plan.txt: all of it']]))
  await chat.say('More')
  await until(() => expect(chat.texts().at(-1)).toMatch(/^I try\n\n⚠️ Your account with Anthropic has no credit left/))
})

test('where a chat shows no tables, their columns stand below each other', async () => {
  const table = '| Name | Size |\n|---|--:|\n| **a** | 1 |\n| long one | 22 |'
  const chat = await startChat({
    output: { hasNoTables: true },
    turns: [[answer(`All:\n${table}\n\n~~~\n${table}\n~~~`), done()]],
  })
  await chat.say('List them')
  // The first column is as wide as 'long one', 8 characters, so 'Name' gets 4 spaces before the
  // bar. The stars around 'a' go, as a code block would show them literally. The same table within
  // tildes is code already and stays as it was.
  const shown = '```\nName     | Size\na        | 1\nlong one | 22\n```'
  await until(() => expect(chat.texts()).toEqual([`All:\n${shown}\n\n~~~\n${table}\n~~~`]))
})

test('what an agent does by itself later on is told as well, and in a group nothing that the desk has begun', async () => {
  const group = { userId: 'group:7', speaker: { id: '42', name: 'Ann' } }
  const chat = await startChat({
    turns: [
      [answer('It builds'), done()],
      [answer('For all'), done()],
      [answer('At the desk'), done()],
      [answer('Still here'), done()],
    ],
  })
  await chat.say('Build, and tell me')
  await until(() => expect(chat.texts()).toEqual(['It builds']))
  // No message from the user comes before this, so the words belong to a turn that the agent began
  // itself. They are let through first, and `done` then ends that turn.
  chat.agent.handle.emit(answer('The build is done'))
  await settled()
  chat.agent.handle.emit(done())
  await until(() => expect(chat.texts()).toEqual(['It builds', 'The build is done']))

  await chat.say('Hello', group)
  await until(() => expect(chat.texts().at(-1)).toBe('For all'))
  await chat.write(chat.agent.handle.startOptions.sessionId, 'Between us')
  await until(() => expect(chat.heard()).toBe('Between us'))
  await chat.say('Are you there?')
  // 'At the desk' was the third turn and came before 'Still here'. The exact list shows that it
  // was left out and not merely late.
  await until(() => expect(chat.texts()).toEqual(['It builds', 'The build is done', 'For all', 'Still here']))
})

test('nobody allows anything in a group, neither by a button nor by a word', async () => {
  const group = { userId: 'group:7', speaker: { id: '42', name: 'Ann' } }
  const chat = await startChat()
  await chat.say('Run env', group)
  await until(() => expect(chat.heard()).toContain('Run env'))
  const suggestions = [{ type: 'addRules' }]
  const request = {
    kind: 'permission',
    requestId: 'r',
    toolName: 'Bash',
    input: { command: 'env' },
    suggestions,
  } as const
  // Not awaited yet: the promise settles with the answer, and that comes from the chat further
  // down.
  const asked = chat.agent.handle.ask(request)
  await until(() => expect(chat.choices()).toEqual(['Deny']))
  // The card offers no button to allow, so `decide` replies with a text and leaves the question
  // open. Had the word counted, `asked` would have resolved to 'allow' before the press on Deny.
  await chat.say('yes', group)
  await chat.press('Deny', 'group:7')
  expect(await asked).toMatchObject({ behavior: 'deny' })
})

test('a chat goes on with other settings for new chats, unless it was given some of its own', async () => {
  const chat = await startChat({ turns: Array.from({ length: 4 }, () => [answer('Yes'), done()]) })
  const { defaults } = imChannels.im
  // All answers read 'Yes', so a new one is told by the number of texts and not by its words. The
  // model is read after that, when the turn has taken up the settings.
  const modelAfter = async (text: string) => {
    const count = chat.texts().length
    await chat.say(text)
    await until(() => expect(chat.texts()).toHaveLength(count + 1))
    const [row] = await chat.database.client.query<{ model: string }>('SELECT model FROM sessions')
    return row?.model
  }
  const settings: ImDefaultSettings = { ...(await chat.ask(defaults.get)).global, permissionMode: 'auto' }
  expect(await modelAfter('One')).toBe('fake-model')
  await chat.ask(defaults.set, null, { ...settings, model: 'newer' })
  expect(await modelAfter('Two')).toBe('newer')
  // Settings for another channel must not reach this chat, so the third turn still runs with
  // 'newer', which was set for all channels under null.
  await chat.ask(defaults.set, 'discord', { ...settings, model: 'only-there' })
  expect(await modelAfter('Three')).toBe('newer')
  // From here on the session has a model of its own, and the channel's 'newest' no longer replaces
  // it.
  await chat.records.changeSettings(chat.agent.handle.startOptions.sessionId, { model: 'by hand' })
  await chat.ask(defaults.set, 'telegram', { ...settings, model: 'newest' })
  expect(await modelAfter('Four')).toBe('by hand')
  // The reset takes back this channel's settings alone: the global ones and those of the other
  // channel stay, and so `isCustomized` is still true.
  expect(await chat.ask(defaults.reset, 'telegram')).toMatchObject({
    isCustomized: true,
    global: { model: 'newer' },
    channels: { discord: { model: 'only-there' } },
  })
})

test('where there are threads, a session that is taken over has one of its own', async () => {
  const chat = await startChat({
    hasThreads: true,
    turns: [
      [answer('In the thread'), done()],
      [answer('In the chat'), done()],
    ],
  })
  chat.addDeskSession('shop', { title: 'The shop' })
  await chat.say('/sessions')
  const [{ to: thread = '' } = {}] = chat.shown().filter(({ to }) => to.startsWith('thread'))
  await chat.press('The shop · shop')
  // The thread's key leads to the session that was taken over, while 'Hello' without a key stays
  // with the chat's own. The turns are scripted in that same order.
  await chat.say('Open?', { scopeKey: thread })
  await chat.say('Hello')
  await until(() =>
    expect(chat.shown().slice(-2)).toMatchObject([
      { to: thread, text: 'In the thread' },
      { to: '42', text: 'In the chat' },
    ]),
  )
  expect(chat.shown()[0]).toMatchObject({ to: '42', buttons: [{ label: 'Leave this session' }] })
  await chat.press('Leave this session')
  expect(await chat.chatOf('shop')).toBeNull()
})

test('a chat that loses its session to another one hears of it', async () => {
  const chat = await startChat({ turns: [[answer('Here'), done()]] })
  chat.addDeskSession('shop', { title: 'The shop' })
  // The second round takes the session from thread one. The third takes it again from where it
  // already is, which must tell nobody, so one notice is expected in all.
  for (const scopeKey of ['thread one', 'thread two', 'thread two']) {
    await chat.say('/sessions', { scopeKey })
    await chat.press('The shop · shop')
  }
  const told = () => chat.shown().filter(({ text }) => text.startsWith('Another chat goes on with this session'))
  await until(() => expect(told().map(({ to }) => to)).toEqual(['thread one']))
  await chat.say('Open?', { scopeKey: 'thread two' })
  await until(() => expect(chat.shown().at(-1)).toMatchObject({ to: 'thread two', text: 'Here' }))
  expect(chat.agent.handle.startOptions.sessionId).toBe('shop')
})

test('a word that comes again answers nothing else, and neither does one with a file', async () => {
  const chat = await startChat()
  await chat.say('Build')
  await until(() => expect(chat.heard()).toContain('Build'))
  const ask = (requestId: string) => {
    // The id is part of the command, so the last text in the chat tells which of the two questions
    // has arrived.
    const input = { command: `make ${requestId}` }
    return chat.agent.handle.ask({ kind: 'permission', requestId, toolName: 'Bash', input })
  }
  const isAsked = (text: string) => until(() => expect(chat.texts().at(-1)).toContain(text))
  const first = ask('first')
  await isAsked('make first')
  await chat.say('yes', { messageId: 'one' })
  expect(await first).toMatchObject({ behavior: 'allow' })

  const second = ask('second')
  await isAsked('make second')
  // The same message id as before, as when a platform delivers a message twice. Taken as new, it
  // would allow the second command unread.
  await chat.say('yes', { messageId: 'one' })
  const attachments = [{ kind: 'file', absPath: '/a.pdf', mimeType: 'application/pdf', name: 'a.pdf' }] as const
  await chat.say('yes', { attachments })
  await chat.say('no')
  expect(await second).toMatchObject({ behavior: 'deny' })
  const { sessionId } = chat.agent.handle.startOptions
  // The 'yes' with a file became an order of its own and waits behind the running turn. A length
  // of 1 also shows that the repeated word was not queued.
  expect(chat.coordinator.getProjection(sessionId).pendingQueue).toHaveLength(1)
})

/**
 * Both errors read the same and differ in the code of their cause. A broken socket leaves open
 * whether the request arrived, whereas a name that was not found means that nothing was sent.
 */
const cutLine = () => new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'UND_ERR_SOCKET' }) })
const noLine = () => new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ENOTFOUND' }) })

// The numbers are how often sending fails and how often it is tried: 7 failures take 8 tries. A
// part that may have arrived is tried once, since a second try could show it twice.
test.each([
  ['that the platform refused for minutes', () => new Error('no'), 7, 8],
  ['for which there was no line', noLine, 2, 3],
  ['that the platform may have', cutLine, 1, 1],
])('a part %s is sent as often as it takes', async (_, failure, failures, tries) => {
  const clock = new FakeClock()
  const sent: string[] = []
  const chat = await startChat({
    clock,
    turns: [[answer('Long ago'), done()]],
    output: {
      // Without a growing message the answer has to go out through `sendMarkdownText`, where the
      // tries are counted.
      startStreamingText: async () => Promise.reject(new Error('not here')),
      async sendMarkdownText(_to, text) {
        // Noted before the failure is thrown, so that failed tries count too.
        sent.push(text)
        if (sent.length <= failures) throw failure()
        return { messageId: 'm' }
      },
    },
  })
  await chat.say('When?')
  const isOver = async () => {
    // Each poll moves the fake clock on by 10 seconds, so waits of minutes between tries pass
    // quickly. The reply is marked done even when it was given up after one try.
    await clock.advance(10_000)
    const [row] = await chat.database.client.query<{ done: number }>('SELECT done_at AS done FROM im_replies')
    expect(row?.done).toBeTruthy()
  }
  await vi.waitFor(isOver, 5000)
  expect(sent).toEqual(Array.from({ length: tries }, () => 'Long ago'))
})

test('when the growing message was deleted, the question and the answer come all the same', async () => {
  let grown = 0
  const chat = await startChat({
    output: {
      async startStreamingText() {
        grown++
        // Ending the message fails as it does when somebody has deleted it. The question ends the
        // answer above it first, so this error must not keep the question back.
        const finalize = async () => Promise.reject(new Error('message to edit not found'))
        return { messageId: 'gone', replace() {}, close() {}, finalize }
      },
    },
  })
  await chat.say('Tell me', { unavailable: [{ name: 'a.pdf', reason: 'gone' }] })
  await until(() => expect(chat.texts()).toEqual([expect.stringMatching(/^a\.pdf could not be fetched/)]))
  await until(() => expect(chat.heard()).toContain('Tell me'))
  const { handle } = chat.agent
  handle.emit(answer('All of it'))
  // The message has to be growing before the question comes, or there would be nothing to end and
  // the failure would not occur.
  await until(() => expect(grown).toBe(1))
  const input = { command: 'make' }
  const asked = handle.ask({ kind: 'permission', requestId: 'r', toolName: 'Bash', input })
  await until(() => expect(chat.texts().at(-1)).toContain('make'))
  await chat.press('Allow')
  await asked
  handle.emit(done())
  // As the growing message is lost, the whole text comes once more as a message of its own after
  // the turn ends.
  await until(() => expect(chat.texts().at(-1)).toBe('All of it'))
})

test('what others have said to a bot goes when another one takes its place', async () => {
  const { connector, events, database } = await startChat()
  const message = { chatId: '-5', threadId: '', messageId: '1', author: 'Eve', isBot: false, text: 'Hi', sentAt: 1 }
  const kept = () => database.client.query('SELECT 1 FROM hook_group_messages')
  events()?.onChange()
  await events()?.onGroupMessage(message)
  // A change under the same bot must keep the messages. Pending work is let through before
  // counting, so that a wrong removal would show.
  events()?.onChange()
  await settled()
  expect(await kept()).toHaveLength(1)
  Object.assign(connector, { botContextId: () => 'another' })
  events()?.onChange()
  await vi.waitFor(async () => expect(await kept()).toEqual([]), 5000)
})

test("a session's agent may look through all groups where it works for the owner's own chat alone", async () => {
  const chat = await startChat({ turns: [[answer('Yes'), done()]] })
  await chat.say('Hello')
  await until(() => expect(chat.texts()).toEqual(['Yes']))
  expect(await chat.laneOf(chat.agent.handle.startOptions.sessionId)).toEqual({ archives: [] })
  const relayed = { source: 'telegram', im_bot_context_id: 'relay', im_user_id: '42' }
  chat.addDeskSession('relayed', relayed)
  // The session above has the right user under another bot context, this one the bot's context
  // with another user. Either difference is enough to get no lane.
  chat.addDeskSession('of somebody before', { ...relayed, im_bot_context_id: 'bot', im_user_id: '41' })
  expect([await chat.laneOf('relayed'), await chat.laneOf('of somebody before')]).toEqual([undefined, undefined])
})
