/*
 * Follows goals through their turns with a real database and a fake coordinator, router and judge.
 * The tests act through the captured handlers, as well as aim, goOn and noteTurnEnd, and steer the
 * fakes by shared variables: verdicts holds the coming judgements, isBusy and waitingQueue the
 * state of the queue. Results are read from the stored goal and from the calls of enqueue, drop
 * and resume. beforeEach resets these variables and mocks, so no test builds on another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { createGoals, type Goals } from '.'

const session = { id: 's', agentKind: 'claude-code' } as const
const done = { kind: 'done', turnGeneration: 1, sessionInstanceId: 'i' } as const

let database: TestDatabase
let goals: Goals
let verdicts: string[]
/**
 * While true, the coordinator says that a new turn would have to queue.
 */
let isBusy: boolean
/**
 * What drop answers: whether the message was still waiting and could be taken back.
 */
let isWaiting: boolean
/**
 * Set when createGoals subscribes; calling it reports a change of the queue.
 */
let tellQueue: (projection: object) => void
/**
 * Set anew by each follow, so it ends the message that was followed last.
 */
let tellEnd: (end: object) => void
const enqueue = vi.fn()
let waitingQueue: object[]
const resume = vi.fn()
const drop = vi.fn(() => isWaiting)
const handlers: Record<string, (...args: never[]) => unknown> = {}

beforeEach(async () => {
  database = await createTestDatabase()
  await database.client.exec("INSERT INTO sessions (id, title, created_at, updated_at) VALUES ('s', '', 1, 1)")
  verdicts = []
  isBusy = false
  isWaiting = false
  waitingQueue = []
  resume.mockClear()
  enqueue.mockClear()
  drop.mockClear()
  goals = createGoals({
    router: {
      // Keeps the served handlers, so that the tests can call them without a router.
      serve(_, { goals }: never) {
        Object.assign(handlers, goals)
        return () => {}
      },
    },
    captureOwner: () => ({ db: database.client, isCurrent: () => true, push: () => {} }),
    coordinator: {
      enqueue,
      // Stays pending until a test calls tellEnd. Most tests leave it so and report the end of a
      // turn through noteTurnEnd.
      follow: () =>
        new Promise((resolve) => {
          tellEnd = resolve
        }),
      drop,
      ensureQueueRestored: async () => true,
      shouldQueueNewTurn: () => isBusy,
      // A queue with anything in it counts as paused.
      getProjection: () => ({ pendingQueue: waitingQueue, queuePaused: waitingQueue.length > 0 }),
      onProjection(listener: typeof tellQueue) {
        tellQueue = listener
        return () => {}
      },
      stop: async () => {},
      resume,
    } as never,
    inputRecords: { readCreateOptions: async () => ({ model: 'm' }) as never },
    whenStored: async () => {},
    // Takes the next verdict and wraps it in prose, so the JSON has to be found within other text.
    // An unknown status such as 'nonsense' is turned down by accepts, and the answer becomes a
    // failure, as if no model could judge.
    async requestText({ accepts }) {
      const goal_status = verdicts.shift()
      const text = `Well: ${JSON.stringify({ goal_status, reason: `it is ${goal_status}` })}`
      const answer = { ok: true, text, providerId: 'p', model: 'm' } as const
      return accepts?.(text) ? answer : ({ ok: false } as never)
    },
  })
})
afterEach(() => database.close())

/**
 * The handlers take the event first, which the tests leave undefined, and then the session.
 */
const state = () => handlers.get?.(...([undefined, 's'] as never[])) as Promise<{ status: string; turnsUsed: number }>
const set = (goal: object) => handlers.set?.(...([undefined, 's', goal] as never[]))
const ask = (what: string) => handlers[what]?.(...([undefined, 's'] as never[]))

/**
 * Each verdict is added just before its turn ends, and the turns are awaited one after another.
 */
async function endTurns(...judged: string[]): Promise<void> {
  for (const verdict of judged) {
    verdicts.push(verdict)
    await goals.noteTurnEnd(session, done)
  }
}

test.each([
  [{}, ['continue', 'complete'], 'complete'],
  [{}, ['continue', 'blocked'], 'blocked'],
  [{ maxTurns: 2 }, ['continue', 'continue'], 'exhausted'],
  [{ maxTurns: 1 }, ['complete'], 'complete'],
  [{ noProgressLimit: 2 }, ['no_progress', 'continue', 'no_progress', 'no_progress'], 'exhausted'],
  [{}, ['nonsense', 'continue'], 'active'],
])('with %j and the verdicts %j the goal ends as %s', async (limits, judged, status) => {
  // A verdict of 'complete' on the last allowed turn still completes the goal. With a
  // noProgressLimit of 2 the streak runs 1, 0, 1, 2: 'continue' sets it back, and only the fourth
  // turn exhausts the goal. 'nonsense' counts as a turn without progress here, since no message is
  // stored.
  await set({ objective: 'All tests pass', ...limits })
  await endTurns(...judged)
  expect(await state()).toMatchObject({ status, turnsUsed: judged.length })
  // One to begin with, and one behind each turn that was not the last.
  expect(enqueue).toHaveBeenCalledTimes(judged.length + (status === 'active' ? 1 : 0))
})

test('the budget counts all that the session has used since, by whichever model', async () => {
  const use = (useId: string, usedAt: number) =>
    database.client.exec(
      `INSERT INTO spending (use_id, part, day, used_at, session_id, agent_kind, model, input_tokens, output_tokens,
         cache_read_tokens) VALUES (?, 0, '2026-01-01', ?, 's', 'claude-code', ?, 10, 20, 30)`,
      [useId, usedAt, useId],
    )
  // Used at 1, long before the goal starts, so it stays out of the sum.
  await use('before', 1)
  await set({ objective: 'All tests pass', budgetTokens: 100 })
  await use('own', Date.now())
  // One use is 10 + 20 + 30 = 60 tokens, below the budget of 100. The second one makes it 120 and
  // exhausts the goal.
  await endTurns('continue')
  expect(await state()).toMatchObject({ status: 'active', tokensUsed: 60 })
  await use('subagent', Date.now())
  await endTurns('continue')
  expect(await state()).toMatchObject({ status: 'exhausted', tokensUsed: 120 })
  // Moves the clock on by a second, so that the resumed goal starts later than both earlier uses.
  // The sum then begins again and comes to 60.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1000 })
  await ask('resume')
  await use('once more', Date.now())
  await endTurns('continue')
  expect(await state()).toMatchObject({ status: 'active', tokensUsed: 60 })
  vi.useRealTimers()
})

test.each([
  ['I need your password.', 'text', ['active', 'active', 'exhausted']],
  ['I need your password.\n<!-- goal needs the user -->', 'text', ['blocked']],
  ['All tests pass. <!-- goal reached -->', 'text', ['complete']],
  ['Half of it is done.', 'tool_use', ['active', 'active', 'active', 'active']],
])('where no model can judge, "%s" with %s leads to %j', async (answer, role, expected) => {
  // No limits are given, and still the third turn in a row without progress exhausts the goal.
  await set({ objective: 'All tests pass' })
  const statuses: string[] = []
  for (const [turn] of expected.entries()) {
    // All messages of a turn share one time, so a tool counts although it is no later than the
    // user's message.
    const say = (kind: string, content: string) =>
      database.client.exec(
        'INSERT INTO messages (id, client_id, session_id, role, content, created_at) VALUES (?, ?, ?, ?, ?, ?)',
        [`${kind}${turn}`, `${kind}${turn}`, 's', kind, content, turn + 1],
      )
    await say('user', 'go on')
    if (role === 'tool_use') await say(role, '{}')
    await say('assistant', answer)
    // 'nobody' is no known status, so the marks in the answer and the use of tools decide.
    await endTurns('nobody')
    statuses.push((await state()).status)
  }
  expect(statuses).toEqual(expected)
})

test('who pauses while a turn is judged has the last word, and goes on from there', async () => {
  await set({ objective: 'All tests pass' })
  verdicts.push('continue')
  // Not awaited, so that the pause comes in while the turn is still being judged.
  const ended = goals.noteTurnEnd(session, done)
  await ask('pause')
  await ended
  expect(await state()).toMatchObject({ status: 'paused' })
  // The verdict was 'continue', but no message follows a paused goal. The one call is from setting
  // it.
  expect(enqueue).toHaveBeenCalledTimes(1)
  await ask('resume')
  expect(enqueue).toHaveBeenCalledTimes(2)
})

test('what is judged is not taken for an answer to a goal that the user has changed meanwhile', async () => {
  await set({ objective: 'All tests pass' })
  verdicts.push('complete')
  const ended = goals.noteTurnEnd(session, done)
  // The pending 'complete' was meant for the old objective and must not end the new one.
  await goals.aim('s', 'No warnings either')
  await ended
  expect(await state()).toMatchObject({ status: 'active' })
  expect(enqueue.mock.lastCall?.[1].text).toContain('No warnings either')
})

test('a message that still waits goes with its goal, and says what that has become', async () => {
  await set({ objective: 'All tests pass' })
  // From here on drop succeeds, as if the goal's message had not yet been taken.
  isWaiting = true
  await goals.aim('s', 'No warnings either')
  expect(enqueue.mock.lastCall?.[1].text).toContain('No warnings either')
  await ask('pause')
  // Two messages were sent, by set and by aim, and each was taken back by its own clientId: the
  // first by aim, the second by pause.
  expect(drop.mock.calls).toEqual(enqueue.mock.calls.map(([id, { clientId }]) => [id, clientId]))
})

test('a stopped turn pauses the goal and a failed one waits for the user', async () => {
  await set({ objective: 'All tests pass' })
  // The message of the error becomes the reason that the user sees with the blocked goal.
  await goals.noteTurnEnd(session, { ...done, kind: 'error', message: 'no credit' })
  expect(await state()).toMatchObject({ status: 'blocked', lastReason: 'no credit' })
  await ask('resume')
  await goals.noteTurnEnd(session, { ...done, kind: 'cancelled' })
  expect(await state()).toMatchObject({ status: 'paused' })
})

test('a goal whose message does not reach the agent waits for the user', async () => {
  await set({ objective: 'All tests pass' })
  // The end comes through follow and not through noteTurnEnd. Nothing here can await what it sets
  // off, hence the waitFor below.
  tellEnd({ kind: 'error', wasTaken: false, message: 'not logged in' })
  await vi.waitFor(async () => expect(await state()).toMatchObject({ status: 'blocked', lastReason: 'not logged in' }))
})

test('a command of the app, which is no turn, does not end the way to the goal, and may lead elsewhere', async () => {
  await set({ objective: 'All tests pass' })
  isBusy = true
  // The turn is judged and counted, but its next message is held back because the coordinator is
  // busy.
  await endTurns('continue')
  await goals.aim('s', 'No warnings either')
  expect(enqueue).toHaveBeenCalledTimes(1)
  isBusy = false
  // Once the queue reports a change and is free, a single message goes out for both the ended turn
  // and the new aim, with the latest objective.
  tellQueue({ sessionId: 's' })
  await vi.waitFor(() => expect(enqueue).toHaveBeenCalledTimes(2), 10_000)
  expect(enqueue.mock.lastCall?.[1].text).toContain('No warnings either')
  expect(await state()).toMatchObject({ status: 'active', turnsUsed: 1 })
})

test('a turn that the end of the app has cut off goes on with the next start, but only once in a row', async () => {
  await set({ objective: 'All tests pass' })
  waitingQueue = [{ autoResumeInfo: { error: { reason: 'app-exit' } } }]
  isBusy = true
  await goals.goOn()
  // No turn has ended since the first resume, so the second call leaves the queue alone.
  await goals.goOn()
  expect(resume).toHaveBeenCalledTimes(1)
  waitingQueue = []
  await endTurns('continue')
  // A message of the user waits as well, and a paused queue that holds one is not resumed for the
  // goal.
  waitingQueue = [{ autoResumeInfo: { error: { reason: 'app-exit' } } }, { text: 'mine' }]
  await goals.goOn()
  expect(resume).toHaveBeenCalledTimes(1)
  // Only the cut-off turn is left, and a turn has ended since the last resume, so it may go on
  // again.
  waitingQueue.pop()
  await goals.goOn()
  expect(resume).toHaveBeenCalledTimes(2)
})

test('after a restart the session goes on, but not past what waits already', async () => {
  await set({ objective: 'All tests pass' })
  isBusy = true
  // Something else is in line, so goOn adds nothing; the one call is from setting the goal.
  await goals.goOn()
  expect(enqueue).toHaveBeenCalledTimes(1)
  isBusy = false
  await goals.goOn()
  expect(enqueue).toHaveBeenCalledTimes(2)
})
