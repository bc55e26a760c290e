/*
 * Lets scheduled runs go through the input queue of a test app, with a played agent and a clock
 * that is moved by hand. Most tests call `followInput` through the helper `follow`; the last one
 * calls `askAgent`, to see what becomes of open questions. A run is started without waiting for
 * it, then the agent, the queue or the session is made to do something, and only then is the
 * promise of the run read. Awaiting it earlier would hang, since nothing would end the turn.
 */
import { expect, test, vi } from 'vitest'
import { inputOf, startApp } from '../engine/input/app.testing'
import { done, fail, say } from '../engine/testing/fakeAgent'
import { settled } from '../engine/testing/fakeClock'
import { askAgent } from './askAgent'
import { clearLeftovers, followInput } from './followInput'

type App = ReturnType<typeof startApp>
const scheduled = (text: string) => inputOf(text, { origin: { kind: 'scheduler', scheduleId: 's' } })

/** Runs on the real queue. */
function follow(options: Parameters<typeof startApp>[0] = {}) {
  const app = startApp(options)
  const { coordinator } = app
  // Stands in for the stored sessions: `changeStatus` tells these listeners what a real change of
  // status would.
  const statusListeners = new Set<(session: never) => void>()
  const records = {
    onStatusChanged(listener: (session: never) => void) {
      statusListeners.add(listener)
      return () => statusListeners.delete(listener)
    },
  }
  // Keeps each call of `setWaiting` in order, so that tests can look at the latest.
  const waits: boolean[] = []
  return {
    app,
    records,
    waits,
    changeStatus(status: string) {
      for (const listener of statusListeners) listener({ id: 's1', status } as never)
    },
    // The queue is restored first, then leftovers are cleared, and only then does the new input
    // join it.
    async run(text: string, { signal = new AbortController().signal, wasCutOff = false } = {}) {
      await coordinator.ensureQueueRestored('s1')
      clearLeftovers(app, 's1', wasCutOff)
      const context = { signal, setWaiting: (isWaiting: boolean) => void waits.push(isWaiting) }
      return followInput({ coordinator, records } as never, 's1', scheduled(text), context)
    },
  }
}

/**
 * Each cause acts on a turn that is already running; the last column is what the result must
 * contain.
 */
const ways: readonly [what: string, cause: (app: App) => unknown, end: object][] = [
  ['is done', ({ agent }) => agent.handle.emit(say('Fine'), done()), { status: 'success' }],
  ['fails', ({ agent }) => agent.handle.emit(fail('no credit')), { status: 'failed', errorMsg: 'no credit' }],
  ['is stopped', ({ coordinator }) => coordinator.stop('s1'), { status: 'aborted' }],
]
test.each(ways)('a run whose turn %s ends so, and the next one in that session begins', async (_, cause, end) => {
  const { app, run } = follow()
  const first = run('one')
  await settled()
  await cause(app)
  expect(await first).toMatchObject(end)
  const second = run('two')
  await settled()
  // The second message reaches the agent only if the first run has let go of the queue.
  expect(app.received().at(-1)).toContain('two')
  app.agent.handle.emit(done())
  expect(await second).toMatchObject({ status: 'success' })
})

test('a message that never reaches an agent ends its run, and does not hold up the next one', async () => {
  const { app, run } = follow({ starts: ['not logged in', null] })
  expect(await run('one')).toMatchObject({ status: 'failed', errorMsg: expect.stringContaining('not logged in') })
  const second = run('two')
  await settled()
  app.agent.handle.emit(done())
  expect(await second).toMatchObject({ status: 'success' })
})

test('what the end of the app has cut off does not hold up the next run', async () => {
  const { app, run } = follow()
  // Leaves the queue paused, as after a cut-off turn. A run that is told so with `wasCutOff` must
  // get past that.
  await app.coordinator.offerContinuation('s1')
  expect(app.shown()).toMatchObject({ paused: true })
  const ended = run('one', { wasCutOff: true })
  await settled()
  // Just one message arrives: the old turn is not taken up again.
  expect(app.received()).toEqual([expect.stringContaining('one')])
  app.agent.handle.emit(done())
  expect(await ended).toEqual({ status: 'success' })
})

test('a turn that goes on by itself after an interruption is one run; until then others may begin', async () => {
  const { app, run, waits } = follow({ resumes: true })
  const ended = run('one')
  await settled()
  // With `resumes` this failure is not the end of the run. It counts as waiting until the clock
  // has moved on and the turn continues.
  app.agent.handle.emit(say('Let me see'), fail('overloaded'))
  await settled()
  expect(waits.at(-1)).toBe(true)
  await app.clock.advance(5000)
  expect(waits.at(-1)).toBe(false)
  app.agent.handle.emit(say('There'), done())
  expect(await ended).toEqual({ status: 'success' })
})

test('behind the work of the user a run waits, and goes with its session or its schedule', async () => {
  const { app, run, changeStatus } = follow()
  app.coordinator.enqueue('s1', inputOf('mine'))
  await settled()
  const abort = new AbortController()
  // The controller can be passed as the options, because only its `signal` is read from it.
  const [first, second] = [run('one'), run('two', abort)]
  await settled()
  expect(app.shown()).toEqual({ active: 'mine', waiting: ['one', 'two'] })
  // The two ways out differ: an aborted signal rejects with its reason, while an archived session
  // gives a normal result with the status `aborted`. Both take their message out of the queue and
  // leave the user's turn running.
  abort.abort(new Error('deleted'))
  await expect(second).rejects.toThrow('deleted')
  changeStatus('archived')
  expect(await first).toMatchObject({ status: 'aborted' })
  expect(app.shown()).toEqual({ active: 'mine' })
})

test('a question of a run that nobody answers is closed in the end, one of the user’s own turn before it never', async () => {
  const { app, records } = follow()
  // Only these two are replaced; promises and other ways to schedule work go on as usual, and
  // `settled` can still be awaited.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const [dismiss, setWaiting] = [vi.fn(), vi.fn()]
  // Does nothing until `askAgent` subscribes; from then on `ask` and `tell.settled` reach its
  // listeners.
  let tell = { asked: (_: object) => {}, settled: (_: object) => {} }
  const listenTo = (what: keyof typeof tell) => (listener: (told: object) => void) => {
    tell = { ...tell, [what]: listener }
    return () => {}
  }
  const questions = { dismiss, onAsked: listenTo('asked'), onSettled: listenTo('settled') }
  const ask = (requestId: string, sessionId = 's1', kind = 'permission') =>
    tell.asked({ sessionId, request: { requestId, kind } })
  const { coordinator } = app
  // The user's turn comes first, so the scheduled prompt has to wait behind it.
  coordinator.enqueue('s1', inputOf('mine'))
  await settled()
  const deps = {
    coordinator,
    records: { ...records, questions, whenStored: async () => {} },
    readLastAnswer: async () => 'Fine',
  }
  const context = { signal: new AbortController().signal, setWaiting, firedAt: 1, runId: 'r' }
  const schedule = { id: 's', name: 'Look', prompt: 'look', timezone: 'UTC' }
  const { createOpts } = inputOf('look')
  const run = askAgent(deps as never, { sessionId: 's1', schedule, createOpts, context, wasCutOff: false } as never)
  await settled()
  ask('of the user')
  // The run has not begun yet, so this question is not its own and stays open however long it
  // takes.
  vi.advanceTimersByTime(45 * 60_000)
  expect(dismiss).not.toHaveBeenCalled()
  app.agent.handle.emit(done())
  await settled()
  expect(setWaiting).toHaveBeenLastCalledWith(false)
  // Of these three only `open` may be closed later: the first belongs to another session, and the
  // second gets its answer.
  ask('elsewhere', 'other')
  ask('answered')
  ask('open')
  tell.settled({ sessionId: 's1', request: { requestId: 'answered' } })
  // One answer does not end the waiting while another question is still open.
  expect(setWaiting).toHaveBeenLastCalledWith(true)
  ask('folder', 's1', 'folder_trust')
  vi.advanceTimersByTime(1)
  // A question about trusting a folder is closed almost at once, without the long wait that `open`
  // still has.
  expect(dismiss.mock.calls).toEqual([['s1', 'folder', 'nobody-answered']])
  vi.advanceTimersByTime(45 * 60_000)
  expect(dismiss.mock.calls.slice(1)).toEqual([['s1', 'open', 'nobody-answered']])
  app.agent.handle.emit(done())
  // The text comes from `readLastAnswer`, not from what the agent sent here.
  expect(await run).toEqual({ status: 'success', resultText: 'Fine' })
  vi.useRealTimers()
})
