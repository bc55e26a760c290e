/*
 * Follows single inputs by client id and checks the one end that their followers hear. An end says
 * how the work finished and, in wasTaken, whether an agent had taken the input. The cases range
 * from plain turns to turns that resume by themselves, inputs that join another turn, and inputs
 * followed across a restart. Most of them need follow to be called before the event that ends the
 * input.
 */
import { expect, test } from 'vitest'
import { done, fail, say } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { type App, type AppOptions, type Disk, inputOf, startApp } from './app.testing'

/** Sends a message, lets things happen, and tells what became of it; "open" while that isn't known. */
async function endOf(act: (app: App) => unknown, options: AppOptions = {}) {
  const app = startApp(options)
  app.coordinator.enqueue('s1', inputOf('one'))
  const end = app.coordinator.follow('s1', 'one')
  await settled()
  await act(app)
  await settled()
  // An end that is already known wins the race, as its promise is listed first and needs no
  // further round. If it is still pending after one more round, "open" comes back.
  return Promise.race([end, settled().then(() => 'open')])
}

const taken = { wasTaken: true }
const never = { wasTaken: false }
/**
 * Each row gives what happens, how it is brought about, the expected end and the options of the
 * app. A failed start and the end of the app report that the input was not taken; a stop during
 * the turn reports that it was.
 */
const cases: readonly [what: string, act: (app: App) => unknown, end: unknown, options?: AppOptions][] = [
  ['is done', ({ agent }) => agent.handle.emit(done()), { kind: 'done', ...taken }],
  ['still runs', ({ agent }) => agent.handle.emit(say('Hm')), 'open'],
  [
    'fails in its turn',
    ({ agent }) => agent.handle.emit(fail('no credit', 'quota')),
    { kind: 'error', message: 'no credit', reason: 'quota', ...taken },
  ],
  ['is stopped', ({ coordinator }) => coordinator.stop('s1'), { kind: 'cancelled', ...taken }],
  [
    'never reaches an agent',
    () => {},
    { kind: 'error', message: 'not logged in', reason: 'LAZY_CREATE_FAILED', ...never },
    { starts: ['not logged in'] },
  ],
  ['is cut off by the end of the app', ({ coordinator }) => coordinator.dispose(), { kind: 'left', ...never }],
]
test.each(cases)('who follows a message that %s hears just that', async (_, act, end, options) => {
  expect(await endOf(act, options)).toEqual(end)
})

test('a turn that goes on by itself is not over before that is, whatever it goes on with', async () => {
  // After 1000 ms the continuation still waits, so it can be dropped; the further 5000 ms in goOn
  // let it begin.
  const interrupt = async ({ agent, clock }: App) => {
    agent.handle.emit(say('Let me see'), fail('overloaded'))
    await clock.advance(1000)
  }
  expect(await endOf(interrupt, { resumes: true })).toBe('open')
  const goOn = async (app: App) => {
    await interrupt(app)
    await app.clock.advance(5000)
    app.agent.handle.emit(say('There'), done())
  }
  expect(await endOf(goOn, { resumes: true })).toEqual({ kind: 'done', ...taken })
  const drop = async (app: App) => {
    await interrupt(app)
    // The continuation is an input with an id of its own, which currentOf finds through the
    // followed one. Once it is dropped, nothing goes on any more, and the follower hears the
    // failure of the interrupted turn.
    app.coordinator.drop('s1', app.coordinator.currentOf('s1', 'one'))
  }
  expect(await endOf(drop, { resumes: true })).toEqual({ kind: 'error', message: 'overloaded', ...taken })
})

test('a message that waits can be dropped, and one that joins a turn ends with it', async () => {
  const { agent, coordinator } = startApp({ capabilities: { steer: { supported: true } } as never })
  coordinator.enqueue('s1', inputOf('one'))
  await settled()
  for (const text of ['two', 'three']) coordinator.enqueue('s1', inputOf(text))
  const [joined, dropped] = ['two', 'three'].map((text) => coordinator.follow('s1', text))
  coordinator.drop('s1', 'three')
  // Dropped while it waited, so it ends at once, without waiting for the running turn.
  expect(await dropped).toEqual({ kind: 'cancelled', ...never })
  expect(coordinator.joinTurn('s1', 'two')).toBe(true)
  await settled()
  agent.handle.emit(say('Both'), done())
  // "two" had no turn of its own; it shares the end of the turn that "one" began.
  expect(await joined).toEqual({ kind: 'done', ...taken })
})

test('after a restart a message is followed where it stands, and one that had its turn gets no second', async () => {
  const disk: Disk = { rows: [], queue: [] }
  const before = startApp({ disk })
  before.coordinator.enqueue('s1', inputOf('one'))
  before.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  before.agent.handle.emit(say('Fine'))
  await settled()
  await before.coordinator.dispose()
  // The app ended in the middle of the turn of "one", so the test enters its end into the records
  // itself.
  disk.ends = { one: 'done' }

  const { agent, coordinator, received } = startApp({ disk })
  // Follows before the queue has been read back: "two" is not known yet, and the lookup restores
  // the queue first.
  const two = coordinator.follow('s1', 'two')
  // Sent again after its turn. The agent must not get it a second time, and its follower hears the
  // end from the records.
  coordinator.enqueue('s1', inputOf('one'))
  const one = coordinator.follow('s1', 'one')
  await settled()
  agent.handle.emit(done())
  expect(await two).toEqual({ kind: 'done', ...taken })
  expect(await one).toMatchObject({ kind: 'done', ...taken })
  expect(received()).toEqual([expect.stringContaining('two')])
  // Neither the queue nor the records know this id, so it counts as cancelled and the follower
  // isn't left waiting.
  expect(await coordinator.follow('s1', 'unheard of')).toEqual({ kind: 'cancelled', ...never })
})
