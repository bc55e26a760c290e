import fs from 'node:fs'
import path from 'node:path'
import { imChannels } from '@marnu/maker-shared/channels'
import type { ImDefaultSettings } from '@marnu/maker-shared/im'
import { expect, test, vi } from 'vitest'
import { say as answer, done, fail } from '../../engine/testing/fakeAgent'
import { settled } from '../../engine/testing/fakeClock'
import { withoutPictures } from './answerPictures'
import { startChat } from './chat.testing'

const until = <T>(check: () => T) => vi.waitFor(check, 5000)

test.each([
  ['Look: ![The chart](out/chart.png "now").', 'Look: The chart.', ['out/chart.png']],
  ['![a](<my report (2).pdf>)![](b.csv)', 'a', ['my report (2).pdf', 'b.csv']],
  ['[a](b) ![c] ![d', '[a](b) ![c] ![d', []],
  [') ![a](<b', ') ![a](<b', []],
  ['![logo](https://a.example/b.png)', '[logo](https://a.example/b.png)', []],
  ['`![a](b.png)`\n\n```md\n![a](b.png)\n```\n![c](d.png)', '`![a](b.png)`\n\n```md\n![a](b.png)\n```\nc', ['d.png']],
])('%s: what it names goes as a file', (markdown, text, places) => {
  expect(withoutPictures(markdown)).toEqual({ text, places })
})

test('words come first, then each file, and a turn that failed says why', async () => {
  const chat = await startChat({
    turns: [
      [answer('Here: ![The plan](plan.txt)'), done()],
      [answer('I try'), fail('Credit balance is too low')],
    ],
  })
  fs.writeFileSync(path.join(chat.dir, 'plan.txt'), 'all of it')
  await chat.say('Send me the plan')
  await until(() => expect([chat.texts(), chat.files]).toEqual([['Here: The plan'], ['plan.txt: all of it']]))
  await chat.say('More')
  await until(() =>
    expect(chat.texts().at(-1)).toMatch(/^I try\n\n⚠️ Your account with the provider has no credit left/),
  )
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
  chat.agent.handle.emit(answer('The build is done'))
  await settled()
  chat.agent.handle.emit(done())
  await until(() => expect(chat.texts()).toEqual(['It builds', 'The build is done']))

  await chat.say('Hello', group)
  await until(() => expect(chat.texts().at(-1)).toBe('For all'))
  await chat.write(chat.agent.handle.startOptions.sessionId, 'Between us')
  await until(() => expect(chat.heard()).toBe('Between us'))
  await chat.say('Are you there?')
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
  const asked = chat.agent.handle.ask(request)
  await until(() =>
    expect(
      chat
        .shown()
        .at(-1)
        ?.buttons.map(({ label }) => label),
    ).toEqual(['Deny']),
  )
  await chat.say('yes', group)
  await chat.press('Deny', 'group:7')
  expect(await asked).toMatchObject({ behavior: 'deny' })
})

test('a chat goes on with other settings for new chats, unless it was given some of its own', async () => {
  const chat = await startChat({ turns: Array.from({ length: 4 }, () => [answer('Yes'), done()]) })
  const { defaults } = imChannels.im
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
  await chat.ask(defaults.set, 'discord', { ...settings, model: 'only-there' })
  expect(await modelAfter('Three')).toBe('newer')
  await chat.records.changeSettings(chat.agent.handle.startOptions.sessionId, { model: 'by hand' })
  await chat.ask(defaults.set, 'telegram', { ...settings, model: 'newest' })
  expect(await modelAfter('Four')).toBe('by hand')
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
