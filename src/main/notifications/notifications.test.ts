/*
 * Runs the turn notifications against real session records, a host and an input coordinator, with
 * a scripted agent, a fake clock and a desktop that only takes notes. A test sends a message, lets
 * the clock run past the gathering time, and then compares what was shown, sent to chats and
 * phones, or set at the icon. The database and the user data folder are new for each test, but two
 * apps started within one test share them. Time moves only through wait, so a notification can't
 * appear before a test asks for it.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { authorityOf } from '@marnu/maker-shared/authority'
import { type MarkedSessions, sessionActivityChannels, settingsChannels } from '@marnu/maker-shared/channels'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AppWindow, NotificationOptions } from '../../shell/types'
import { createOwnerStay } from '../accounts'
import { createSessionHost } from '../engine'
import { createInputCoordinator } from '../engine/input'
import { done, FakeAgent, type FakeTurn, fail, say } from '../engine/testing/fakeAgent'
import { FakeClock } from '../engine/testing/fakeClock'
import { createHostTexts } from '../foundation/hostTexts'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../sessions/records.testing'
import { createTurnNotifications } from '.'

const KEY = 'sk-abcdefghijklmnopqrstuvwxyz'
/**
 * The titles of s2 and s3 are the hard cases: s2 joins a key, a line break and a text far over the
 * 60 letters a title may have, and s3 is empty, so its name has to come from the text for untitled
 * sessions.
 */
const titles = {
  s1: 'Fix the login',
  s2: `Use api_key=${KEY}\nfor ${'all '.repeat(99)}`,
  s3: '',
  s4: 'Four',
  s5: 'Five',
}

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../sessions/rows/markdownText'))

let database: TestDatabase
let userDataDir: string
beforeEach(async () => {
  database = await createTestDatabase()
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-notifications-'))
  for (const [id, title] of Object.entries(titles)) addSession(database.connection, id, { title, working_dir: '/work' })
  // Its source sets it apart: the tests below expect it neither in a notification nor in the
  // number at the icon.
  addSession(database.connection, 'reviewer', { title: 'Reviewer', source: 'review', working_dir: '/work' })
})
afterEach(async () => {
  await database.close()
  fs.rmSync(userDataDir, { recursive: true, force: true })
})

const answer: FakeTurn = [say('Here it is.'), done()]

/** Sessions on a scripted agent, on a desktop that takes notes. */
function startApp(turns: readonly FakeTurn[] = [], starts: readonly (string | null)[] = []) {
  // An empty turn in the script stays open until the test emits its end, and so does a message for
  // which no turn is scripted. A text in starts makes the start of the agent fail with that
  // message.
  const app = startTestRecords(database.client)
  const { records, router, pushes } = app
  const agent = new FakeAgent({ turns, starts })
  const host = createSessionHost({ adapters: [agent], storage: records.metaStore, logger: silentLogger })
  const isDirectory = async () => true
  const coordinator = createInputCoordinator({
    host,
    records: records.inputRecords,
    isDirectory,
    isResumptionOn: () => false,
    logger: silentLogger,
  })
  records.attach(host, coordinator)
  const clock = new FakeClock()
  const shown: NotificationOptions[] = []
  const [chats, phones]: [string[], string[]] = [[], []]
  const opened: string[] = []
  const counts: number[] = []
  const accounts = createOwnerStay(silentLogger)
  accounts.ownerOpened()
  // Tests change this object after the app has started. The shell below therefore reads its fields
  // at the time of the call and keeps no copy.
  const desktop = { focused: undefined as AppWindow | undefined, windows: [] as AppWindow[], hasNotifications: true }
  createTurnNotifications({
    userDataDir,
    shell: {
      windows: { all: () => desktop.windows, focused: () => desktop.focused },
      notifications: {
        // False says that nothing was shown. Chats and phones are still told then, as the table of
        // cases below expects.
        async show(notification) {
          if (desktop.hasNotifications) shown.push(notification)
          return desktop.hasNotifications
        },
      },
      badge: { set: async (count) => void counts.push(count) },
    },
    router,
    accounts,
    // The owner stays current here, so no notice is dropped for belonging to somebody who has
    // left.
    captureOwner: () => ({
      isCurrent: () => true,
      db: database.client,
      push: (channel, payload) => void pushes.push({ channel: channel.name, payload }),
    }),
    records,
    onScheduleNews: () => {},
    tellPhones: (news) => void phones.push(...news.map(({ title, body }) => `${title}: ${body}`)),
    tellChats: (news) => void chats.push(...news.map(({ text }) => text)),
    text: createHostTexts().t,
    // A window counts as showing a session when its route is just the session's id, which is what
    // windowOf is given.
    showsSession: (window, sessionId) => window.route() === sessionId,
    openInMainWindow: (sessionId) => opened.push(sessionId),
    clock,
    log: silentLogger,
  })
  const settle = async () => {
    // Twenty rounds of the event loop let chains of promises and database work finish, while the
    // fake clock stands still.
    for (let step = 0; step < 20; step++) await new Promise(setImmediate)
  }
  return {
    ...app,
    agent,
    coordinator,
    desktop,
    shown,
    chats,
    phones,
    opened,
    /** What stood at the app's icon, one after another. */
    counts,
    leave: accounts.endOwnerWork,
    /** Each notification as "title: body". */
    told: () => shown.map(({ title, body }) => `${title}: ${body}`),
    async send(text: string, sessionId = 's1') {
      await coordinator.ensureQueueRestored(sessionId)
      const persistedContent = JSON.stringify({ text, images: [], files: [] })
      // The id comes from session and text, s1:go for instance, so a second message to the same
      // session needs other words.
      const clientId = `${sessionId}:${text}`
      coordinator.enqueue(sessionId, {
        authority: authorityOf('user'),
        clientId,
        text,
        persistedContent,
        chatMessage: { clientId, role: 'user', content: text, createdAt: '2026-01-01T00:00:00Z' },
        createOpts: { agentKind: 'claude-code', workingDir: '/work', model: '', effort: null, permissionMode: 'ask' },
      })
      await settle()
    },
    settle,
    async wait(ms: number) {
      // Work under way must set its timers before the clock moves, or the advance would miss them.
      // The second settle lets what the timers began come to its end.
      await settle()
      await clock.advance(ms)
      await settle()
    },
  }
}

const windowOf = (label: string, route: string) => {
  // Counts how often it was brought to the front. The cast below is needed because only the
  // members used here exist.
  const window = { label, route: () => route, focused: 0, focus: async () => void window.focused++ }
  return window as unknown as AppWindow & { readonly focused: number }
}
/**
 * No word answers this kind, so its notification keeps the general body, Waiting for you.
 */
const permission = (requestId: string): InteractionRequest => ({
  kind: 'permission',
  requestId,
  toolName: 'Bash',
  input: { command: 'rm -rf build' },
})

function lookAtMain(app: ReturnType<typeof startApp>, marked: MarkedSessions): Promise<unknown> {
  // The route names s2, so the window doesn't count as showing s1 by itself. What becomes of s1
  // depends on the marked sessions alone.
  app.desktop.focused = windowOf('main', 's2')
  return app.ask(settingsChannels.attention.setMarked, marked)
}

test('the end of a turn is told once, and a click leads to its session', async () => {
  const app = startApp([answer, [fail('The provider is down')]])
  await app.send('go')
  // A minute is far more than the 1000 ms of gathering and the 5000 ms between two notifications,
  // so whatever is due has been told by then.
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Finished'])
  app.shown[0]?.onClick?.()
  expect(app.opened).toEqual(['s1'])

  // This window shows s1 but is not the focused one, so the news is still told. The click brings
  // it to the front instead of opening the session in the main window, and opened keeps its one
  // entry.
  const own = windowOf('secondary', 's1')
  app.desktop.windows = [own]
  await app.send('again')
  await app.wait(60_000)
  expect(app.told().slice(1)).toEqual(['Marnu · Fix the login: Stopped with an error'])
  app.shown[1]?.onClick?.()
  expect([own.focused, app.opened.length]).toEqual([1, 1])
})

const chat = ['Fix the login: Finished']
// The second column is what chats and phones get. A user who already sees the session needs no
// word anywhere, while a switched-off or absent desktop notification leaves the other two ways
// open.
test.each<[why: string, inChats: readonly string[], act: (app: ReturnType<typeof startApp>) => unknown]>([
  ['the main window shows its list', [], (app) => lookAtMain(app, { isListShown: true, sessionIds: [] })],
  ['the main window shows the conversation', [], (app) => lookAtMain(app, { isListShown: false, sessionIds: ['s1'] })],
  ['the session has a window of its own, in front', [], (app) => (app.desktop.focused = windowOf('secondary', 's1'))],
  ['the user wants none', chat, (app) => app.ask(settingsChannels.turnNotifications.setEnabled, false)],
  ['the desktop has none', chat, (app) => (app.desktop.hasNotifications = false)],
])('nothing is told when %s', async (_, inChats, act) => {
  const app = startApp([answer, answer])
  await act(app)
  await app.send('go')
  await app.wait(60_000)
  expect(app.told()).toEqual([])
  expect([app.chats, app.phones]).toEqual([inChats, inChats])
})

test('a session that the main window marks nowhere is told of, although the user looks at that window', async () => {
  const app = startApp([answer])
  // Only s2 is marked and the list is hidden, so nothing on the screen tells the user about s1.
  await lookAtMain(app, { isListShown: false, sessionIds: ['s2'] })
  await app.send('go')
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Finished'])
})

test('a turn that was stopped tells nothing, even when it ends with an error', async () => {
  const app = startApp()
  await app.send('go')
  await app.coordinator.stop('s1')
  await app.wait(60_000)
  await app.send('again')
  const { handle } = app.agent
  // Here the stop itself makes the agent report a failure. It must not be taken for an error the
  // user has to hear of.
  handle.faults.abort = async () => handle.emit(fail('interrupted'))
  await app.coordinator.stop('s1')
  await app.wait(60_000)
  expect(app.told()).toEqual([])
})

test('a message that never reached its agent is told as well, but not what an earlier run left behind', async () => {
  const app = startApp([], ['The program is missing'])
  await app.send('go')
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Stopped with an error'])

  // A second app on the same database stands for the next run: it restores the error of the failed
  // message, as the projection shows, but that is old and not told again.
  const next = startApp()
  await next.coordinator.ensureQueueRestored('s1')
  await next.wait(60_000)
  expect(next.coordinator.getProjection('s1').error).toBe('The program is missing')
  expect(next.told()).toEqual([])
})

test('messages that wait in the queue are one piece of work', async () => {
  // The first turn stays open, so the second message has to queue. It begins within the gathering
  // time after the first ends, and only the end of the last one is told.
  const app = startApp([[], answer])
  await app.send('first')
  await app.send('second')
  app.agent.handle.emit(done())
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Finished'])
})

test('several questions at once are told as one, an answered one not at all', async () => {
  const app = startApp()
  await app.send('go')
  const { handle } = app.agent
  // Both questions belong to s1, and notices are kept by session, so the second replaces the
  // first.
  const asked = ['q1', 'q2'].map((id) => handle.ask(permission(id)))
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Waiting for you'])
  for (const id of ['q1', 'q2']) app.records.questions.dismiss('s1', id, 'answered')
  await Promise.all(asked)

  const next = handle.ask(permission('q3'))
  // Answered before the clock moves: the notice is no longer news when its time comes, and the
  // count stays at one.
  app.records.questions.dismiss('s1', 'q3', 'answered')
  await next
  await app.wait(60_000)
  expect(app.told()).toHaveLength(1)
  void handle.ask(permission('q4'))
  await app.wait(60_000)
  expect(app.told()).toHaveLength(2)
})

test('a question that a word answers is answered in its notification, as long as somebody waits for that', async () => {
  const app = startApp()
  await app.send('go')
  const options = [{ label: 'Yes' }, { label: 'No' }]
  const ask = (requestId: string, more: object = {}) =>
    app.agent.handle.ask({
      kind: 'ask_user_question',
      requestId,
      questions: [{ question: 'Keep the tests?', options, ...more }],
    })
  const asked = ask('q1')
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: Keep the tests?'])
  // The second button is No, and its label goes back under the text of the question.
  app.shown[0]?.actions?.[1]?.onClick()
  expect(await asked).toMatchObject({ answers: { 'Keep the tests?': 'No' } })
  // Nobody waits for q1 any more, so a late reply opens the session instead of being lost.
  app.shown[0]?.reply?.onReply('Some of them')
  expect(app.opened).toEqual(['s1'])

  // A secret answer must not be typed into a notification, so neither the question nor a reply
  // field appears.
  void ask('q2', { isSecret: true })
  await app.wait(60_000)
  expect(app.shown[1]).toMatchObject({ body: 'Waiting for you' })
  expect(app.shown[1]).not.toHaveProperty('reply')
})

test('who has to type something on a page hears of it, and answers there', async () => {
  const app = startApp()
  await app.send('go')
  const about = { purpose: 'Your password', site: 'https://a.test', tabId: 't' }
  void app.agent.handle.ask({ kind: 'input_handoff', requestId: 'q1', ...about })
  await app.wait(60_000)
  expect(app.told()).toEqual(['Marnu · Fix the login: The agent needs you to type something'])
  expect(app.shown[0]).not.toHaveProperty('reply')
})

test('the icon tells how many of the sessions in the list want the user', async () => {
  const app = startApp([answer, answer, answer])
  // The number at the icon doesn't depend on this switch.
  await app.ask(settingsChannels.turnNotifications.setEnabled, false)
  await app.send('go', 's2')
  await app.wait(60_000)
  await app.send('go', 'reviewer')
  await app.wait(60_000)
  // Two turns have ended, but the reviewer's adds nothing.
  expect(app.counts).toEqual([1])
  await app.send('go')
  await app.wait(60_000)
  await app.records.changeStatus('s2', 'archived')
  await app.wait(60_000)
  // s1 makes it 2, and archiving s2 takes it back to 1.
  expect(app.counts).toEqual([1, 2, 1])
  await app.ask(sessionActivityChannels.notificationClearSessionAttention, 's1', 'passive')
  await app.wait(60_000)
  expect(app.counts).toEqual([1, 2, 1, 0])
  await app.records.changeStatus('s2', 'active')
  await app.wait(60_000)
  await app.leave()
  // s2 still wants the user when it returns from the archive, hence the second 1. The end of the
  // owner's work clears the icon.
  expect(app.counts).toEqual([1, 2, 1, 0, 1, 0])
})

test('many sessions share a notification, without secrets and long texts, and the one that waits comes first', async () => {
  const app = startApp([answer, answer, answer, answer, [], answer])
  for (const id of ['s1', 's2', 's3', 's4', 's5', 'reviewer']) await app.send('go', id)
  // Handles stand in the order of the first messages, so index 4 is s5, whose turn was scripted to
  // stay open.
  void app.agent.handles[4]?.ask(permission('q1'))
  await app.wait(1000)
  expect(app.told()).toHaveLength(1)
  const lines = app.shown[0]?.body.split('\n') ?? []
  expect(lines[0]).toBe('Five: Waiting for you')
  // Five sessions have news, the reviewer not among them, and three get a line: 5 - 3 = 2.
  expect(lines.at(-1)).toBe('and 2 more')
  expect(app.shown[0]?.body).not.toContain(KEY)
  // A title is cut to 60 letters and the state adds a few more, which stays below 80.
  expect(Math.max(...lines.map((line) => line.length))).toBeLessThan(80)
  app.shown[0]?.onClick?.()
  expect(app.opened).toEqual(['s5'])

  // Those that end soon after it wait for each other.
  for (const id of ['s1', 's2']) {
    await app.send('again', id)
    // The digit of the id gives the place of the handle: s2 is at index 1.
    app.agent.handles[Number(id[1]) - 1]?.emit(done())
    await app.wait(1500)
  }
  // Only 3000 ms have passed since the first notification, and the next may come after 5000. The
  // longer wait below passes that point, and both sessions share the second one.
  expect(app.told()).toHaveLength(1)
  await app.wait(5000)
  expect(app.told()).toHaveLength(2)
})
