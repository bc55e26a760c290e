/*
 * Drives a LiveSessionStore against a scripted host and checks the state that a page would show.
 * Steps go in through host.play, answers arrive when a test calls host.deliver, and gathered
 * pushes become visible when it calls drawFrame, so a test decides how the three meet. The first
 * two tests shuffle one and the same turn by seeded random numbers and compare the end with a
 * fixed summary; the others set up single situations by hand. Pages share nothing but the host
 * they are given and the kept answers at module level, which is how a reload is played: a second
 * store on the same host.
 */
import type { SeenConversation } from '@marnu/maker-shared/deviceLink/devices'
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test, vi } from 'vitest'
import { emptySession } from './emptySession'
import { FakeHost, type HostStep, sessionId, timeOf } from './fakeHost.testing'
import { createKeptAnswers } from './keptAnswers'
import { LiveSessionStore, type SessionStoreOptions } from './LiveSessionStore'
import { canLoadMore } from './SessionHistory'
import { subagentRecordId } from './subagents'
import { HISTORY_NOT_LOADED } from './types'

const source = 'codex' as const
/**
 * Leaves a key out instead of setting it to undefined, because mix asks with 'in' whether a step
 * has a textOffset. The offset is compared with undefined, so that 0, the offset of a first piece,
 * is kept.
 */
const event = (type: string, data: object, persistId?: string, textOffset?: number) =>
  ({
    event: { type, data, source },
    ...(persistId && { persistId }),
    ...(textOffset !== undefined && { textOffset }),
  }) as HostStep
/**
 * What is given in more is spread last and so wins over the defaults, as with the later createdAt
 * of a message that had to wait.
 */
const row = (clientId: string, role: string, content: string, more: Partial<SessionMessage> = {}): HostStep => ({
  row: { clientId, id: `row-${clientId}`, role, content, createdAt: timeOf(clientId), ...more },
})
/**
 * The text is the same for every clientId and equals the content of the row u1, so the sent input
 * and its stored row can be compared as one message.
 */
const input = (clientId: string): WrittenInput => ({
  clientId,
  text: 'Mend the tests',
  persistedContent: '{"text":"Mend the tests"}',
  chatMessage: { clientId, role: 'user', content: 'Mend the tests', createdAt: timeOf(clientId) },
  createOpts: { agentKind: source, workingDir: '/app', model: 'm', effort: null, permissionMode: 'default' },
})
const question = { kind: 'permission', requestId: 'q', toolName: 'shell', input: {} } as const
/**
 * The stored form of the tool call m4: the same fields as its event carries, but as one JSON
 * string, since the content of a row is text.
 */
const tool = JSON.stringify({ toolUseId: 'call', toolName: 'shell', input: { command: 'npm test' } })

// One turn. The rows are written after the events, by a chain of their own.
const events: readonly HostStep[] = [
  { queue: { pendingQueue: [input('u1')] } },
  { queue: { activeClientId: 'u1' } },
  event('status', { status: 'Working', isRunning: true }),
  event('thinking', { stage: 'delta', blockId: 'b', text: 'Which ' }, 'm2', 0),
  event('thinking', { stage: 'delta', blockId: 'b', text: 'ones?' }, 'm2', 6),
  event('thinking', { stage: 'final', blockId: 'b', text: 'Which ones?' }, 'm2', 11),
  event('text', { text: 'I look ' }, 'm3', 0),
  event('text', { text: 'at them' }, 'm3', 7),
  event('text', { text: ' first.' }, 'm3', 14),
  event('tool_use', { toolUseId: 'call', toolName: 'shell', input: { command: 'npm test' } }, 'm4'),
  { question },
  { dismissed: 'q' },
  event('tool_result_full', { toolUseId: 'call', fullText: '2 failed' }, 'm5'),
  event('text', { text: 'Two ' }, 'm6', 0),
  event('text', { text: 'of them ' }, 'm6', 4),
  event('text', { text: 'fail.' }, 'm6', 12),
  event('text', { text: 'Two of them fail.', isFinal: true }, 'm6', 17),
  event('done', { status: 'completed' }),
  { queue: {} },
]
/**
 * Each clientId but u1 is also the persistId of an event above, which is how a streamed message
 * and its row find each other. The user's message has no event: it is known from the queue and
 * from its row.
 */
const rows: readonly HostStep[] = [
  row('u1', 'user', 'Mend the tests'),
  row('m2', 'thinking', 'Which ones?'),
  row('m3', 'assistant', 'I look at them first.'),
  row('m4', 'tool_use', tool, { toolUseId: 'call' }),
  row('m5', 'tool_result', '2 failed', { toolUseId: 'call' }),
  row('m6', 'assistant', 'Two of them fail.', { agentMeta: { turnCompleted: true } }),
]

/**
 * Looks up by clientId how a text has to end, so that a half streamed one can be tested as the
 * beginning of it.
 */
const finalTexts = new Map(rows.flatMap((step) => ('row' in step ? [[step.row.clientId, step.row.content]] : [])))

/**
 * Has the shape that summary returns. Messages stand in the order of the rows, and nothing may be
 * left running, open, waiting or streaming.
 */
const finished = {
  messages: rows.flatMap((step) => ('row' in step ? [`${step.row.clientId} ${step.row.content}`] : [])),
  isRunning: false,
  interactions: [],
  pendingQueue: [],
  streaming: [],
}

test('a turn ends in the same state, however its pushes, rows and answers meet and whenever the page reloads', async () => {
  for (let seed = 1; seed <= 400; seed++) {
    // The same seed gives the same numbers in the same order, so a seed named in a failure can be
    // run again by itself. Another call of random in between shifts all that follow.
    const random = createRandom(seed)
    const steps = mix(random)
    const host = new FakeHost()
    // Answers take 0 to 5, drawn anew for each, so a later question can be answered before an
    // earlier one.
    host.delay = () => Math.floor(random() * 6)
    let page = openPage(host)
    // The factor lets some runs go without a reload. With 30 steps the index lies between 0 and
    // 38, and from 30 on the loop does not reach it.
    const reloadAt = Math.floor(random() * steps.length * 1.3)
    for (const [index, step] of steps.entries()) {
      if (index === reloadAt) {
        // The old page stops listening before the new one starts. The new store begins empty and
        // has to build the turn from the answers of the host and the pushes still to come.
        page.close()
        page = openPage(host)
      }
      host.play(step)
      await host.deliver()
      // Skipping about half of the frames lets the pushes of several steps gather and be applied
      // together.
      if (random() < 0.5) page.drawFrame()
      const { messages } = page.state()
      // An event, a row, a queue entry and an answer can all bring the same message; it has to
      // stay one entry. A set of the ids is smaller than the list as soon as one is doubled.
      expect(new Set(messages.map(({ clientId }) => clientId)).size, `doubled with seed ${seed}`).toBe(messages.length)
      // Once the page has its answers, texts only grow: no piece is missing and none comes twice.
      for (const { clientId, content } of host.isWaitedFor ? [] : messages) {
        expect(finalTexts.get(clientId)?.startsWith(content), `"${content}" with seed ${seed}`).toBe(true)
      }
    }
    // Repeated because an answer that has arrived can set off another question to the host.
    while (host.isWaitedFor) await host.deliver({ all: true })
    page.drawFrame()
    expect(summary(page), `seed ${seed}, reload before step ${reloadAt}`).toEqual(finished)
    page.close()
  }
})

test('a session of another computer is whole again after its line was cut, and shows all the while', async () => {
  for (let seed = 1; seed <= 200; seed++) {
    const random = createRandom(seed)
    const steps = mix(random)
    const host = new FakeHost()
    host.delay = () => Math.floor(random() * 6)
    const reads = new Set<() => void>()
    // Stands for the connection to another computer. It calls read at once, as for a line that is
    // up, and keeps it for each time the line comes back. As it returns a function, the store
    // leaves the first loading to read.
    const page = openPage(host, (_, read) => {
      reads.add(read)
      read()
      return () => reads.delete(read)
    })
    // Rows carry an id, so this counts the messages that are stored and passes over those known
    // from events alone.
    const countStored = () => page.state().messages.filter(({ id }) => id).length
    for (const step of steps) {
      if (random() < 0.15) {
        host.isCutOff = !host.isCutOff
        // Reads are repeated when the line is back and not when it is cut, for what was pushed in
        // between has to be caught up on.
        if (!host.isCutOff) for (const read of reads) read()
      }
      const before = countStored()
      host.play(step)
      await host.deliver()
      page.drawFrame()
      // Reading anew must not empty the list first: what was stored and shown before a step is
      // still there after it, even while the line is cut.
      expect(countStored(), `seed ${seed}`).toBeGreaterThanOrEqual(before)
    }
    // A run can end with the line cut, so it is restored and read once more before the end is
    // compared.
    host.isCutOff = false
    for (const read of reads) read()
    while (host.isWaitedFor) await host.deliver({ all: true })
    page.drawFrame()
    expect(summary(page), `seed ${seed}`).toEqual(finished)
    page.close()
  }
})

test('what the page shows of a running turn after a reload', async () => {
  const host = new FakeHost()
  // The slice ends before the dismissal, so the question is the last event played and is still
  // open when the page comes.
  const upTo = events.findIndex((step) => 'dismissed' in step)
  for (const step of [...rows.slice(0, 3), ...events.slice(0, upTo)]) host.play(step)
  // The host's queue now names u1 as active and u9 as waiting. The page opens after that and can
  // learn both from the answers alone.
  host.play({ queue: { activeClientId: 'u1', pendingQueue: [input('u9')] } })
  const page = openPage(host)
  await host.deliver({ all: true })
  page.drawFrame()
  expect(summary(page)).toMatchObject({ isRunning: true, interactions: ['q'], pendingQueue: ['u9'] })

  // The first piece is played before the second page exists and the next one while its answers are
  // still out. "Half a sen" has 10 characters, so the offset 10 of "tence" tells the store that
  // the two join without a gap.
  host.play(event('text', { text: 'Half a sen' }, 'm7', 0))
  const second = openPage(host)
  host.play(event('text', { text: 'tence' }, 'm7', 10))
  await host.deliver({ all: true })
  second.drawFrame()
  expect(second.state().messages.at(-1)).toMatchObject({ content: 'Half a sentence', isStreaming: true })
})

test('an input is shown once from the moment it is sent, and goes back when the host refuses it', async () => {
  const host = new FakeHost()
  const page = openPage(host)
  // The first loading is finished beforehand, so that what follows shows the effect of sending
  // alone.
  while (host.isWaitedFor) await host.deliver({ all: true })
  page.drawFrame()
  // Gives the shown and the waiting ids with a bar between them: "u1|u2" means that u1 is in the
  // conversation and u2 in the queue. The frame is drawn first, so pushes played just before count
  // too.
  const places = () => {
    page.drawFrame()
    const { messages, pendingQueue } = page.state()
    return `${messages.map(({ clientId }) => clientId)}|${pendingQueue.map(({ clientId }) => clientId)}`
  }

  const sent = page.store.send(sessionId, input('u1'))
  // Nothing has been delivered yet: the message and the running state come from the store itself.
  // That is also why u2, sent next, goes to the queue.
  expect([places(), page.state().status.isRunning]).toEqual(['u1|', true])
  const second = page.store.send(sessionId, input('u2'))
  expect(places()).toBe('u1|u2')
  // This projection does not mention u2, whose sending is not settled yet. The later one does, and
  // u2 must then be neither lost nor doubled.
  host.play({ queue: { activeClientId: 'u1' } })
  await host.deliver({ all: true })
  await Promise.all([sent, second])
  host.play({ queue: { activeClientId: 'u1', pendingQueue: [input('u2')] } })
  expect(places()).toBe('u1|u2')
  host.play({ queue: { activeClientId: 'u2' } })
  // The row of u1 arrives after u2 has already moved into the conversation and must still leave u1
  // above it.
  host.play(row('u1', 'user', 'Mend the tests'))
  expect(places()).toBe('u1,u2|')
  // The host puts u2 back at the head of its queue with an error. It leaves the conversation
  // again, and the error offers a retry.
  host.play({
    queue: { pendingQueue: [input('u2')], error: 'No such folder', recovery: { kind: 'queue-head', clientId: 'u2' } },
  })
  expect([places(), page.state().error?.canRetry]).toEqual(['u1|u2', true])

  const refused = { accepted: false, code: 'SESSION_NOT_FOUND', message: 'gone' } as const
  // Replacing the method on the bridge works after the page was opened, because openPage looks
  // send up at each call.
  vi.spyOn(host.bridge.maker, 'send').mockResolvedValue(refused)
  const third = page.store.send(sessionId, input('u3'))
  // Shown as waiting before the refusal is known; once the promise has settled the input is gone
  // again.
  expect(places()).toBe('u1|u2,u3')
  expect(await third).toEqual(refused)
  expect(places()).toBe('u1|u2')
})

test('a message that waited stands below the answer before it, and counts as sent from here once it is stored', async () => {
  const host = new FakeHost()
  const page = openPage(host)
  while (host.isWaitedFor) await host.deliver({ all: true })
  host.play({ queue: { activeClientId: 'u1', pendingQueue: [input('u2')] } })
  host.play(event('text', { text: 'An answer' }, 'm5', 0))
  host.play({ queue: { activeClientId: 'u2' } })
  page.drawFrame()
  // Messages without the flag count as false, so that the pairs can be compared as they are.
  const shown = () => page.state().messages.map(({ clientId, isLocalSend = false }) => [clientId, isLocalSend])
  expect(shown().at(-1)).toEqual(['u2', true])
  // The stored time is that of u6 and so not the time in the input. Neither the place below m5 nor
  // the mark of a local send may get lost when the row takes over.
  host.play(row('u2', 'user', 'Mend the tests', { createdAt: timeOf('u6') }))
  page.drawFrame()
  expect(shown().at(-1)).toEqual(['u2', true])
})

test('a wait before the turn goes on is told by itself; what is sent meanwhile waits only behind a usage limit', async () => {
  for (const kind of ['usage-limit', 'interrupted'] as const) {
    const host = new FakeHost()
    const page = openPage(host)
    await host.deliver({ all: true })
    const error = { message: 'overloaded' }
    // The clock of the page stands at 5,000,000, so the turn is to go on 1,000,000 ms later and
    // the wait is not over.
    const autoResumeInfo = { kind, resumeAtMs: 6_000_000, attempt: 1, maxAttempts: 4, sessionTotal: 1, error }
    const held = { ...input('u2'), isHeld: true }
    // u1 resumes by itself and is told as the continuation, so it does not appear in pendingQueue.
    // The held u2 does.
    host.play({ queue: { pendingQueue: [{ ...input('u1'), autoResume: true, autoResumeInfo }, held] } })
    page.drawFrame()
    expect(page.state().continuation).toMatchObject({ clientId: 'u1', kind })
    // Not awaited: the expectation is about what shows before the host has answered.
    void page.store.send(sessionId, input('u3'))
    expect(summary(page)).toMatchObject(
      kind === 'usage-limit'
        ? { pendingQueue: ['u2', 'u3'], isRunning: false }
        : { pendingQueue: ['u2'], isRunning: true, messages: ['u3 Mend the tests'] },
    )
    page.close()
  }
})

test('what was last seen on another computer shows until that has answered, and what is gone there goes', async () => {
  const host = new FakeHost()
  // Takes the plain messages out of the steps, since these three are handed over as last seen and
  // not played on the host.
  const stored = ['m1', 'm2', 'm3'].map((id) => (row(id, 'assistant', id) as { readonly row: SessionMessage }).row)
  const session = { id: sessionId, title: 'api', agentKind: 'codex' } as unknown as SessionRow
  let read = () => {}
  // Keeps begin without calling it: the other computer has not answered yet, and the test decides
  // when it does.
  const followSession = (_: string, begin: () => void) => {
    read = begin
    return () => {}
  }
  const page = openPage(host, followSession, { session, messages: stored })
  const shown = () => page.state().messages.map(({ clientId }) => clientId)
  await host.deliver()
  page.drawFrame()
  expect([shown(), page.state().historyLoaded, page.state().row?.title]).toEqual([['m1', 'm2', 'm3'], true, 'api'])
  // The object itself is kept, so that the comparison below notices any change at all and not just
  // a different content.
  const before = page.state()

  for (const id of ['m2', 'm3', 'm4']) host.play(row(id, 'assistant', id))
  read()
  await host.deliver()
  page.drawFrame()
  // Neither the pushed rows nor a reading that is still under way may alter what is shown; the old
  // view stays until it can be replaced as a whole.
  expect(page.state()).toBe(before)
  while (host.isWaitedFor) await host.deliver({ all: true })
  // m1 is no longer on the host and goes with the replacement. Waiting is needed because the store
  // may still have promises to run after the last delivery.
  await vi.waitFor(() => expect(shown()).toEqual(['m2', 'm3', 'm4']))
  host.play(row('m5', 'assistant', 'live'))
  page.drawFrame()
  expect(shown()).toEqual(['m2', 'm3', 'm4', 'm5'])
})

test('an unfinished answer is kept as long as its question is open', async () => {
  const host = new FakeHost()
  const page = openPage(host)
  host.play({ question })
  host.play({ question: { ...question, requestId: 'r' } })
  page.drawFrame()
  page.store.draftAnswer(sessionId, 'q', { reason: 'because' })
  // There is no open question with this id, so the draft is dropped instead of being kept for
  // nobody.
  page.store.draftAnswer(sessionId, 'gone', { reason: 'no' })
  expect(page.state().answerDrafts).toEqual({ q: { reason: 'because' } })
  host.play({ dismissed: 'r' })
  page.drawFrame()
  expect(page.state().answerDrafts).toEqual({ q: { reason: 'because' } })
  // A new store on the same host. The host is not told of drafts, so this one comes from the kept
  // answers that both pages share.
  const reloaded = openPage(host)
  while (host.isWaitedFor) await host.deliver({ all: true })
  reloaded.drawFrame()
  expect(reloaded.state().answerDrafts).toEqual({ q: { reason: 'because' } })
  host.play({ dismissed: 'q' })
  page.drawFrame()
  expect(page.state().answerDrafts).toEqual({})
})

test('older messages can be read after a failed turn, but not of a conversation that did not load', () => {
  // The two errors are laid over the same state, so that the reason alone decides between them.
  const state = { ...emptySession(sessionId), historyLoaded: true, hasMoreMessages: true }
  const failedWith = (reason: string) => ({ ...state, error: { message: '', reason, canRetry: true } })
  expect([state, failedWith('rate_limit'), failedWith(HISTORY_NOT_LOADED)].map((one) => canLoadMore(one))).toEqual([
    true,
    true,
    false,
  ])
})

test('the place of the reader outlives a look at many other sessions', async () => {
  const host = new FakeHost()
  for (let number = 1000; number < 1600; number++) host.play(row(`m${number}`, 'assistant', 'x'))
  const { store, drawFrame } = openPage(host)
  // One visit from opening to leaving. The place is noted while the session is still active,
  // before release lets the store cut its messages down.
  const look = async (id: string, readClientId?: string) => {
    const release = store.activate(id)
    while (host.isWaitedFor) await host.deliver({ all: true })
    drawFrame()
    if (readClientId) store.notePlace(id, { anchor: { clientId: readClientId, offset: 9 }, openStates: new Map() })
    release()
  }
  await look('left further up', 'm1100')
  await look('left at the end')
  for (let other = 0; other < 8; other++) await look(`other ${other}`)
  const first = (id: string) => store.getSnapshot(id).messages[0]?.clientId
  // Of the 600 messages m1000 to m1599 the last 200 stay, which begin at m1400. Where the reader
  // stood at m1100, the list still begins there.
  expect([first('left further up'), first('left at the end')]).toEqual(['m1100', 'm1400'])
})

test('of very long texts no more than the end is kept once nobody reads them', async () => {
  const host = new FakeHost()
  for (let number = 1000; number < 1600; number++) host.play(row(`m${number}`, 'assistant', 'x'.repeat(50_000)))
  const { store } = openPage(host)
  const release = store.activate('long')
  while (host.isWaitedFor) await host.deliver({ all: true })
  // While somebody looks, all 600 texts are held, 30 million characters; after the release 200
  // remain, and hasMoreMessages says that the others can be read again.
  expect(store.getSnapshot('long').messages).toHaveLength(600)
  release()
  expect(store.getSnapshot('long')).toMatchObject({ messages: { length: 200 }, hasMoreMessages: true })
})

test('a frame of streaming replaces one message and leaves the others as they are', async () => {
  const host = new FakeHost()
  for (let number = 10; number < 2010; number++) host.play(row(`m${number}`, 'assistant', 'x'))
  const page = openPage(host)
  await host.deliver({ all: true })
  page.drawFrame()
  const before = page.state()
  const listener = vi.fn()
  page.store.subscribe(sessionId, listener)
  // Each piece is two characters long, so the offsets run 0, 2, 4 up to 198 without a gap and add
  // up to 200 characters.
  for (let piece = 0; piece < 100; piece++) host.play(event('text', { text: 'ab' }, 'm3000', piece * 2))
  // The pushes are gathered, so before the frame the snapshot is still the very same object. The
  // frame then tells the listener once for all 100.
  expect(page.state()).toBe(before)
  page.drawFrame()
  expect(listener).toHaveBeenCalledOnce()
  // Compares by identity: a view that skips unchanged messages would draw them all again if they
  // were copied.
  expect(
    page
      .state()
      .messages.slice(0, -1)
      .every((message, index) => message === before.messages[index]),
  ).toBe(true)
  expect(page.state().messages.at(-1)?.content).toBe('ab'.repeat(100))
  expect(page.state().interactions).toBe(before.interactions)
})

test('what a subagent does never joins the conversation, and is followed once somebody looks', async () => {
  const host = new FakeHost()
  const page = openPage(host)
  await host.deliver({ all: true })
  const task = { provider: source, taskId: 'sub', parentToolUseId: 'sub', status: 'running' }
  const inner = { parentToolUseId: 'sub' }
  // Adds what marks an event as the work of a subagent: the tool call it belongs to and a turn
  // scope of its own.
  const step = (type: string, data: object, persistId: string) => {
    const { event: said } = event(type, data) as Extract<HostStep, { event: unknown }>
    host.play({ event: { ...said, agentMeta: inner, turnScope: 'background' } as typeof said, persistId })
  }
  host.play(event('agent_task_update', task))
  step('tool_use', { toolUseId: 'x', toolName: 'shell', input: {} }, 'm2')
  host.play(row('m2', 'tool_use', tool, { toolUseId: 'x', ...inner }))
  page.drawFrame()
  expect(page.state().messages).toEqual([])
  const id = subagentRecordId(sessionId, 'sub')
  // Nobody has looked at the subagent yet, so its pushes were dropped and did not start a record.
  expect(page.store.getSnapshot(id).messages).toEqual([])

  page.store.activate(id)
  step('text', { text: 'Found it', isFinal: true }, 'm3')
  page.drawFrame()
  expect(page.state().messages).toEqual([])
  expect(page.store.getSnapshot(id)).toMatchObject({ status: { isRunning: true }, messages: [{ content: 'Found it' }] })
  host.play(event('agent_task_update', { ...task, status: 'completed' }))
  page.drawFrame()
  // The first frame changes the tasks of the conversation, and that change schedules another one
  // for the record of the subagent, which the second frame applies.
  page.drawFrame()
  expect(page.store.getSnapshot(id).status.isRunning).toBe(false)
  page.close()
})

/**
 * Stands in for a storage that outlives a page. It belongs to the module, so the tests share it
 * too.
 */
const stored = new Map<string, string>()
const keptAnswers = createKeptAnswers({
  getItem: (key) => stored.get(key) ?? null,
  setItem: (key, value) => stored.set(key, value),
})

/**
 * Builds a store whose frames are drawn by hand. Without followSession the session counts as one
 * of this computer, because undefined is returned.
 */
function openPage(
  host: FakeHost,
  followSession: SessionStoreOptions['followSession'] = () => undefined,
  seen: SeenConversation | null = null,
) {
  const frames: (() => void)[] = []
  const store = new LiveSessionStore({
    bridgeOf: () => host.bridge,
    listenToSessions: (listen) => listen(host.bridge, { isHere: true, keepUp: () => () => {} }),
    followSession,
    readSeen: async () => seen,
    isThere: () => true,
    send: (...sent) => host.bridge.maker.send(...sent),
    schedule: (run) => frames.push(run),
    keptAnswers,
    // A warning fails the test, so a sending that breaks cannot pass unnoticed.
    warn: (text, failure) => expect.unreachable(`${text} ${failure}`),
    now: () => 5_000_000,
  })
  // Listening starts before the session is activated, so pushes that come while its history is
  // being read are heard.
  const stop = store.start()
  const release = store.activate(sessionId)
  return {
    store,
    state: () => store.getSnapshot(sessionId),
    drawFrame() {
      // The list is emptied before the first run, so what a run schedules waits for the next
      // frame.
      for (const run of frames.splice(0)) run()
    },
    close() {
      release()
      stop()
    },
  }
}

/**
 * Reduces the state to what can be compared with finished. A message can be marked as streaming by
 * its own flag or by streamingClientId, so both are collected and the list is empty when neither
 * is left.
 */
function summary({ state }: ReturnType<typeof openPage>) {
  const { messages, status, interactions, pendingQueue, streamingClientId } = state()
  return {
    messages: messages.map(({ clientId, content }) => `${clientId} ${content}`),
    isRunning: status.isRunning,
    interactions: interactions.map(({ requestId }) => requestId),
    pendingQueue: pendingQueue.map(({ clientId }) => clientId),
    streaming: [
      ...messages.filter(({ isStreaming }) => isStreaming),
      ...(streamingClientId ? [streamingClientId] : []),
    ],
  }
}

/** Events and rows each keep their order, but not towards each other, and some arrive twice. */
function mix(random: () => number): HostStep[] {
  // Copies, because shift empties them and the same arrays serve every seed.
  const left = [[...events], [...rows]] as const
  const mixed: HostStep[] = []
  while (left[0].length || left[1].length) {
    // The chance follows what is left: 19 of 25 for an event at the start. With one side empty the
    // other is certain to be taken, since random stays below 1.
    const from = left[random() < left[0].length / (left[0].length + left[1].length) ? 0 : 1]
    const step = from.shift()
    if (!step) continue
    mixed.push(step)
    // A step is repeated directly after itself, and only a row or a piece with an offset is, for
    // these can be recognised as known already.
    if (random() < 0.2 && ('row' in step || 'textOffset' in step)) mixed.push(step)
  }
  return mixed
}

/**
 * A small generator with a state of its own per call, so two of them do not disturb each other.
 */
function createRandom(seed: number): () => number {
  let state = seed * 2654435761
  return () => {
    // Math.imul and the closing "| 0" keep the state within 32 bits, where plain multiplication
    // would lose the low digits.
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0
    // The shift by 0 makes the number unsigned, so the result lies from 0 up to but not including
    // 1, and Math.floor(random() * 6) is at most 5.
    return ((state ^ (state >>> 13)) >>> 0) / 2 ** 32
  }
}
