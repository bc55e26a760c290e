/*
 * Runs whole reviews against a scripted fake agent, a test database and a temporary folder, then
 * checks the rows, the agent's calls and the disk. Before each test, session s1 gets an earlier
 * agent session and one task message. startApp builds one run of the app on that database, so a
 * second call in a test plays a restart that finds the rows of the first. A review goes on after
 * startReviewRun has resolved, so the tests poll until the rows show what they wait for.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { ReviewRunMeta } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSessionHost } from '../../engine'
import { createInputCoordinator } from '../../engine/input'
import { done, FakeAgent, type FakeAgentScript, fail, say } from '../../engine/testing/fakeAgent'
import { makeTestDir } from '../../foundation/testProcesses'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../../sessions/records.testing'
import { workHere } from '../review/review.testing'
import { createReviewRuns } from '.'
import { tryAcquireReviewSourceLease } from './leases'
import { readReviewCommand } from './reviewCommand'

let database: TestDatabase
let home: string
/**
 * Holds each app that startApp has made, also those a test has disposed of itself: their dispose
 * runs a second time in afterEach and has to bear that.
 */
const apps: { dispose(): Promise<void> }[] = []
beforeEach(async () => {
  home = makeTestDir()
  database = await createTestDatabase()
  addSession(database.connection, 's1', { working_dir: home, model: 'fake-model', sdk_session_id: 'the-work' })
  addMessage(database.connection, 's1', 'task', { content: JSON.stringify({ text: 'add two numbers' }) })
})
afterEach(async () => {
  // The apps end first, since they still use the database and the folder that go next. The splice
  // also empties the list for the next test.
  await Promise.all(apps.splice(0).map((app) => app.dispose()))
  database.close()
  fs.rmSync(home, { recursive: true, force: true })
})

/** One run of the app on the database. */
function startApp(script: FakeAgentScript = {}) {
  const { client } = database
  const { records, router } = startTestRecords(client)
  const agent = new FakeAgent(script)
  const host = createSessionHost({ adapters: [agent], storage: records.metaStore, logger: silentLogger })
  const coordinator = createInputCoordinator({ host, records: records.inputRecords, logger: silentLogger })
  records.attach(host, coordinator)
  // An object, not a plain variable, so that dispose and the tests share one flag with the running
  // app.
  const state = { isShuttingDown: false }
  const runs = createReviewRuns({
    userDataDir: path.join(home, 'data'),
    // The owner stays current, so a step of settling that fails is tried again until the app ends,
    // not given up.
    captureOwner: () => ({ db: client, isCurrent: () => true, push: () => {} }),
    router,
    host,
    coordinator,
    records: records.inputRecords,
    shell: { dialogs: { showMessageBox: async () => 1 }, startHelper: () => expect.unreachable() },
    text: (key) => key,
    worker: workHere(),
    isShuttingDown: () => state.isShuttingDown,
    logger: silentLogger,
  })
  const app = {
    ...{ agent, coordinator, runs, state },
    async dispose() {
      // Has to be set before the reviews are disposed of: it makes them leave their rows for the
      // next start instead of telling an end.
      state.isShuttingDown = true
      await runs.dispose()
      await coordinator.dispose()
      await host.shutdown({ reason: 'quit' })
      // Last, because the host and the coordinator were built on these records and may store
      // something while they close.
      await records.dispose()
    },
  }
  apps.push(app)
  return app
}

/**
 * In the order they were stored, so at(-1) is the card of the newest review.
 */
const cards = () =>
  (
    database.connection
      .prepare("SELECT content, agent_meta AS meta FROM messages WHERE role = 'review_run' ORDER BY rowid")
      .all() as { content: string; meta: string }[]
  ).map(({ content, meta }) => ({ content, ...(JSON.parse(meta).reviewRun as ReviewRunMeta) }))

/** Rows that only a running review needs. */
const leftovers = () =>
  database.connection
    .prepare("SELECT id FROM sessions WHERE source = 'review' UNION ALL SELECT id FROM messages WHERE role = 'lease'")
    .all()

/**
 * Tries again as long as the check throws, for ten seconds at most.
 */
const until = (check: () => unknown) => vi.waitFor(check, 10_000)
/**
 * The reviewer's row is the last thing settling removes, so an empty list means that card,
 * hand-over, copies and lease are done. It is empty before a review begins, too: call this only
 * after startReviewRun.
 */
const settled = () => until(() => expect(leftovers()).toEqual([]))

// The first scripted turn goes to the reviewer, the second to the working agent that gets the
// result.
test('the reviewer knows nothing of the work, can only read, and its result is handed over once', async () => {
  const app = startApp({
    turns: [
      [say('Looking.'), say('Line 1 is wrong.'), done()],
      [say('Fixed.'), done()],
    ],
  })
  await app.runs.startReviewRun('s1', { focus: 'the sums' })
  await settled()
  // Settling waits only until the follow-up is stored; the working agent may start later.
  await until(() => expect(app.agent.handles).toHaveLength(2))
  const [reviewer, worker] = app.agent.handles
  expect(reviewer?.startOptions).toMatchObject({ reviewMode: true, permissionMode: 'ask', workingDir: home })
  // Nothing is resumed, so the reviewer has no memory of the work. It learns of the task only
  // through the prompt checked below.
  expect(reviewer?.startOptions.resumeSessionId).toBeUndefined()
  expect(reviewer?.calls.at(-1)).toContain('close')
  expect(String(reviewer?.messages[0]?.content)).toMatch(/the sums[\s\S]*add two numbers/)
  expect(cards()).toMatchObject([{ status: 'completed', content: 'Line 1 is wrong.', targetKind: 'task' }])
  expect(worker?.startOptions.resumeSessionId).toBe('the-work')
  expect(worker?.messages.map(({ content }) => content)).toEqual([expect.stringContaining('Line 1 is wrong.')])
  // No open review is left to recover, so the working agent must not get a second message.
  await app.runs.recover()
  expect(worker?.messages).toHaveLength(1)
})

/**
 * Each row has a name, the agent's script, what the card must hold and, where the script leaves
 * the turn open, the act that ends it from outside. The blank text in 'says nothing' is trimmed
 * away, so it counts as no answer.
 */
const ENDINGS: readonly [string, FakeAgentScript, object, ((app: ReturnType<typeof startApp>) => unknown)?][] = [
  ['is stopped', { turns: [[say('a')]] }, { failureCode: 'stopped' }, ({ runs }) => runs.stop('s1')],
  [
    'loses its session',
    { turns: [[say('a')]] },
    { failureCode: 'session-closed' },
    ({ runs }) => runs.stop('s1', 'session-closed'),
  ],
  ['fails', { turns: [[say('a'), fail('no credit')]] }, { failureCode: 'agent-failed', content: 'no credit' }],
  ['can not start', { starts: ['no login'] }, { failureCode: 'agent-failed', content: 'no login' }],
  ['says nothing', { turns: [[say(' '), done()]] }, { failureCode: 'no-answer' }],
  ['dies', { turns: [[say('a')]] }, { failureCode: 'agent-failed' }, ({ agent }) => agent.handle.die()],
]
test.each(ENDINGS)('a review that %s has one end and leaves nothing', async (_, script, end, act) => {
  const app = startApp(script)
  await app.runs.startReviewRun('s1')
  if (act) {
    // Without this wait the act could come before the reviewer has its prompt, which would be
    // another case.
    await until(() => expect(app.agent.handle.messages).toHaveLength(1))
    act(app)
  }
  await settled()
  // The list has one entry, so a second card for the same review would fail here.
  expect(cards()).toMatchObject([{ status: 'failed', ...end }])
  // Lists the agent sessions that were not closed, so a failure shows which one was left open.
  expect(app.agent.handles.filter(({ calls }) => !calls.some((call) => call.startsWith('close')))).toEqual([])
  // Only a completed review is handed over; after a failed one the working session has nothing in
  // line.
  expect(app.coordinator.getProjection('s1')).toMatchObject({ pendingQueue: [], activeClientId: null })
  expect(fs.existsSync(path.join(home, 'data/review-runs'))).toBe(false)
})

test('one review of a session at a time, in whatever process, and none that asks the user', async () => {
  const app = startApp({ turns: [[say('a')]] })
  await app.runs.startReviewRun('s1')
  await until(() => expect(app.agent.handle.messages).toHaveLength(1))
  const question = { kind: 'ask_user_question', requestId: 'q', questions: [] } as const
  // The question is answered at once and the review goes on, as the card that still says running
  // shows.
  expect(await app.agent.handle.ask(question)).toMatchObject({ dismissed: true })
  await app.runs.startReviewRun('s1')
  // The second start does not reject. Its refusal is a card of its own, and the first review is
  // not touched.
  expect(cards()).toMatchObject([{ status: 'running' }, { failureCode: 'busy' }])
  app.runs.stop('s1')
  await settled()
  // A process that lives, of which no more is known.
  const owner = { instanceId: 'unknown:x', processId: process.ppid }
  // Written straight to the database, as another process would do it, so the runs of this app hold
  // nothing about it in memory.
  await tryAcquireReviewSourceLease(database.client, 's1', { runId: 'elsewhere', owner })
  await app.runs.startReviewRun('s1')
  expect(cards().at(-1)).toMatchObject({ failureCode: 'busy' })
  // The one row is the foreign lease: the refused review has neither released it nor left a
  // reviewer behind.
  expect(leftovers()).toHaveLength(1)
  // One that nobody can read holds nobody up.
  database.connection.prepare("UPDATE messages SET agent_meta = '?' WHERE role = 'lease'").run()
  await app.runs.startReviewRun('s1')
  // This review is still running when the test ends; afterEach breaks it off.
  expect(cards().at(-1)).toMatchObject({ status: 'running' })
})

test('what the end of the app broke off is told as that; a result that was not handed over yet still is, once', async () => {
  const first = startApp({ turns: [[say('a')]] })
  await first.runs.startReviewRun('s1')
  await until(() => expect(first.agent.handle.messages).toHaveLength(1))
  await first.dispose()
  // Shutting down stores no end, so the card still says running until the next start recovers it.
  expect(cards()).toMatchObject([{ status: 'running' }])
  await startApp().runs.recover()
  expect([cards(), leftovers()]).toMatchObject([[{ status: 'failed', failureCode: 'interrupted' }], []])

  const second = startApp({ turns: [[say('A finding.'), done()]] })
  // Makes the hand-over fail each time. The card is stored before that step, so it says completed
  // while the reviewer's row stays for the next start.
  second.coordinator.enqueue = () => {
    throw new Error('The app is closing.')
  }
  await second.runs.startReviewRun('s1')
  await until(() => expect(cards().at(-1)).toMatchObject({ status: 'completed' }))
  await second.dispose()
  const third = startApp()
  await third.runs.recover()
  // The follow-up's id comes from the run's id, so the second recovery finds the input that is
  // there and adds none.
  await third.runs.recover()
  await until(() => expect(third.agent.handle.messages).toHaveLength(1))
  expect(String(third.agent.handle.messages[0]?.content)).toContain('A finding.')
  expect(leftovers()).toEqual([])
})

test('what counts as the command for a review', () => {
  // '/reviewer' has no space after the command, 'see /review' does not begin with it, and '
  // /review' is trimmed first and has no focus.
  expect(['/reviewer', 'see /review', ' /review'].map(readReviewCommand)).toEqual([null, null, { focus: '' }])
})
