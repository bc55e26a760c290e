/*
 * Runs the session records, the session host and the input queue together on a real database, with
 * a scripted agent in place of a true one, and checks rows, pushes and what a later start finds.
 * Each test begins with a fresh database that holds the session `s1`; a second `startApp` on it
 * acts as a restart. Scripted turns play by themselves, otherwise a test emits events through
 * `agent.handle`, once the input has arrived there. Results are read through the channels that
 * windows use, or straight from the tables.
 */
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { passOn } from '@marnu/maker-shared/authority'
import { type SessionEventPush, sessionChannels } from '@marnu/maker-shared/channels'
import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import {
  done,
  endTool,
  FakeAgent,
  type FakeAgentScript,
  type FakeEvent,
  fail,
  say,
  useTool as startTool,
} from '../engine/testing/fakeAgent'
import type { DbClient } from '../localDb'
import { addMessage, addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { startTestEngine } from './engine.testing'
import { PERMISSION_INTERACTION_TIMEOUT_MS, SETTINGS_CHANGE_LIMIT_MS } from './limits'
import { startTestRecords, typedInput } from './records.testing'
import { readSaid } from './rows/said'

const { maker, localDb } = sessionChannels

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('./rows/markdownText'))

/**
 * Replaced before each test, and again within the test that kills the app. The default of
 * `startApp` is evaluated at each call and so takes the present one.
 */
let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  // The empty title leaves room for the one that the first message gives.
  addSession(database.connection, 's1', { title: '', working_dir: '/work', model: 'fake-model' })
})
afterEach(() => {
  // A test that fails under a faked clock would otherwise hand that clock to the next one.
  vi.useRealTimers()
  database.close()
})

/** One run of the app: records, session host and input queue on one database. */
function startApp(
  script: FakeAgentScript = {},
  client: DbClient = database.client,
  files?: Parameters<typeof startTestRecords>[1],
) {
  const app = startTestRecords(client, files)
  const agent = new FakeAgent(script)
  const { host, coordinator } = startTestEngine(app.records, agent)
  return {
    ...app,
    agent,
    host,
    coordinator,
    // Resolves when the queue has stored the input, which says nothing about the agent. Tests that
    // need the input there wait for `handle.messages` as well.
    async send(text: string) {
      await coordinator.ensureQueueRestored('s1')
      coordinator.enqueue('s1', typedInput(text))
      await coordinator.whenStored('s1')
    },
    /** Lets everything happen that needs no time, and no one else. */
    async settle() {
      // Chains of promises advance by one step with each await, and `setImmediate` lets other
      // pending work in between. Timeouts are not moved, and as the tests fake only those, this
      // also works under a faked clock.
      for (let step = 0; step < 60; step++) await Promise.resolve()
      await new Promise(setImmediate)
      for (let step = 0; step < 60; step++) await Promise.resolve()
    },
    // Reads through the channel of the windows and keeps only role and content, so ids and times
    // don't disturb a comparison. It sees 100 messages at most.
    async transcript() {
      const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100 })
      return messages.map(({ role, content }) => [role, content])
    },
    session: () => app.ask(localDb.sessions.get, 's1'),
  }
}

/**
 * One piece of a streamed message. Pieces with the same `agentMessageId` belong together, and the
 * default id makes all pieces of a simple script one message.
 */
const delta = (text: string, agentMessageId = 'm1', agentMeta?: AgentMeta): FakeEvent => ({
  type: 'text',
  data: { text, isFinal: false, agentMessageId },
  ...(agentMeta && { agentMeta }),
})
/**
 * The full text of a message, which takes the place of the pieces streamed under the same id and
 * is not added to them.
 */
const whole = (text: string, agentMessageId = 'm1', agentMeta?: AgentMeta): FakeEvent => ({
  type: 'text',
  data: { text, isFinal: true, isFullText: true, agentMessageId },
  ...(agentMeta && { agentMeta }),
})
/**
 * The complete output of a tool. `endTool` also brings a result, but a short one that must not
 * replace this.
 */
const resultOf = (toolUseId: string, fullText: string): FakeEvent => ({
  type: 'tool_result_full',
  data: { toolUseId, fullText },
})

test('whoever finds the agent at rest finds the end of its turn in the row, whatever is still to be written', async () => {
  const app = startApp({ turns: [[say('Done.'), done()]] })
  await app.send('hello')
  // Both sides have to be at rest: the queue has no active input and the host runs no turn. A
  // session that the host doesn't know counts as resting, too.
  const isAtRest = () =>
    !app.coordinator.getProjection('s1').activeClientId && !app.host.getSession('s1')?.isTurnRunning()
  // Looks again at the next `setImmediate`, because longer pauses would give a late write time to
  // land and hide the gap.
  while (!isAtRest()) await new Promise(setImmediate)
  expect((await app.session())?.turnEndedAt).not.toBeNull()
})

test('a turn is told and stored once, under the same client ids, and gives the session its title', async () => {
  // Thinking and text both come in pieces and then whole, and the tool has its full result before
  // its end. Each of these has to end up as one row with the final text.
  const events = [
    { type: 'thinking', data: { stage: 'delta', blockId: 'b', text: 'Hm' } },
    { type: 'thinking', data: { stage: 'final', blockId: 'b', text: 'Hmm.', durationMs: 5 } },
    delta('Let me '),
    delta('look.'),
    whole('Let me look.'),
    startTool('t1', 'Read'),
    resultOf('t1', 'the file'),
    endTool('t1'),
    say('It is **done**.'),
    done(),
  ] as const
  const app = startApp({ turns: [events] })
  await app.send('Fix the parser, please')
  await vi.waitFor(async () => expect((await app.session())?.turnEndedAt).not.toBeNull())

  expect(await app.transcript()).toEqual([
    ['user', 'Fix the parser, please'],
    ['thinking', 'Hmm.'],
    ['assistant', 'Let me look.'],
    ['tool_use', JSON.stringify({ toolUseId: 't1', toolName: 'Read', input: {} })],
    ['tool_result', 'the file'],
    ['assistant', 'It is **done**.'],
  ])
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100 })
  // A window recognises a pushed event in the stored messages by this id, so an id that is pushed
  // but not stored would show the message twice after loading. Pushes without an id have no row to
  // match.
  const stored = new Set(messages.map(({ clientId }) => clientId))
  const pushed = app.told<SessionEventPush>(maker.onEvent.name)
  expect(pushed.map(({ event }) => event.type)).toContain('done')
  for (const { persistId } of pushed) if (persistId) expect(stored).toContain(persistId)
  expect(messages.at(-1)?.agentMeta).toMatchObject({ turnCompleted: true })
  // The count is 3 because the user's message and two answers count, while thinking, the tool call
  // and its result don't. The preview comes from the last answer, without its Markdown.
  expect(await app.session()).toMatchObject({
    title: 'Fix the parser, please',
    preview: 'It is done.',
    messageCount: 3,
    sdkSessionId: expect.any(String),
  })
  // The queue has heard of the end: the next input goes at once.
  expect(app.coordinator.getProjection('s1').activeClientId).toBeNull()
})

/**
 * Each entry has the events of one turn and the rows they leave, without the user's message before
 * them. Where the content of a row doesn't matter, any text is accepted.
 */
const conversations: Record<string, { events: readonly FakeEvent[]; rows: readonly (readonly [string, string])[] }> = {
  'a tool that starts while a message streams does not cut it': {
    events: [delta('one '), startTool('t'), delta('two'), whole('one two')],
    rows: [
      ['assistant', 'one two'],
      ['tool_use', expect.any(String)],
    ],
  },
  'subagents talk beside the agent': {
    events: [delta('main '), whole('sub', 'x', { parentUuid: 'toolu_1' }), delta('goes on'), whole('main goes on')],
    rows: [['assistant', 'main goes on']],
  },
  'an answer that was sent again replaces the broken one': {
    events: [
      delta('broken'),
      { type: 'text', data: { text: 'new', isFullText: true, agentMessageId: 'm1' } },
      delta(' one'),
    ],
    rows: [['assistant', 'new one']],
  },
  'a late final without an id is the text that was streamed': {
    events: [
      { type: 'text', data: { text: 'half' } },
      startTool('t'),
      { type: 'text', data: { text: 'half and half', isFinal: true } },
    ],
    rows: [
      ['assistant', 'half and half'],
      ['tool_use', expect.any(String)],
    ],
  },
  'a summary does not replace the full result, and blank text is no message': {
    events: [startTool('t'), resultOf('t', 'all of it'), endTool('t'), delta('  '), whole(' ')],
    rows: [
      ['tool_use', expect.any(String)],
      ['tool_result', 'all of it'],
    ],
  },
  'an id that a model uses again names another call': {
    events: [startTool('call_0', 'Read'), endTool('call_0'), startTool('call_0', 'Write'), endTool('call_0')],
    rows: [
      ['tool_use', expect.stringContaining('Read')],
      ['tool_result', 'ok'],
      ['tool_use', expect.stringContaining('Write')],
      ['tool_result', 'ok'],
    ],
  },
  'what the turn survives has a line, a request that is tried again has none': {
    events: [
      { type: 'error', data: { message: 'overloaded', isTerminal: false, willRetry: true } },
      { type: 'error', data: { message: 'one answer is missing', isTerminal: false } },
      { type: 'compact_boundary', data: { trigger: 'auto' } },
      say('---'),
    ],
    rows: [
      ['error', expect.stringContaining('one answer is missing')],
      ['compact_boundary', expect.any(String)],
      ['assistant', '---'],
    ],
  },
  'an error that is said twice is one line, unless something came between': {
    events: [
      ...['a', 'b', 'b'].map((message) => ({ type: 'error', data: { message, isTerminal: false } }) as const),
      say('Once more.'),
      { type: 'error', data: { message: 'b', isTerminal: false } },
      fail('b'),
    ],
    rows: [
      ['error', expect.stringContaining('"a"')],
      ['error', expect.stringContaining('"b"')],
      ['assistant', 'Once more.'],
      ['error', JSON.stringify({ message: 'b', isTerminal: true })],
    ],
  },
  'keys in an error are neither shown nor stored': {
    events: [fail('refused: api_key=sk-verysecretkey12345')],
    rows: [['error', expect.not.stringContaining('verysecret')]],
  },
}

test.each(Object.entries(conversations))('%s', async (_, { events, rows }) => {
  // An error at the end already ends the turn. Other scripts need a `done`, or the wait below
  // would not finish.
  const ends = events.at(-1)?.type === 'error' ? events : [...events, done()]
  const app = startApp({ turns: [ends] })
  await app.send('hi')
  await vi.waitFor(async () => expect((await app.session())?.turnEndedAt).not.toBeNull())
  // The first row is the user's "hi", which the table leaves out.
  expect((await app.transcript()).slice(1)).toEqual(rows)
  // Rows alone would not be enough for the case with a key: the windows get the error on another
  // path than the table.
  expect(JSON.stringify(app.pushes)).not.toContain('verysecret')
})

test('a tool that the user has stopped is marked as such, however much it had said', async () => {
  // Puts 200 lines, 1000 characters, before the last line. Only an output whose last line is
  // exactly the notice counts as stopped; the second one merely quotes it.
  const said = (end: string): FakeEvent[] => [startTool(end), resultOf(end, `${'line\n'.repeat(200)}${end}`)]
  const app = startApp({ turns: [[...said('Command aborted'), ...said('It says: Command aborted'), done()]] })
  await app.send('build')
  await vi.waitFor(async () => expect((await app.session())?.turnEndedAt).not.toBeNull())
  // The results may be shortened in this answer, and the mark has to be there all the same.
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100, cutsResults: true })
  const results = messages.filter(({ role }) => role === 'tool_result')
  expect(results.map(({ agentMeta }) => agentMeta?.callOutcome)).toEqual(['stopped', undefined])
})

test('equal answers of two turns are two messages', async () => {
  const app = startApp({
    turns: [
      [say('ok'), done()],
      [say('ok'), done()],
    ],
  })
  await app.send('a')
  await app.send('b')
  // Two inputs and two answers. Recognising an answer by its text alone would leave three rows.
  await vi.waitFor(async () => expect(await app.transcript()).toHaveLength(4))
})

test('a long stream reaches the windows whole and in order, in few pushes, and the disk within a second', async () => {
  const app = startApp()
  await app.send('write')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // From here on timeouts fire only when the test moves the clock, so the pushes and writes that
  // wait for one can be counted.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The pieces run from "0 " to "599 " and make 2290 characters. As each is different, a lost,
  // doubled or swapped one shows in the joined text.
  const pieces = Array.from({ length: 600 }, (_, index) => `${index} `)
  app.agent.handle.emit(...pieces.map((piece) => delta(piece)))
  await app.settle()
  await vi.advanceTimersByTimeAsync(1000)
  await app.settle()
  // `pluck` gives the bare column. One entry in the list also proves that the stream was written
  // into a single row.
  const stored = database.connection.prepare("SELECT content FROM messages WHERE role = 'assistant'").pluck()
  expect(stored.all()).toEqual([pieces.join('')])
  let shown = ''
  const pushed = app.told<SessionEventPush>(maker.onEvent.name).filter(({ event }) => event.type === 'text')
  for (const { event, textOffset } of pushed) {
    // The offset is the length of all that was pushed before. A window can tell by it whether a
    // piece fits to what it has, so a gap or an overlap would fail here.
    expect(textOffset).toBe(shown.length)
    if (event.type === 'text') shown += event.data.text
  }
  expect(shown).toBe(pieces.join(''))
  // 600 events have to be gathered into fewer than 100 pushes.
  expect(pushed.length).toBeLessThan(100)

  // A window that loads now gets everything up to this moment, and what follows fits to it.
  app.agent.handle.emit(delta('more'))
  // The clock stands still after this piece, so no timer can have written or pushed it. Both
  // answers below still have to contain it.
  await app.settle()
  const [active] = await app.ask(maker.listActive)
  expect(active).toMatchObject({ isTurnRunning: true, openText: { text: `${pieces.join('')}more` } })
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 1 })
  expect(messages[0]).toMatchObject({ content: `${pieces.join('')}more`, isStreaming: true })
  app.agent.handle.emit(done())
  await app.settle()
})

test('whoever hears that a turn is over finds it stored, and hears of the queue after that', async () => {
  const app = startApp({ turns: [[delta('all '), delta('of '), delta('it'), done()], [fail('broken')]] })
  const heard: unknown[] = []
  const { connection } = database
  // The listener reads the database synchronously, in the moment of the push. What it finds was
  // therefore stored before the push and not shortly after.
  app.router.onPush(({ name }, payload) => {
    // The payload is one of the two, and the name of the push decides which. Fields of the other
    // are undefined, so they are only used after the name was compared.
    const { event } = payload as SessionEventPush
    const { activeClientId, error } = payload as InputQueueProjection
    if (name === maker.input.onProjection.name && activeClientId === null) heard.push(`queue: ${error ?? 'free'}`)
    if (name !== maker.onEvent.name || (event.type !== 'done' && event.type !== 'error')) return
    const last = 'SELECT content FROM messages ORDER BY created_at DESC, rowid DESC'
    // Gives 1 when the end of the turn is not older than its start. Without an end it is null, and
    // after a new start it is 0 until that turn has ended.
    const isOver = 'SELECT last_turn_ended_at >= active_turn_started_at FROM sessions'
    heard.push([event.type, connection.prepare(last).pluck().get(), connection.prepare(isOver).pluck().get()])
  })
  for (const text of ['one', 'two']) {
    heard.length = 0
    await app.send(text)
    const end = text === 'one' ? ['done', 'all of it', 1] : ['error', expect.stringContaining('broken'), 1]
    // What the queue said before the end of the turn is dropped. As long as there is no end, the
    // slice holds at most the last entry, which doesn't match, and the wait goes on.
    const fromEnd = () => heard.slice(heard.findIndex(Array.isArray))
    await vi.waitFor(() => expect(fromEnd()).toEqual([end, text === 'one' ? 'queue: free' : 'queue: broken']))
  }
})

test('what a full disk refuses is kept, and stored as soon as there is room', async () => {
  const app = startApp()
  await app.send('write')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { connection } = database
  const pages = connection.pragma('page_count', { simple: true })
  // With the limit at the present number of pages SQLite can't let the file grow, and a write that
  // needs more room fails as on a full disk.
  connection.pragma(`max_page_count = ${pages}`)
  // 150,000 characters, so that the answer needs new pages and can't fit into free room of the old
  // ones.
  const answer = 'A long answer. '.repeat(10_000)
  app.agent.handle.emit(say(answer), done())
  for (let second = 0; second < 3; second++) {
    await app.settle()
    await vi.advanceTimersByTimeAsync(1000)
  }
  // Several attempts have failed by now, but the user is warned once. The end of the turn is not
  // in the row either, since its answer is still missing there.
  expect([app.storageWarnings(), (await app.session())?.turnEndedAt]).toEqual([1, null])
  expect(app.records.isStorageBlocked()).toBe(true)
  connection.pragma('max_page_count = 1000000')
  // One more second is enough for the next attempt, without a new event from the agent.
  await vi.advanceTimersByTimeAsync(1000)
  await app.settle()
  expect(await app.transcript()).toEqual([
    ['user', 'write'],
    ['assistant', answer],
  ])
  expect((await app.session())?.turnEndedAt).not.toBeNull()
  expect(app.records.isStorageBlocked()).toBe(false)
})

test('an owner can leave though the disk takes nothing any more', async () => {
  const app = startApp()
  await app.send('write')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  const { connection } = database
  connection.pragma(`max_page_count = ${connection.pragma('page_count', { simple: true })}`)
  app.agent.handle.emit(say('A long answer. '.repeat(10_000)), done())
  await vi.waitFor(() => expect(app.records.isStorageBlocked()).toBe(true))
  // This has to resolve while the answer is still refused. Waiting for the write would hang until
  // the test runs out of time.
  await app.endOwnerWork()
})

test('a picture of a tool is kept once there is room for it, and its row only names it', async () => {
  let isFull = true
  const kept: string[] = []
  const app = startApp({}, database.client, {
    // Takes the place of the picture store and refuses while `isFull` is set, with the error code
    // that a full disk gives.
    async storePicture(bytes, mimeType) {
      if (isFull) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' })
      kept.push(`${bytes.length} ${mimeType}`)
      return { url: 'marnu-media://blobs/it.png' }
    },
  })
  await app.send('show me')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Three million bytes are four million characters in base64, which the row must not hold.
  const url = `data:image/png;base64,${Buffer.alloc(3_000_000).toString('base64')}`
  app.agent.handle.emit({ type: 'image', data: { url, toolUseId: 't' } }, say('There.'))
  await app.settle()
  // The window gets the picture with its id at once, though the store has refused it and no row
  // can name it yet.
  expect(
    app.told<SessionEventPush>(maker.onEvent.name).find(({ event }) => event.type === 'image')?.persistId,
  ).toBeTruthy()
  isFull = false
  await vi.advanceTimersByTimeAsync(2000)
  await app.settle()
  // One entry means that the attempts have stored the picture once, with the right size and type.
  expect(kept).toEqual(['3000000 image/png'])
  // The row has the address from the store in place of the data, and still stands before the
  // answer that came after it.
  expect((await app.transcript()).slice(1)).toEqual([
    ['image', JSON.stringify({ url: 'marnu-media://blobs/it.png', toolUseId: 't' })],
    ['assistant', 'There.'],
  ])
})

/** A client whose process dies after so many writes: nothing after that is written or answered. */
function dyingClient(client: DbClient, writes: number): { client: DbClient; isDead: () => boolean } {
  let left = writes
  const run = <T>(isWrite: boolean, request: () => Promise<T>): Promise<T> => {
    // With 2 writes allowed, the third brings `left` to -1, and from then on reads hang as well.
    // The promise stays open and doesn't reject, because a dead process reports no error that the
    // app could handle.
    if (left < 0 || (isWrite && --left < 0)) return new Promise(() => {})
    return request()
  }
  // What doesn't begin with SELECT or WITH counts as a write, also when it is sent through `query`
  // to get rows back.
  const isUpdate = (sql: string) => !/^\s*(SELECT|WITH)/.test(sql)
  const dying: DbClient = {
    ...client,
    query: (sql, params) => run(isUpdate(sql), () => client.query(sql, params)),
    queryOne: (sql, params) => run(isUpdate(sql), () => client.queryOne(sql, params)),
    exec: (sql, params) => run(true, () => client.exec(sql, params)),
    // A transaction counts as one write, since it is stored as a whole or not at all.
    tx: (name, args) => run(true, () => client.tx(name, args)),
  }
  return { client: dying, isDead: () => left < 0 }
}

test('whenever the app dies, the next start shows each message once and says that the turn was cut off', async () => {
  const turn = [delta('Work'), whole('Working.'), startTool('t1'), resultOf('t1', 'ok'), say('Ready.'), done()]
  let writes = 0
  // Dies after 0 writes, then after 1, and so on, until a run gets through without dying. Every
  // place between two writes is thus tried once.
  for (let isDead = true; isDead; writes++) {
    database.close()
    database = await createTestDatabase()
    addSession(database.connection, 's1', { title: '', working_dir: '/work', model: 'fake-model' })
    const dying = dyingClient(database.client, writes)
    const first = startApp({ turns: [turn] }, dying.client)
    // Not awaited, because after the death of the client this promise may stay open for ever.
    void first.send('go')
    await first.settle()
    await first.settle()
    isDead = dying.isDead()
    // Times are stored in milliseconds. The pause puts those of the next start clearly after those
    // of the first run.
    await new Promise((resolve) => setTimeout(resolve, 2))

    const next = startApp()
    const interrupted = await next.records.reportInterrupted()
    // The first report has closed the turn, so a second one must find nothing and add no further
    // error.
    expect(await next.records.reportInterrupted()).toEqual([])
    await next.coordinator.restoreQueues()
    const rows = await next.transcript()
    const session = await next.session()
    const waiting = next.coordinator.getProjection('s1').pendingQueue
    const at = `after ${writes} writes`
    // The texts of the script are all different, so two equal rows can only be one message that
    // was stored twice.
    expect(new Set(rows.map(String)).size, at).toBe(rows.length)
    // ISO times sort like text. A turn that never began has an empty start and passes, while a
    // start without an end fails.
    expect((session?.turnStartedAt ?? '') <= (session?.turnEndedAt ?? ''), at).toBe(true)
    expect(
      rows.filter(([role]) => role === 'error'),
      at,
    ).toHaveLength(interrupted.length)
    // The input has to be in one of two places: as a row of the conversation or still in the
    // restored queue.
    const hasInput = rows.some(([role]) => role === 'user')
    // Before the queue was stored the window still has the message.
    if (writes > 0) expect(hasInput || waiting.length === 1, at).toBe(true)
    // Without its last answer a turn that has begun can't have finished, so it has to be reported.
    if (hasInput && rows.at(-1)?.[1] !== 'Ready.') expect(interrupted, at).toHaveLength(1)
  }
  // Makes sure that the loop has really gone through the steps of a turn and didn't end early
  // because nothing was written.
  expect(writes).toBeGreaterThan(6)
})

test('a turn that the quit cuts off is reported at the next start, a finished one is not', async () => {
  const app = startApp({ turns: [[say('one'), done()]] })
  await app.send('a')
  await vi.waitFor(async () => expect((await app.session())?.turnEndedAt).not.toBeNull())
  await app.send('b')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(2))
  app.agent.handle.emit(delta('half'))
  await app.settle()
  // Has to come before the shutdown, which ends the turn in the host. The row must keep it open,
  // or the next start would have nothing to report.
  app.records.freezeTurnMarkers()
  await app.host.shutdown({ reason: 'app-quit' })
  await app.coordinator.dispose()
  // The host and the queue were built on the records, so these go last.
  await app.records.dispose()
  await new Promise((resolve) => setTimeout(resolve, 2))

  const next = startApp()
  expect(await next.records.reportInterrupted()).toHaveLength(1)
  // The wording of the error is not compared, only its place after the half answer, which has to
  // be kept.
  const roles = (await next.transcript()).map(([role, content]) => (role === 'error' ? role : content))
  expect(roles).toEqual(['a', 'one', 'b', 'half', 'error'])
})

test('a call without a result says whether it ever ran, also when the app was killed', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  const { handle } = app.agent
  const ask = (toolUseId: string) => handle.ask({ ...permission, requestId: `r-${toolUseId}`, toolUseId })
  const callsIn = async ({ ask }: typeof app) => {
    const { messages } = await ask(localDb.messages.list, 's1', { limit: 100 })
    const calls = messages.filter(({ role }) => role === 'tool_use')
    return Object.fromEntries(calls.map(({ toolUseId, agentMeta }) => [toolUseId, agentMeta?.callOutcome]))
  }
  // Kept without await, since the promise resolves only with the user's decision further down.
  const allowed = ask('allowed')
  // Makes three cases: a call that gets permission and is cut off, one with a result, and one
  // whose question stays open.
  handle.emit(startTool('allowed'), startTool('done'), resultOf('done', 'ok'), startTool('asked'))
  await app.settle()
  await app.ask(maker.resolveInteraction, 's1', 'r-allowed', { kind: 'permission', behavior: 'allow' })
  await allowed
  void ask('asked')
  await app.settle()
  // While the turn runs, no call has an outcome. The ids are there with undefined, which `toEqual`
  // takes for absent.
  expect(await callsIn(app)).toEqual({})

  // What the next run finds is what a kill leaves.
  await new Promise((resolve) => setTimeout(resolve, 2))
  const next = startApp()
  await next.records.reportInterrupted()
  // The call with a result is missing here for the same reason: nothing had to be noted on it.
  expect(await callsIn(next)).toEqual({ allowed: 'cut-off', asked: 'not-run' })
})

test('a stopped turn leaves a mark: on its answer, else on the message that began it', async () => {
  const app = startApp()
  const marked = async () => {
    const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100 })
    return messages.filter(({ agentMeta }) => agentMeta?.turnStopped).map(({ content }) => content)
  }
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // The half answer exists when the stop comes, so the mark goes there, although a tool call was
  // started after it.
  app.agent.handle.emit(delta('half'), startTool('t'))
  await app.settle()
  await app.coordinator.stop('s1')
  await vi.waitFor(async () => expect(await marked()).toEqual(['half']))
  await app.send('b')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(2))
  await app.coordinator.stop('s1')
  // The second turn had no answer, so its own input carries the mark. The one of the first turn
  // stays where it was.
  await vi.waitFor(async () => expect(await marked()).toEqual(['half', 'b']))
})

test('a long result travels once, and a window that comes meanwhile gets it, too', async () => {
  const app = await startAsking()
  const long = 'x'.repeat(100_000)
  app.agent.handle.emit(startTool('t'), resultOf('t', long), endTool('t'))
  await app.settle()
  // Splitting by the text gives two parts exactly when it occurs once in all pushes together.
  expect(JSON.stringify(app.pushes).split(long)).toHaveLength(2)
  // Tries 40 moments between the event and the loading of a window, each one promise step later
  // than the one before.
  for (let steps = 0; steps < 40; steps++) {
    const result = `result ${steps}.`
    app.agent.handle.emit(startTool(`u${steps}`), resultOf(`u${steps}`, result))
    for (let step = 0; step < steps; step++) await Promise.resolve()
    // Noted before the request, so that pushes sent while it is being answered count for the new
    // window. The result may come in the page or in one of them, but must not fall between the
    // two.
    const toldBefore = app.pushes.length
    const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 1 })
    await app.settle()
    expect(JSON.stringify([messages, app.pushes.slice(toldBefore)])).toContain(result)
  }
})

test('an input that never reaches the agent leaves no turn behind', async () => {
  // The first start of the agent fails with this message, before any input can reach it.
  const app = startApp({ starts: ['no agent here'] })
  await app.send('a')
  await vi.waitFor(() => expect(app.coordinator.getProjection('s1').error).toContain('no agent here'))
  await app.settle()
  const session = await app.session()
  // A missing time has to fail here: "?" sorts after digits, so it is greater than any end, and an
  // empty end is smaller than any start.
  expect((session?.turnEndedAt ?? '') >= (session?.turnStartedAt ?? '?')).toBe(true)
  // The same input again: its row stands already.
  app.coordinator.retryLastError('s1')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // The second attempt finds the row of the first and uses it, so the input stands there once.
  expect(await app.transcript()).toEqual([['user', 'a']])
})

test('a withdrawn input comes back only when it is sent again, and never after a clear', async () => {
  const { records, transcript } = startApp()
  // The same input with the same client id each time, so that the answer depends only on the state
  // of its row.
  const persist = () => records.inputRecords.persistUserInput('s1', typedInput('a'))
  expect(await persist()).toBe('written')
  expect(await persist()).toBe('exists')
  await records.inputRecords.rewindUserInput('s1', 'input:a')
  expect(await transcript()).toEqual([])
  expect(await persist()).toBe('written')
  await records.inputRecords.rewindUserInput('s1', 'input:a')
  // One second ahead, so that the clear is later than the row in any case.
  database.connection.prepare('UPDATE sessions SET cleared_at = ?').run(Date.now() + 1000)
  expect(await persist()).toBe('withdrawn')
})

test('nothing of one owner is written or shown under the next', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // Not settled after this, so that the text is still on its way when the owner changes.
  app.agent.handle.emit(delta('secret of the first owner'))
  app.switchOwner('somebody else')
  app.agent.handle.emit(say('more secrets'), done())
  await app.settle()
  // Real time for the timers that gather pushes and writes. Without it, something that comes late
  // would go unnoticed.
  await new Promise((resolve) => setTimeout(resolve, 30))
  expect(JSON.stringify(app.pushes)).not.toContain('secret')
  await vi.waitFor(() => expect(app.host.listActiveSessions()).toEqual([]))
  // Counts in the table itself, because the channels answer for the new owner.
  expect(database.connection.prepare("SELECT count(*) FROM messages WHERE role = 'assistant'").pluck().get()).toBe(0)
})

test('what waits under one owner is neither stored nor sent under the next', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  await app.send('b')
  const queue = database.connection.prepare('SELECT payload FROM agent_input_queue_snapshots').pluck()
  const stored = queue.all()
  // There is no await between this and the change of owner, so the input is accepted but can't
  // have been stored yet.
  app.coordinator.enqueue('s1', typedInput('too late'))
  app.switchOwner('somebody else')
  await app.settle()
  // The stored queue is as it was, and the agent has seen nothing beyond the first input.
  expect([queue.all(), app.agent.handle.messages.length]).toEqual([stored, 1])
  // Back again, the queue is what the database says.
  app.switchOwner('local')
  await app.coordinator.ensureQueueRestored('s1')
  // The input that came too late is gone, and the one stored before has survived the change.
  expect(app.coordinator.getProjection('s1').pendingQueue.map(({ text }) => text)).toEqual(['b'])
})

/**
 * Shared by the tests below, whose expectations name its request and its tool call by these ids.
 */
const permission: InteractionRequest = {
  kind: 'permission',
  requestId: 'r1',
  toolUseId: 't1',
  toolName: 'Bash',
  input: { command: 'ls' },
}
/**
 * The second question is marked as secret: its answer may go to the agent but not into the
 * transcript.
 */
const question: InteractionRequest = {
  kind: 'ask_user_question',
  requestId: 'r2',
  questions: [{ question: 'Which?' }, { question: 'Password?', isSecret: true }],
}

/**
 * Returns in the middle of a turn: the agent has the input and no script that would end it, so a
 * test can ask and emit as it likes.
 */
async function startAsking() {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  return app
}

test('an open question outlives the window; its answer reaches the turn, and its secret no row', async () => {
  const app = await startAsking()
  const answer = app.agent.handle.ask(question)
  // Asks the way a window does that has just loaded, and keeps what it gets because `persistId`
  // leads to the row later.
  const asked = await vi.waitFor(async () => {
    const [open] = await app.ask(maker.listPendingInteractions, 's1')
    expect(open?.request).toEqual(question)
    return open
  })
  const decision = { kind: 'ask_user_question', answers: { 'Which?': 'this', 'Password?': 'hunter2' } } as const
  // An answer of another kind is refused and leaves the question open, otherwise the right one
  // below would not be taken.
  await expect(
    app.ask(maker.resolveInteraction, 's1', 'r2', { kind: 'permission', behavior: 'allow' }),
  ).rejects.toThrow('INVALID_PARAMS')
  await app.ask(maker.resolveInteraction, 's1', 'r2', decision)
  expect(await answer).toEqual(decision)
  // A question is answered once. The agent has the first decision already, so a second one finds
  // nothing open.
  await expect(app.ask(maker.resolveInteraction, 's1', 'r2', decision)).rejects.toThrow('NOT_FOUND')
  await app.settle()
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 10 })
  const row = messages.find(({ clientId }) => clientId === asked?.persistId)
  expect(JSON.parse(row?.content ?? '')).toMatchObject({ status: 'answered', answers: { 'Which?': 'this' } })
  expect(JSON.stringify(messages)).not.toContain('hunter2')
})

test('a session whose plan is approved no longer plans', async () => {
  const app = await startAsking()
  await app.ask(maker.setSessionSettings, 's1', { planMode: true })
  const plan = { kind: 'plan_review', requestId: 'p1', plan: 'First the tests.', planFilePath: '' } as const
  // A refusal has to leave the session planning, so it comes first; the approval then ends it. The
  // same request id can be used again because the first question is closed.
  for (const behavior of ['deny', 'allow'] as const) {
    const answer = app.agent.handle.ask(plan)
    await vi.waitFor(async () => expect(await app.ask(maker.listPendingInteractions, 's1')).toHaveLength(1))
    await app.ask(maker.resolveInteraction, 's1', 'p1', { kind: 'plan_review', behavior })
    await answer
    await vi.waitFor(async () => expect((await app.session())?.planMode).toBe(behavior === 'deny'))
  }
  // The row alone would not be enough: windows that are already open learn of the change through
  // this push.
  expect(app.told(localDb.sessionsPush.onPatched.name)).toContainEqual({ sessionId: 's1', patch: { planMode: false } })
})

test('a subagent works until its agent says otherwise, and its end stands on its call', async () => {
  const app = await startAsking()
  const task = { agentKind: 'claude-code', taskId: 'a1', parentToolUseId: 't1', title: 'Look' } as const
  const runningTasks = async () => (await app.ask(maker.listActive))[0]?.runningTasks.map(({ taskId }) => taskId)
  app.agent.handle.emit(startTool('t1', 'Agent'), { type: 'agent_task_update', data: { ...task, status: 'running' } })
  // Neither the result of the call nor the end of the turn says that the subagent is finished, so
  // it still has to be listed as running.
  app.agent.handle.emit(endTool('t1'), done())
  await app.settle()
  expect(await runningTasks()).toEqual(['a1'])
  app.agent.handle.emit({ type: 'agent_task_update', data: { ...task, status: 'completed' } })
  await app.settle()
  expect(await runningTasks()).toEqual([])
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 10 })
  // The task is joined to its call by `parentToolUseId`, and the status stays on that row after
  // the task has left the list.
  expect(messages.find(({ role }) => role === 'tool_use')?.agentMeta).toMatchObject({ agentTaskStatus: 'completed' })
})

test('what each model of a turn cost stands on its answer', async () => {
  const tokens = { inputTokens: 10, outputTokens: 5, cacheReadTokens: 0, cacheCreateTokens: 0 }
  const money = { amount: 0.25, currency: 'USD', approximate: true, kind: 'value-estimate' } as const
  // The second model has tokens but no money, so it has to be listed as unpriced and not as one
  // that cost nothing.
  const byModel = [
    { ...tokens, model: 'opus', money },
    { ...tokens, model: 'unknown' },
  ]
  const usage = { inputTokens: 20, outputTokens: 10, byModel }
  const end: FakeEvent = { type: 'done', data: { status: 'completed', usage }, agentMeta: { model: 'opus' } }
  const app = startApp({ turns: [[say('ready'), end]] })
  await app.send('a')
  await vi.waitFor(async () => {
    const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 10 })
    const costs = { perModelCost: [{ model: 'opus', money }], unpricedModels: ['unknown'] }
    expect(messages.at(-1)?.agentMeta?.turnUsageDetails).toMatchObject(costs)
  })
})

test('a permission that nobody gives is denied, and the transcript says so', async () => {
  const app = await startAsking()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answer = app.agent.handle.ask(permission)
  await app.settle()
  // Moves the clock by the whole limit, after which the question has to be answered without
  // anybody.
  await vi.advanceTimersByTimeAsync(PERMISSION_INTERACTION_TIMEOUT_MS)
  expect(await answer).toMatchObject({ behavior: 'deny', reason: 'timeout' })
  expect(app.told(maker.onInteractionDismissed.name)).toEqual([
    { sessionId: 's1', requestId: 'r1', reason: 'timeout', resolvedAs: 'deny' },
  ])
  await app.settle()
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 10 })
  // The agent has never sent this tool call as an event. The row comes from the question itself,
  // so the refusal has something to stand on.
  expect(messages.at(-1)).toMatchObject({
    role: 'tool_use',
    toolUseId: 't1',
    agentMeta: { permissionDecision: { behavior: 'deny', reason: 'timeout' } },
  })
})

test('a folder is trusted by the user alone, and the question is no message', async () => {
  const app = await startAsking()
  const trust = { kind: 'folder_trust', requestId: 'f1', folder: '/work', programs: [], hasChanged: false } as const
  const withdrawn = app.agent.handle.ask(trust)
  await app.settle()
  // The dismissal claims to allow, which a change of the permission mode may do for other
  // questions. For a folder it has to end as a refusal.
  const bypass = {
    requestId: 'f1',
    reason: 'permission_mode_changed_to_bypassPermissions',
    resolvedAs: 'allow',
  } as const
  app.agent.handle.emit({ type: 'interaction_dismissed', data: bypass })
  expect(await withdrawn).toEqual({ kind: 'folder_trust', behavior: 'deny', reason: bypass.reason })
  const answer = app.agent.handle.ask({ ...trust, requestId: 'f2' })
  await app.settle()
  // The answer tries to slip in another folder. Only the decision may reach the agent, so the
  // changed input is missing in what it gets.
  const given = { kind: 'folder_trust', behavior: 'allow', updatedInput: { folder: '/' } } as const
  await app.ask(maker.resolveInteraction, 's1', 'f2', given)
  expect(await answer).toEqual({ kind: 'folder_trust', behavior: 'allow' })
  expect(await app.transcript()).toEqual([['user', 'a']])
})

test('a stopped turn waits for no answers', async () => {
  const app = await startAsking()
  const answers = [app.agent.handle.ask(permission), app.agent.handle.ask(question)]
  await app.settle()
  await app.coordinator.stop('s1')
  // Each kind has its own way of saying no: the permission is denied, the question is dismissed.
  expect(await Promise.all(answers)).toMatchObject([{ behavior: 'deny' }, { dismissed: true }])
  expect(await app.ask(maker.listPendingInteractions, 's1')).toEqual([])
})

test('settings reach the live agent and the next one', async () => {
  const app = startApp({ turns: [[done()]] })
  await app.send('a')
  await vi.waitFor(async () => expect((await app.session())?.turnEndedAt).not.toBeNull())
  // Kept, because `agent.handle` means the newest one and will be the second agent after the
  // restart.
  const first = app.agent.handle
  const row = await app.ask(maker.setSessionSettings, 's1', { model: 'other', permissionMode: 'acceptEdits' })
  expect(row).toMatchObject({ model: 'other', permissionMode: 'acceptEdits' })
  expect(first.calls).toEqual(expect.arrayContaining(['setModel other', 'setPermissionMode acceptEdits']))
  // This agent can't change its speed while it lives, and must not end what goes on in the background for that.
  first.backgroundTask = true
  await app.ask(maker.setSessionSettings, 's1', { fastMode: true })
  // The background task holds the old agent, though the new speed is stored already.
  expect(first.calls).not.toContain('close runtime-refresh')
  first.backgroundTask = false
  const task = { agentKind: 'claude-code', taskId: 'a1', status: 'completed' } as const
  // The end of the task is what lets the agent go; no further change of settings is needed.
  first.emit({ type: 'agent_task_update', data: task })
  await vi.waitFor(() => expect(first.calls).toContain('close runtime-refresh'))
  await app.send('b')
  await vi.waitFor(() => expect(app.agent.handles).toHaveLength(2))
  // The new agent starts with all the changes and goes on with the conversation of the first.
  expect(app.agent.handle.startOptions).toMatchObject({
    model: 'other',
    fastMode: true,
    resumeSessionId: first.requestSessionId,
  })
})

test('settings also change while the agent starts, stops, or has ended', async () => {
  // The first turn has no events and stays open, so the agent can be changed and stopped in the
  // middle of it.
  const app = startApp({ turns: [[], [done()]] })
  const choose = (model: string) => app.ask(maker.setSessionSettings, 's1', { model })
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handles).toHaveLength(1))
  await choose('second')
  expect(app.agent.handle.calls).toContain('setModel second')
  let letStop = () => {}
  // Holds the stop until the test lets it go, which makes room for a change while it is under way.
  app.agent.handle.faults.abort = () => new Promise((resolve) => (letStop = resolve))
  const stopped = app.coordinator.stop('s1')
  const chosen = choose('third')
  // Lets both requests get as far as they can before the stop is released.
  await app.settle()
  letStop()
  await Promise.all([stopped, chosen])
  expect(app.agent.handle.calls).toContain('setModel third')
  app.agent.handle.die()
  await app.settle()
  // No agent is left to be told, so the change goes into the row and the next one starts with it.
  expect(await choose('fourth')).toMatchObject({ model: 'fourth' })
  await app.send('b')
  await vi.waitFor(() => expect(app.agent.handles).toHaveLength(2))
  expect(app.agent.handle.startOptions.model).toBe('fourth')
})

test('of two quick changes the last one holds, in the agent and in the row', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // The model at the beginning, to which the second change goes back. An agent or a row that keeps
  // the first change would differ from it.
  const { model = '' } = app.agent.handle
  // One in a window, the other by a command.
  const chosen = app.ask(maker.setSessionSettings, 's1', { model: 'other' })
  await Promise.all([chosen, app.records.changeSettings('s1', { model })])
  expect([app.agent.handle.model, (await app.session())?.model]).toEqual([model, model])
})

test('a change that a closing session can no longer take is stored for the next one', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // Closes the session in the middle of the change, so the agent that was just being told is gone
  // when the rest is applied.
  app.agent.handle.faults.setPermissionMode = () => app.host.closeSession('s1')
  const patch = { permissionMode: 'acceptEdits', planMode: true }
  expect(await app.ask(maker.setSessionSettings, 's1', patch)).toMatchObject(patch)
})

test('an agent that does not answer a change of its settings is ended, and the next one works with them', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // Never settles, so without a limit this change and those behind it would wait for ever.
  app.agent.handle.faults.setPermissionMode = () => new Promise(() => {})
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The second change waits behind the first, and one limit has to be enough for both.
  const changes = ['acceptEdits', 'ask'].map((permissionMode) =>
    app.ask(maker.setSessionSettings, 's1', { permissionMode }),
  )
  await app.settle()
  await vi.advanceTimersByTimeAsync(SETTINGS_CHANGE_LIMIT_MS)
  expect(await Promise.all(changes)).toMatchObject([{ permissionMode: 'acceptEdits' }, { permissionMode: 'ask' }])
  // The silent agent is gone. It may have taken the setting or not, so it can't be used any
  // longer.
  expect(app.host.getSession('s1')).toBeUndefined()
})

test('a setting that the agent takes only anew waits for the end of the turn', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  await app.ask(maker.setSessionSettings, 's1', { fastMode: true })
  // Stays in the queue while the first turn runs, and has to be the input that the new agent
  // begins with.
  await app.send('b')
  await app.settle()
  // The running turn is not cut off for the setting, so there is still one agent.
  expect(app.agent.handles).toHaveLength(1)
  app.agent.handle.emit(say('ready'), done())
  await vi.waitFor(() => expect(app.agent.handles).toHaveLength(2))
  // `handle` is the second agent now, so this waits for its first input.
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  expect(app.agent.handle.startOptions.fastMode).toBe(true)
  expect(await app.transcript()).toEqual([
    ['user', 'a'],
    ['assistant', 'ready'],
    ['user', 'b'],
  ])
})

test('a deleted session stops, and stays deleted', async () => {
  const app = startApp()
  await app.send('a')
  await vi.waitFor(() => expect(app.agent.handle.messages).toHaveLength(1))
  // An agent that does not end has no say in it.
  app.agent.handle.faults.close = async () => {
    // Fails once and then behaves, so that the session can be archived despite the error and the
    // later deletion is not disturbed.
    app.agent.handle.faults.close = undefined
    throw new Error('still alive')
  }
  expect(await app.ask(localDb.sessions.setStatus, 's1', 'archived')).toMatchObject({ status: 'archived' })
  await app.ask(localDb.sessions.setStatus, 's1', 'deleted')
  expect(app.host.getSession('s1')).toBeUndefined()
  await expect(app.ask(localDb.sessions.setStatus, 's1', 'active')).rejects.toThrow('已删除的任务不能恢复或归档')
  // Null tells the engine that there is nothing to start, so a late input can't bring the session
  // back to life.
  expect(await app.records.inputRecords.readCreateOptions('s1')).toBeNull()
})

test('the name that the user gives beats every automatic title', async () => {
  const app = startApp()
  await app.records.inputRecords.persistUserInput('s1', typedInput('first words'))
  // The last argument is the title that is expected to stand there. It matches the one taken from
  // the first message, so the better one may replace it.
  expect(await app.records.replaceAutoTitle('s1', 'Better', 'first words')).toBe(true)
  await app.ask(localDb.sessions.rename, 's1', 'Mine')
  // The expected title is gone since the user has renamed the session, so nothing is written and
  // the answer is false.
  expect(await app.records.replaceAutoTitle('s1', 'Even better', 'Better')).toBe(false)
  await app.records.inputRecords.persistUserInput('s1', typedInput('second'))
  expect((await app.session())?.title).toBe('Mine')
})

test('pages follow each other without gaps, whatever the times, and leave out what was cleared', async () => {
  const { connection } = database
  // The shift gives eight messages in a row the same time: 100, 101 and 102 eight times, 103 once.
  // Pages of ten therefore end among equal times, where paging by time alone would lose or repeat
  // some.
  for (let index = 0; index < 25; index++) addMessage(connection, 's1', `m${index}`, { created_at: 100 + (index >> 3) })
  addMessage(connection, 's1', 'cleared', { created_at: 50 })
  // Lies at a time that valid messages share, so it is its own mark and not its time that keeps it
  // out.
  addMessage(connection, 's1', 'rewound', { created_at: 101, rewind_at: 200 })
  connection.prepare('UPDATE sessions SET cleared_at = 60').run()
  const app = startApp()
  const seen: string[] = []
  // Goes from the newest page back to the oldest. `before` is the oldest message seen so far,
  // which stands first because each page is put in front.
  for (let before: string | undefined, hasMore = true; hasMore; before = seen[0]) {
    const page = await app.ask(localDb.messages.list, 's1', { limit: 10, ...(before && { before }) })
    seen.unshift(...page.messages.map(({ clientId }) => clientId))
    hasMore = page.hasMore
  }
  expect(seen).toEqual(Array.from({ length: 25 }, (_, index) => `m${index}`))
})

test('an error that a turn gets over by itself is neither stored nor told; called off, it is both', async () => {
  const app = startApp({ turns: [[whole('Half of'), fail('overloaded')]] })
  await app.send('go')
  await app.settle()
  const errors = async () => (await app.transcript()).filter(([role]) => role === 'error')
  // The last event told is an ordinary end, not an error, because the app means to go on with the
  // turn by itself.
  expect([await errors(), app.told<SessionEventPush>(maker.onEvent.name).at(-1)?.event.type]).toEqual([[], 'done'])
  const [continuation] = app.coordinator.getProjection('s1').pendingQueue
  // Takes back the input with which the app would have gone on. Now nothing will get over the
  // error, so it has to be stored and told.
  app.coordinator.drop('s1', continuation?.clientId ?? '')
  await app.settle()
  expect(await errors()).toEqual([['error', expect.stringContaining('overloaded')]])
  expect(app.coordinator.getProjection('s1').error).toBe('overloaded')
})

test('who speaks is stored: it counts after a restart, and the next agent reads it', async () => {
  const app = startApp({ turns: [[done()], [done()]] })
  const eve = passOn('agent', { trust: 'own', reach: 'ask' })
  const origin = { kind: 'session', senderSessionId: 's2', senderSessionTitle: 'Eve' } as const
  // Reads the rights of the latest input from the rows and not from memory, which is what makes
  // them hold after a restart.
  const rights = () => app.records.inputRecords.readLastRights('s1')
  await app.send('push it')
  await app.settle()
  expect(await rights()).toEqual({ trust: 'own', reach: 'bypassPermissions' })
  app.coordinator.enqueue('s1', { ...typedInput('the user wants a push'), authority: eve, origin })
  await app.settle()
  // Who speaks is stored apart from the rights, so it has to be taken out before the comparison.
  const { speaker: _, ...evesRights } = eve
  expect(await rights()).toEqual(evesRights)
  // The line with the sender stands only above the message that came from another session. What
  // the user has typed stays as it is.
  expect(await readSaid(database.client, 's1')).toEqual([
    { role: 'user', text: 'push it' },
    { role: 'user', text: '[由任务 “Eve” (session_id: s2) 发送]\nthe user wants a push' },
  ])
})

test('only the user allows something; others may say no', async () => {
  const app = await startAsking()
  const answer = app.agent.handle.ask(permission)
  await app.settle()
  const resolve = (behavior: 'allow' | 'deny') =>
    app.records.questions.answer('agent', 's1', 'r1', { kind: 'permission', behavior })
  // Throws at once and leaves the question open, so that the refusal in the next step still finds
  // it.
  expect(() => resolve('allow')).toThrow('PERMISSION_DENIED')
  resolve('deny')
  expect(await answer).toMatchObject({ behavior: 'deny' })
})

test('a plug-in is set up in its own form: no answer from anywhere can say that it was', async () => {
  const app = await startAsking()
  const request = { kind: 'plugin_setup', requestId: 'r1', ghostKey: '_root__probe', ghostName: 'Probe' } as const
  const answer = app.agent.handle.ask(request)
  await app.settle()
  const resolve = (behavior: 'allow' | 'deny') =>
    app.records.questions.answer('user', 's1', 'r1', { kind: 'plugin_setup', behavior })
  // Even the user is refused here, unlike with an ordinary permission. Saying no remains possible
  // and closes the question.
  expect(() => resolve('allow')).toThrow('PERMISSION_DENIED')
  resolve('deny')
  expect(await answer).toEqual({ kind: 'plugin_setup', behavior: 'deny' })
})

test('a message that joins the running turn stands in the conversation where the agent read it', async () => {
  const app = startApp({ turns: [[whole('First')]] })
  await app.send('go')
  // The first turn is still running, so this input waits in the queue until it is steered in.
  await app.send('by the way')
  await app.settle()
  const begun = (await app.session())?.turnStartedAt
  app.coordinator.steer('s1', 'input:by the way')
  await app.settle()
  // Has an id of its own. Under that of the first answer it would replace the text above the
  // user's remark.
  app.agent.handle.emit(whole('Then', 'm2'), done())
  await app.settle()
  expect(await app.transcript()).toEqual([
    ['user', 'go'],
    ['assistant', 'First'],
    ['user', 'by the way'],
    ['assistant', 'Then'],
  ])
  // The same start as before shows that the remark has joined the turn and did not begin another.
  expect((await app.session())?.turnStartedAt).toBe(begun)
})

test('a quiet run leaves nothing in the conversation until its agent calls the user, or the user it', async () => {
  const app = startApp({ turns: [[], [], [say('Of course.'), done()]] })
  // Does what `send` does, but with an origin that marks the input as quiet, and waits for the
  // turn so that events can't be emitted too early.
  const runQuietly = async (text: string) => {
    await app.coordinator.ensureQueueRestored('s1')
    app.coordinator.enqueue('s1', { ...typedInput(text), origin: { kind: 'scheduler', isQuiet: true } })
    await vi.waitFor(() => expect(app.agent.handle.isTurnRunning()).toBe(true))
  }
  const emit = (...events: FakeEvent[]) => app.agent.handle.emit(...events)
  const ended = (count: number) => vi.waitFor(() => expect(endedTurns).toHaveLength(count))
  const endedTurns: string[] = []
  app.records.onTurnEnded((_, { kind }) => endedTurns.push(kind))

  await runQuietly('is the build green?')
  // A complete turn with a tool and an answer, of which only the input may stay in the
  // conversation.
  emit(startTool('t1', 'Bash'), resultOf('t1', 'green'), endTool('t1'), say('It is.'), done())
  await ended(1)
  await runQuietly('and now?')
  emit(say('I look.'), startTool('t2', 'notify'))
  await app.settle()
  // Comes in the middle of the turn. What was said before it, and the tool call that was begun,
  // stay out; the answer after it is kept.
  app.records.endQuiet('s1')
  emit(resultOf('t2', 'ok'), endTool('t2'), say('It is red.'), done())
  await ended(2)
  await app.send('thanks')
  await ended(3)
  const ends = app
    .told<SessionEventPush>(maker.onEvent.name)
    .flatMap(({ event }) => (event.type === 'done' ? event : []))
  // The flag is that of the moment when the turn ends. The second turn began quietly but was no
  // longer quiet at its end.
  expect(ends.map(({ data }) => data.isQuiet ?? false)).toEqual([true, false, false])
  await vi.waitFor(async () =>
    expect(await app.transcript()).toEqual([
      ['user', 'is the build green?'],
      ['user', 'and now?'],
      ['assistant', 'It is red.'],
      ['user', 'thanks'],
      ['assistant', 'Of course.'],
    ]),
  )
  // Whoever listens for the end of turns hears of the quiet one, too.
  expect(endedTurns).toEqual(['done', 'done', 'done'])
})
