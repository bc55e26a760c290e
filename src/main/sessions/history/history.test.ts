/*
 * Drives the history channels through the router, with a test database and a fake agent behind
 * them. Each test starts an app with scripted turns, sends messages, then rewinds, deletes, forks
 * or leaves an adopted record, and checks what is shown, which agent record the session names and
 * what the agent would be told. Names carry the meaning: the message "a" has the client id
 * "input:a", and the answer "one" has the uuid "id of one". The database is made anew before each
 * test and shared by the helpers through one variable.
 */
import { historyChannels, sessionChannels, type TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { done, FakeAgent, type FakeTurn, say, useTool } from '../../engine/testing/fakeAgent'
import type { ForkedConversation, ForkRequest } from '../../engine/types'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { createAgentSwitch } from '../agentSwitch'
import { startTestEngine } from '../engine.testing'
import { silentLogger, startTestRecords, typedInput } from '../records.testing'
import { createHistory, leaveAdoptedConversation } from '.'
import type { RecordCopy } from './types'

const { history } = historyChannels
const { localDb } = sessionChannels

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../rows/markdownText'))

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  // The fork test relies on these values: the title turns into "Plan (2)" and the folder carries
  // over.
  addSession(database.connection, 's1', { title: 'Plan', working_dir: '/work', model: 'm', permission_mode: 'ask' })
})
afterEach(() => database.close())

/** What the agent says has an id in its own record. */
const answer = (text: string): FakeTurn => [{ ...say(text), agentMeta: { uuid: `id of ${text}` } }, done()]

/**
 * Notes where each copy was asked to end and names it by its number and the first five characters
 * of the source's id. A copy of a record that begins with "agent" is "copy 1 of agent"; a copy of
 * that one is "copy 2 of copy ", with a space at the end.
 */
class RecordKeepingAgent extends FakeAgent {
  readonly copies: string[] = []
  async forkConversation({ sdkSessionId, lastMessageId }: ForkRequest): Promise<ForkedConversation & RecordCopy> {
    this.copies.push(`${lastMessageId}`)
    // Only the answer one gets a new id, so a later copy that ends there has to ask for the new
    // id, while the other answers keep theirs.
    const renamed = new Map([['id of one', 'new id of one']])
    return { sdkSessionId: `copy ${this.copies.length} of ${sdkSessionId.slice(0, 5)}`, messageIds: renamed }
  }
}

interface Scene {
  readonly turns: readonly FakeTurn[]
  readonly changes?: readonly Partial<TurnChangeSetSummary>[]
}

function startApp({ turns, changes = [] }: Scene) {
  const app = startTestRecords(database.client)
  const { records, router, pushes } = app
  const agent = new RecordKeepingAgent({ turns })
  const { host, coordinator } = startTestEngine(records, agent)
  const captureOwner = () => ({
    isCurrent: () => true,
    db: database.client,
    push: (channel: { readonly name: string }, payload: unknown) =>
      void pushes.push({ channel: channel.name, payload }),
  })
  // Twenty passes of the event loop give the fake agent and the writes behind it time to finish.
  // It serves as whenStored too, so a change at rest waits in the same way as the tests do.
  const settle = async () => {
    for (let step = 0; step < 20; step++) await new Promise(setImmediate)
  }
  const switches = createAgentSwitch({
    captureOwner,
    router,
    host,
    coordinator,
    questions: { ask: async () => ({ kind: 'ask_user_question', answers: {} }), dismiss() {} },
    contextWindowOf: () => undefined,
    userDataDir: '/data',
    text: (key) => key,
    logger: silentLogger,
  })
  /** What was done to the files of the turns, in order. */
  const files: string[] = []
  createHistory({
    captureOwner,
    router,
    host,
    whenStored: settle,
    async whileResting(sessionId, change) {
      // While a new turn would have to queue, the change is not run, and changeAtRest answers with
      // the busy refusal it began with.
      if (coordinator.shouldQueueNewTurn(sessionId)) return false
      await change()
      return true
    },
    turnChanges: {
      // The whole list comes back whatever is asked for, so leaving out the changes of turns that
      // stay is up to the history code.
      list: async () => changes as readonly TurnChangeSetSummary[],
      async restore({ id }, state) {
        // The call is noted before the conflict is answered, so a refused restore shows up in the
        // list as well.
        files.push(`${id} ${state}`)
        if (id === 'touched') return { kind: 'refused', reason: 'conflict', message: '', files: ['mine.txt'] }
        return { kind: 'done', summary: {} as TurnChangeSetSummary }
      },
    },
    logger: silentLogger,
  })
  return {
    ...app,
    agent,
    files,
    deps: { host, logger: silentLogger },
    owner: captureOwner,
    // Each message waits until the turn before it has settled, so texts and scripted turns pair up
    // in order: sending a and b with THREE_TURNS shows "a one b two".
    async send(...texts: string[]) {
      await coordinator.ensureQueueRestored('s1')
      for (const text of texts) {
        coordinator.enqueue('s1', typedInput(text, PICTURES))
        await settle()
      }
    },
    rewind: (text: string, takesFilesBack = false) =>
      app.ask(history.rewind, { sessionId: 's1', clientId: `input:${text}`, takesFilesBack }),
    told: (sessionId = 's1') => switches.tellBeforeInput(sessionId),
    // Joins the contents into one string, so a test can compare a whole conversation at once, and
    // a row that was taken back shows by its absence.
    async shown(sessionId = 's1') {
      const { messages } = await app.ask(localDb.messages.list, sessionId, { limit: 100 })
      return messages.map(({ content }) => content).join(' ')
    },
    record: async (sessionId = 's1') => (await app.ask(localDb.sessions.get, sessionId))?.sdkSessionId,
  }
}

/**
 * Goes along with each message that send queues; the preview test builds its expected
 * persistedContent from the same list.
 */
const PICTURES = [{ url: 'marnu-media://picture' }]
const THREE_TURNS = [answer('one'), answer('two'), answer('three')]

test('the agent goes on with a copy that ends where the conversation ends, time and again', async () => {
  const app = startApp({ turns: [...THREE_TURNS, answer('four')] })
  await app.send('a', 'b', 'c')
  // The last thing before c is the answer two, so the copy ends there. The agent then has all that
  // is shown in its own record and needs to be told nothing.
  expect(await app.rewind('c')).toEqual({ kind: 'done' })
  expect([await app.shown(), await app.record()]).toEqual(['a one b two', 'copy 1 of agent'])
  expect(await app.told()).toBeNull()

  // The first copy gave the answer one a new id, and the second copy has to end at that id. Going
  // back from d ends at the same answer again, hence the two equal entries in copies.
  await app.rewind('b')
  expect(await app.shown()).toBe('a one')
  await app.send('d')
  expect(app.agent.handle.startOptions.resumeSessionId).toBe('copy 2 of copy ')
  await app.rewind('d')
  expect(app.agent.copies).toEqual(['id of two', 'new id of one', 'new id of one'])

  // Nothing stands before a, so the session is left without an agent record and with nothing to
  // tell.
  await app.rewind('a')
  expect([await app.shown(), await app.record(), await app.told()]).toEqual(['', null, null])
})

test('an adopted session goes on in a copy, without what the other owner says in the original', async () => {
  const app = startApp({ turns: [answer('one'), answer('two')] })
  await app.send('a')
  const record = await app.record()
  const note = database.connection.prepare('INSERT INTO migration_meta VALUES (?, ?)')
  // The note names the record the session was adopted with. It is the session's current one here,
  // so leaving it makes a copy.
  note.run('adopted-conversation.s1', record)
  const leave = (next?: string) => leaveAdoptedConversation(app.deps, app.owner(), 's1', next)
  await leave()
  expect([app.agent.copies, await app.record()]).toEqual([['id of one'], 'copy 1 of agent'])
  expect([await app.shown(), await app.told()]).toEqual(['a one', null])
  // A repeated call must change nothing: there is still just one copy.
  await leave()
  expect(app.agent.copies).toHaveLength(1)

  // Without a place where the copy could end the agent is told what was said, but for what it is about to hear.
  await app.send('b')
  // Without their metadata the answers have no uuid, so findLastKnownId has no id at which a copy
  // could end.
  database.connection.exec("UPDATE messages SET agent_meta = NULL WHERE role = 'assistant'")
  note.run('adopted-conversation.s1', await app.record())
  await leave('input:b')
  expect(await app.record()).toBeNull()
  // The lookahead rejects a text with "User: b" anywhere in it, and the rest demands "User: a".
  // The s flag lets the dots run across lines.
  expect(await app.told()).toMatch(/^(?!.*User: b).*User: a/s)
})

test('an agent whose record can not end there begins a new one and is told what is shown', async () => {
  // The second turn ends without a word, so the last spoken row before c is the user's own b. It
  // has no id from the agent, and so no copy is made.
  const app = startApp({ turns: [answer('one'), [done()], answer('three'), answer('four')] })
  await app.send('a', 'b', 'c')
  await app.rewind('c')
  expect([app.agent.copies, await app.record()]).toEqual([[], null])
  const told = await app.told()
  expect(told).toMatch(/User: a.*Agent: one.*User: b/s)
  expect(told).not.toContain('three')

  await app.send('d')
  // Deleting a takes its answer one along. The session gives up its agent record with them, and
  // what the agent is told next must leave that turn out.
  await app.ask(history.deleteMessage, { sessionId: 's1', clientId: 'input:a' })
  expect([await app.shown(), await app.record()]).toEqual(['b d four', null])
  expect(await app.told()).not.toContain('Agent: one')
})

test('who goes back past a change of agent sees who goes on', async () => {
  const app = startApp({ turns: [[done()], answer('two'), answer('three')] })
  await app.send('a', 'b')
  const line = JSON.stringify({ fromAgentKind: 'codex', toAgentKind: 'cc', handoff: null, consumed: true })
  // The line gets the latest time there is, and readRows settles the tie by rowid, so it stands
  // after the answer two and before c.
  database.connection
    .prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, created_at)
       SELECT 'switch', 's1', 'switch', 'agent_switch', ?, max(created_at) FROM messages`,
    )
    .run(line)
  await app.send('c')
  // The switch is among the rows that leave, which gives findLastKnownId no id to end at. The line
  // must still be shown after a, or nothing would say that cc goes on in place of codex.
  await app.rewind('b')
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100 })
  expect(messages.map(({ role }) => role)).toEqual(['user', 'agent_switch'])
  expect(JSON.parse(messages[1]?.content ?? '')).toMatchObject({ fromAgentKind: 'codex', toAgentKind: 'cc' })
  expect(await app.told()).toContain('User: a')
})

test('while the agent works nothing changes', async () => {
  // The second turn never reports that it is done, so the session stays busy for the rest of the
  // test.
  const app = startApp({ turns: [answer('one'), [say('still at it')]] })
  await app.send('a', 'b')
  const refused = { kind: 'refused', reason: 'busy', files: [] }
  expect(await app.rewind('a')).toEqual(refused)
  expect(await app.ask(history.deleteMessage, { sessionId: 's1', clientId: 'input:a' })).toEqual(refused)
  expect(await app.shown()).toBe('a one b still at it')
})

test('files go back with their turns, the latest first; one that somebody has changed since keeps all as it was', async () => {
  const change = (id: string, turn: string, createdAt: number): Partial<TurnChangeSetSummary> => ({
    id,
    anchorClientId: `input:${turn}`,
    createdAt,
    workspaceState: 'applied',
    isReversible: true,
    incompleteReasons: [],
    files: [{ path: `${id}.txt`, status: 'modified', additions: 1, deletions: 0 }],
  })
  // It can't be reverted, so its file is listed among those that stay, its reason sets lacksFiles,
  // and no rewind may try to restore it.
  const binary = { ...change('picture', 'b', 4), isReversible: false, incompleteReasons: ['binary-file'] as const }
  const changes = [change('touched', 'a', 1), change('second', 'b', 2), change('third', 'c', 3), binary]
  const app = startApp({ turns: THREE_TURNS, changes })
  await app.send('a', 'b', 'c')
  // Going back to b takes b and c away, so the count is 2 and the files come latest first, third
  // before second. The file of touched belongs to a, which stays.
  expect(await app.ask(history.previewRewind, { sessionId: 's1', clientId: 'input:b' })).toEqual({
    messageCount: 2,
    messages: [expect.objectContaining({ content: 'b', persistedContent: typedInput('b', PICTURES).persistedContent })],
    files: ['third.txt', 'second.txt'],
    stayingFiles: ['picture.txt'],
    lacksFiles: true,
    mayLackFiles: false,
    wasCutOff: false,
  })
  expect(await app.rewind('a', true)).toEqual({ kind: 'refused', reason: 'files-changed', files: ['mine.txt'] })
  // The conflict comes at the third restore, so the two before it are applied again in the
  // opposite order. The splice also empties the list, so that the last check sees only the second
  // rewind.
  expect(app.files.splice(0)).toEqual([
    'third reverted',
    'second reverted',
    'touched reverted',
    'second applied',
    'third applied',
  ])
  expect(await app.shown()).toBe('a one b two c three')
  expect(await app.rewind('b', true)).toMatchObject({ kind: 'done' })
  expect(app.files).toEqual(['third reverted', 'second reverted'])
})

test('nobody says that no files have changed when the end of the app cut the agent off', async () => {
  // The first turn uses a tool and no change set is given for it. Only together with the row of
  // the app's end does that count as cut off.
  const app = startApp({ turns: [[useTool('call'), done()], answer('two')] })
  await app.send('a')
  // It takes the time of the latest row and sorts behind it by rowid, so it belongs to the turn of
  // a and not to that of b.
  database.connection.exec(`INSERT INTO messages (id, session_id, client_id, role, content, created_at)
    VALUES ('exit', 's1', 'exit', 'error', '{"reason":"app-exit"}', (SELECT max(created_at) FROM messages))`)
  await app.send('b')
  const preview = (text: string) => app.ask(history.previewRewind, { sessionId: 's1', clientId: `input:${text}` })
  // From a, both messages and the exit row would leave. From b, the exit row stands before the
  // place and no longer counts.
  expect(await preview('a')).toMatchObject({ messageCount: 2, files: [], wasCutOff: true })
  expect(await preview('b')).toMatchObject({ messageCount: 1, wasCutOff: false })
})

test('a rewind that can not be stored leaves conversation, record and files as they were', async () => {
  const change = { id: 'x', anchorClientId: 'input:b', workspaceState: 'applied', isReversible: true } as const
  const app = startApp({ turns: THREE_TURNS, changes: [change] })
  await app.send('a', 'b')
  const record = await app.record()
  // Fires when the transaction sets rewind_at on a row of the user. By then the files are reverted
  // and the old record is left, so both have to be put back.
  database.connection.exec(`CREATE TEMP TRIGGER fault BEFORE UPDATE OF rewind_at ON messages
    WHEN old.role = 'user' BEGIN SELECT raise(ABORT, 'the disk is full'); END`)
  await expect(app.rewind('b', true)).rejects.toThrow()
  expect([await app.shown(), await app.record(), await app.told()]).toEqual(['a one b two', record, null])
  expect(app.files).toEqual(['x reverted', 'x applied'])
})

test('a fork holds the conversation up to an answer, or to before a message that it begins with', async () => {
  const app = startApp({ turns: THREE_TURNS })
  await app.send('a', 'b', 'c')
  const { messages } = await app.ask(localDb.messages.list, 's1', { limit: 100 })
  // An answer's client id is not made from its text, so it is looked up by what it says.
  const clientId = messages.find(({ content }) => content === 'one')?.clientId ?? ''
  const afterOne = await app.ask(history.fork, { sessionId: 's1', clientId })
  expect(await app.shown(afterOne.sessionId)).toBe('a one')
  // A fork at the user's c ends before it and hands c back. It is the second copy made in this
  // test, after the one for the answer, hence the number in its record.
  const beforeC = await app.ask(history.fork, { sessionId: 's1', clientId: 'input:c' })
  expect(beforeC.messages).toMatchObject([{ content: 'c' }])
  expect([await app.shown(beforeC.sessionId), await app.record(beforeC.sessionId)]).toEqual([
    'a one b two',
    'copy 2 of agent',
  ])
  expect(await app.ask(localDb.sessions.get, beforeC.sessionId)).toMatchObject({
    title: 'Plan (2)',
    workingDir: '/work',
  })
  expect(await app.shown()).toBe('a one b two c three')
  // The message a is at place 0, so the fork would keep no rows.
  await expect(app.ask(history.fork, { sessionId: 's1', clientId: 'input:a' })).rejects.toThrow(/Nothing was said/)
})
