/*
 * Checks how waiting inputs of session 's1' get into a turn that already runs, and what becomes of
 * them when that turn ends, is stopped or never answers. The tests fill the queue through the
 * coordinator, hold back the fake agent or the start of a turn where the moment matters, and
 * compare what the agent received with what still waits. Joining passes through several awaits, so
 * settled() has to run between an action and the check of what it led to. The last tests turn to
 * edits, holds and edit locks.
 */
import { expect, test } from 'vitest'
import { done, say } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { SteerRefusedError } from '../types'
import { inputOf, startApp } from './app.testing'

/**
 * The first text starts a turn, which stays open until a test ends or stops it; the others wait
 * behind it. An input's client id is its text, so later calls name it by that.
 */
async function appWith(...texts: string[]) {
  const app = startApp()
  for (const text of texts) app.coordinator.enqueue('s1', inputOf(text))
  await settled()
  return app
}

test('a waiting input joins the running turn; until the agent reads it, it stands in the queue', async () => {
  const app = await appWith('one', 'two', 'three')
  let read = () => {}
  // The call stays pending until read() runs, which keeps the input between handed over and read.
  app.agent.handle.faults.steer = () => new Promise<void>((resolve) => (read = resolve))
  expect(app.coordinator.steer('s1', 'three')).toBe(true)
  await settled()
  expect(app.coordinator.getProjection('s1').steeringQueueClientIds).toEqual(['three'])
  expect([app.coordinator.drop('s1', 'three'), app.received()]).toEqual([false, ['one']])
  // 'unknown' is stored before the agent is given the input, since after a crash nobody could tell
  // whether it was read. 'three' stands before 'two' because steering moves it to the front.
  expect(app.disk.queue.map(({ clientId, delivery }) => [clientId, delivery])).toEqual([
    ['one', 'interrupted'],
    ['three', 'unknown'],
    ['two', undefined],
  ])
  read()
  await settled()
  expect([app.received(), app.disk.rows]).toEqual([
    ['one', 'three'],
    ['one', 'three'],
  ])
  app.agent.handle.emit(say('Right'), done())
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one', 'three', 'two'], { active: 'two' }])
})

test('an input that is to be read at once waits for the agent to start, and not for the end of its turn', async () => {
  let begin = () => {}
  // While the start hangs the turn is not yet dispatched, so joinTurn() only notes 'three', and
  // the join itself follows once begin() lets the dispatch through.
  const app = startApp({
    checkpoint: (name) => (name === 'start' ? new Promise<void>((go) => (begin = go)) : undefined),
  })
  for (const text of ['one', 'two', 'three']) app.coordinator.enqueue('s1', inputOf(text))
  await settled()
  app.coordinator.steer('s1', 'three')
  await settled()
  begin()
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one', 'three'], { active: 'one', waiting: ['two'] }])
})

test('one that comes too late for the turn is the next one, and one without any turn goes at once', async () => {
  const app = await appWith('one', 'two', 'three')
  // The turn ends inside the very call that should bring 'three' into it. Having been moved to the
  // front, 'three' still goes before 'two'.
  app.agent.handle.faults.steer = async () => app.agent.handle.emit(done())
  app.coordinator.steer('s1', 'three')
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one', 'three'], { active: 'three', waiting: ['two'] }])
  await app.coordinator.stop('s1')
  // Without a turn steer() goes on in spite of the stop and drains the queue; joinTurn() would
  // answer false and change nothing.
  app.coordinator.steer('s1', 'two')
  await settled()
  expect(app.received()).toEqual(['one', 'three', 'two'])
})

test('an agent that never says whether it has read the message does not hold the queue', async () => {
  const app = await appWith('one', 'two')
  app.agent.handle.faults.steer = () => new Promise(() => {})
  app.coordinator.steer('s1', 'two')
  await settled()
  app.agent.handle.emit(done())
  // The promise never settles, so only the end of the turn and the passing time can free the
  // queue. 'two' then goes out with a note that the agent may have it already.
  await app.clock.advance(5000)
  expect(app.received()).toEqual(['one', expect.stringMatching(/may have received[\s\S]*two$/)])
})

test('what was joining a turn that the user stops waits for the user', async () => {
  const app = await appWith('one', 'two')
  let refuse = (_: Error) => {}
  app.agent.handle.faults.steer = () => new Promise<void>((_, reject) => (refuse = reject))
  app.coordinator.steer('s1', 'two')
  await settled()
  const stopped = app.coordinator.stop('s1')
  // A refusal means that the agent has not got the input, so it stays in the queue without a mark
  // of doubt. It arrives while stop() is still under way, which is why that is awaited only
  // afterwards.
  refuse(new SteerRefusedError('The turn has ended'))
  await stopped
  await app.clock.advance(1000)
  expect([app.received(), app.shown()]).toEqual([['one'], { waiting: ['two'], paused: true }])
})

test('the word of an agent ends no pause of the user, and the user changes only what is his own', async () => {
  const app = await appWith('one', 'two')
  await app.coordinator.stop('s1')
  const { text, persistedContent, chatMessage } = inputOf('do all')
  for (const kind of ['session', 'orca'] as const) {
    app.coordinator.enqueue('s1', inputOf(kind, { origin: { kind } }))
    expect(app.coordinator.joinTurn('s1', kind)).toBe(false)
    // The text is not empty and nothing was handed over, so it is the origin that makes the change
    // fail.
    expect(app.coordinator.updateContent('s1', kind, { text, persistedContent, chatMessage })).toBe(false)
  }
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one'], { waiting: ['two', 'session', 'orca'], paused: true }])
})

test('an input that is taken back before it joins does not hold the queue', async () => {
  let begin = () => {}
  const app = startApp({
    checkpoint: (name) => (name === 'start' ? new Promise<void>((go) => (begin = go)) : undefined),
  })
  for (const text of ['one', 'two', 'three']) app.coordinator.enqueue('s1', inputOf(text))
  await settled()
  app.coordinator.steer('s1', 'two')
  // The id is already noted for joining. When the turn begins, the join finds no entry and must
  // still clear the id from the steering set.
  app.coordinator.takeBack('s1', 'two')
  begin()
  await settled()
  expect(app.coordinator.getProjection('s1').steeringQueueClientIds).toEqual([])
})

test('what the user changes holds for the queue and for the next start of the app', async () => {
  const app = await appWith('one', 'two', 'three', 'four')
  const { coordinator } = app
  const { chatMessage } = inputOf('new')
  expect(coordinator.updateContent('s1', 'two', { text: 'new', persistedContent: '{"text":"new"}', chatMessage })).toBe(
    true,
  )
  // With 'four' at position 0 the order is 'four', 'new', 'three', and the next call holds 'three'
  // back.
  coordinator.move('s1', 'four', 0)
  coordinator.setHeld('s1', 'three', true)
  await settled()
  const restarted = startApp({ disk: structuredClone(app.disk) })
  await restarted.coordinator.restoreQueues()
  restarted.coordinator.resume('s1')
  for (const { agent, clock, received, shown } of [app, restarted]) {
    for (let turn = 0; turn < 3; turn++) {
      // 600 ms is more than the 500 of SESSION_RUNNING_RETRY_DELAY_MS, so a queue that found its
      // session busy has looked again.
      await clock.advance(600)
      agent.handle.emit(done())
    }
    await settled()
    // Only the last two count, because the first app had already received 'one'.
    expect(received().slice(-2)).toEqual([expect.stringMatching(/four$/), 'new'])
    expect(shown()).toEqual({ waiting: ['three'] })
  }
})

test('the queue waits while somebody edits the next input, but not for ever', async () => {
  const app = await appWith('one', 'two')
  app.coordinator.setEditLock('s1', 'two', true)
  app.agent.handle.emit(done())
  // Nobody releases the lock: it still holds after 20 seconds and has lapsed by 120.
  await app.clock.advance(20_000)
  expect(app.shown()).toEqual({ waiting: ['two'] })
  await app.clock.advance(100_000)
  expect(app.received()).toEqual(['one', 'two'])
})
