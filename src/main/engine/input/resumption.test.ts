/*
 * Checks what follows when a turn breaks off: whether the app goes on by itself, waits, or leaves
 * it to the user. Tests end a turn with a chosen event, move the fake clock, and compare what the
 * agent received with the errors that are shown or held. A planned continuation is itself an entry
 * in the pending queue, marked by autoResumeInfo, so it keeps its place before other inputs and
 * can be dropped like them. What is sent depends on whether the agent had begun to answer: then it
 * is told to go on, otherwise it may be given the message again.
 */
import { expect, test } from 'vitest'
import { done, type FakeEvent, fail, say, useTool } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { inputOf, startApp } from './app.testing'

const MINUTE = 60_000
/**
 * A matcher and not a string, so that it can stand inside the arrays given to toEqual. It checks
 * only how the message begins.
 */
const goOn = expect.stringMatching(/^Something outside this conversation interrupted you/)

/**
 * The agent says something before the end event, so the turn counts as answered in part. Tests
 * that need a turn without any answer call startApp() themselves.
 */
async function interruptedApp(end: FakeEvent, ...texts: string[]) {
  const app = startApp({ resumes: true })
  for (const text of ['one', ...texts]) app.coordinator.enqueue('s1', inputOf(text))
  await settled()
  app.agent.handle.emit(say('Let me see'), end)
  await settled()
  return app
}

/**
 * Undefined when no continuation is planned, which the retry test below uses to end its loop.
 */
const waitOf = ({ coordinator }: ReturnType<typeof startApp>) =>
  coordinator.getProjection('s1').pendingQueue.find(({ autoResumeInfo }) => autoResumeInfo)

test('a turn that an overloaded model broke off goes on by itself, before what waits, and nobody hears of the error', async () => {
  const app = await interruptedApp(fail('overloaded'), 'two')
  expect(waitOf(app)?.autoResumeInfo).toMatchObject({
    kind: 'interrupted',
    attempt: 1,
    error: { message: 'overloaded' },
  })
  // While a retry is planned the projection carries no error; the error is found only in
  // autoResumeInfo.
  expect([app.received(), app.coordinator.getProjection('s1').error]).toEqual([['one'], null])
  await app.clock.advance(5000)
  expect(app.received()).toEqual(['one', goOn])
  app.agent.handle.emit(say('Done'), done())
  await settled()
  expect([app.received(), app.heldErrors]).toEqual([['one', goOn, 'two'], []])
})

test('an agent that fell over before it answered is told again what it was asked', async () => {
  const app = startApp({ resumes: true })
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  app.agent.handle.die()
  await app.clock.advance(5000)
  // No word came from the agent before it died, so the one message has to carry the old input as
  // well as the request to go on.
  expect(app.received()).toEqual([
    'one',
    expect.stringMatching(/may not have reached you[\s\S]*one[\s\S]*interrupted you/),
  ])
})

test('an agent that fell over is told again, too, what was stopped before it had answered', async () => {
  const app = startApp({ resumes: true })
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  await app.coordinator.stop('s1')
  app.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  expect(app.received()).toEqual(['one', 'two'])
  // 'one' was stopped, yet it stays stored next to 'two', because the agent has answered neither
  // and may have to be told both again.
  expect(app.disk.queue.map(({ clientId }) => clientId)).toEqual(['one', 'two'])
  app.agent.handle.die()
  await app.clock.advance(5000)
  expect(app.received().slice(2)).toEqual([
    expect.stringMatching(/was stopped[\s\S]*one[\s\S]*may not have reached you[\s\S]*two/),
  ])
  // The newest handle is the agent that took over from the dead one. Its answer settles both
  // inputs, and the stored queue becomes empty.
  app.agent.handles.at(-1)?.emit(say('Done'), done())
  await settled()
  expect(app.disk.queue).toEqual([])
})

test('after the last try without an answer the error is shown, once', async () => {
  const app = await interruptedApp(fail('overloaded'))
  const waits: number[] = []
  // Each round moves the clock exactly to resumeAtMs and fails again without an answer. The loop
  // ends when no continuation is planned any more.
  for (let wait = waitOf(app); wait; wait = waitOf(app)) {
    waits.push((wait.autoResumeInfo?.resumeAtMs ?? 0) - app.clock.now())
    await app.clock.advance(waits.at(-1) ?? 0)
    app.agent.handle.emit(fail('overloaded'))
    await settled()
  }
  // Four waits, so four retries after the first failure. Comparing the list with its sorted copy
  // shows that no wait is shorter than the one before.
  expect([waits.length, waits.toSorted((a, b) => a - b)]).toEqual([4, waits])
  expect([app.shown(), app.heldErrors]).toEqual([{ retry: expect.any(String), error: 'overloaded' }, []])
})

test('a usage limit is waited out, also asleep and over a restart, together with what is sent meanwhile', async () => {
  const limit: FakeEvent = {
    type: 'error',
    data: { message: 'You’ve hit your limit. Try again in 3 hours', sdkError: 'rate_limit', isTerminal: true },
  }
  const app = await interruptedApp(limit)
  app.coordinator.enqueue('s1', inputOf('two'))
  await app.clock.advance(60 * MINUTE)
  expect(app.received()).toEqual(['one'])
  const restarted = startApp({ resumes: true, disk: structuredClone(app.disk) })
  await restarted.coordinator.restoreQueues()
  // One hour has passed already, so two more reach the three of the limit. The restarted app has a
  // clock of its own and sleeps four hours, longer than the whole limit.
  await app.clock.sleep(2 * 60 * MINUTE)
  await restarted.clock.sleep(4 * 60 * MINUTE)
  for (const { received, clock } of [app, restarted]) {
    // Waking is not enough by itself: the clocks run on for a minute in which the continuation can
    // go out.
    await clock.advance(MINUTE)
    expect(received().slice(-1)).toEqual([goOn])
  }
})

test('a message for another model does not wait for the limit of the last one', async () => {
  const limit = { message: 'You’ve hit your limit. Try again in 3 hours', sdkError: 'rate_limit', isTerminal: true }
  const app = await interruptedApp({ type: 'error', data: limit })
  // Choosing a model sends nothing yet. Only the next input goes past the limit, and with the
  // continuation given up its error is held.
  app.coordinator.noteModelChosen('s1')
  await settled()
  expect(app.received()).toEqual(['one'])
  app.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  expect([app.received(), app.heldErrors]).toEqual([['one', 'two'], [limit.message]])
})

// The error is held wherever the user gives the continuation up, by dropping it, sending something
// else or stopping. It is not held when he only shortens the wait, as the turn then still goes on.
test.each<[string, (app: ReturnType<typeof startApp>) => unknown, object]>([
  [
    'calls it off',
    ({ coordinator }) => coordinator.drop('s1', waitOf({ coordinator } as never)?.clientId ?? ''),
    { received: ['one'], heldErrors: ['overloaded'], shown: { retry: expect.any(String), error: 'overloaded' } },
  ],
  [
    'does not want to wait',
    ({ coordinator }) => coordinator.resume('s1'),
    { received: ['one', goOn], heldErrors: [], shown: { active: expect.any(String) } },
  ],
  [
    'says something else',
    ({ coordinator }) => coordinator.enqueue('s1', inputOf('two')),
    { received: ['one', 'two'], heldErrors: ['overloaded'], shown: { active: 'two' } },
  ],
  ['stops', ({ coordinator }) => coordinator.stop('s1'), { received: ['one'], heldErrors: ['overloaded'], shown: {} }],
])('a user who %s decides', async (_, act, expected) => {
  const app = await interruptedApp(fail('overloaded'))
  await act(app)
  await settled()
  expect({ received: app.received(), heldErrors: app.heldErrors, shown: app.shown() }).toEqual(expected)
})

test('a turn that the end of the app cut off goes on when the user says so, and is forgotten when he says something else', async () => {
  for (const next of [undefined, 'two']) {
    // say('and') ends nothing, so the copied disk holds a turn that was still running.
    const app = await interruptedApp(say('and'), 'waiting')
    const restarted = startApp({ resumes: true, disk: structuredClone(app.disk) })
    await restarted.coordinator.restoreQueues()
    await restarted.coordinator.offerContinuation('s1')
    await restarted.clock.advance(MINUTE)
    expect(restarted.received()).toEqual([])
    // A new input gives up the continuation but not the order of the queue: 'waiting' was there
    // first and goes before 'two'.
    if (next) restarted.coordinator.enqueue('s1', inputOf(next))
    else restarted.coordinator.resume('s1')
    await settled()
    expect(restarted.received()).toEqual([next ? 'waiting' : expect.stringMatching(/^The app was closed/)])
    expect(restarted.heldErrors).toEqual([])
  }
})

const tooLong = fail('Prompt is too long')

test('a message for which the conversation was too long goes out once more, and then the user is asked', async () => {
  // Both scripted turns fail before any answer. The first failure leads to one repeat with
  // needsFreshContext set, the second is shown with a retry, and no third dispatch follows.
  const app = startApp({ resumes: true, turns: [[tooLong], [tooLong]] })
  const dispatched: (boolean | undefined)[] = []
  app.coordinator.hooks.beforeDispatchUserTurn.set((_, input) => void dispatched.push(input.needsFreshContext))
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  expect([app.received(), dispatched]).toEqual([
    ['one', 'one'],
    [undefined, true],
  ])
  expect(app.shown()).toEqual({ retry: 'one', error: 'Prompt is too long' })
})

test.each<[string, FakeEvent[], (app: ReturnType<typeof startApp>) => unknown]>([
  ['the agent had begun to answer', [say('Let me see'), tooLong], () => {}],
  [
    'work goes on in the background',
    [tooLong],
    ({ agent }) => Object.assign(agent.handle, { hasBackgroundTask: () => true }),
  ],
])('nothing is repeated by itself when %s', async (_, turn, prepare) => {
  const app = startApp({ resumes: true })
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  // The background task has to be there before the turn fails, since the failure decides whether
  // the message is repeated.
  prepare(app)
  app.agent.handle.emit(...turn)
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one'], { retry: 'one', error: 'Prompt is too long' }])
})

test('work that the conversation was too long for goes on, and does not begin again', async () => {
  const app = startApp({ resumes: true, turns: [[useTool('t1'), tooLong]] })
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  // A tool was already used, so even a retry by the user sends a request to go on instead of
  // 'one', which could do the same work twice.
  app.coordinator.retryLastError('s1')
  await settled()
  expect(app.received()).toEqual(['one', expect.stringMatching(/^The conversation no longer fitted/)])
})

test('a message that is stopped before it goes out once more stays stopped, and one whose new conversation fails waits', async () => {
  const app = startApp({ resumes: true, turns: [[tooLong], [tooLong]] })
  const { coordinator } = app
  let begin: (failure?: Error) => void = () => {}
  // Only a dispatch that needs a fresh context is held here. begin belongs to the latest of them:
  // without an argument it lets the dispatch go, with an error it makes the hook fail.
  coordinator.hooks.beforeDispatchUserTurn.set((_, { needsFreshContext }) =>
    needsFreshContext
      ? new Promise((resolve, reject) => {
          begin = (failure) => (failure ? reject(failure) : resolve())
        })
      : undefined,
  )
  coordinator.enqueue('s1', inputOf('one'))
  await settled()
  await coordinator.stop('s1')
  // The hook lets go only after the stop, and the repeat must still not reach the agent.
  begin()
  await app.clock.advance(MINUTE)
  expect([app.received(), app.shown()]).toEqual([['one'], {}])

  coordinator.enqueue('s1', inputOf('two'))
  await settled()
  // 'two' has used up the second scripted failure and is held in its repeat. When the hook fails,
  // the input is kept for a retry under the hook's own error.
  begin(new Error('disk full'))
  await settled()
  expect(app.shown()).toEqual({ retry: 'two', error: 'disk full' })
  coordinator.retryLastError('s1')
  await settled()
  begin()
  await settled()
  // 'one', 'two' and the retried 'two' make three; the repeat that was stopped and the one whose
  // hook failed were never received.
  expect(app.received()).toHaveLength(3)
})
