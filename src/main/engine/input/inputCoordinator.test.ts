/*
 * Drives the input coordinator of a whole app built around a fake agent, a fake clock and a disk
 * held in memory. Tests enqueue inputs for the session "s1", let the agent emit events, and
 * compare what it received, what the queue shows and what is stored. Enqueuing returns before the
 * work is done, so settled() has to run before results are read, except where a test looks at the
 * moment in between. Faults and checkpoints hold a step open or make it fail, so that stops and
 * new inputs can arrive in the middle of it.
 */
import { authorityOf, passOn } from '@marnu/maker-shared/authority'
import { expect, test } from 'vitest'
import { done, fail, say } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { type AppOptions, inputOf, startApp } from './app.testing'

/**
 * Its authority comes from the user but was passed on by an agent, so it does not count as the
 * user going on.
 */
const report = inputOf('a report', { authority: passOn('agent', authorityOf('user')) })

/**
 * Enqueues all texts without waiting between them. The first gets the turn and the others wait
 * behind it: with "one" and "two", "one" is active and "two" waits.
 */
async function appWith(options: AppOptions = {}, ...texts: string[]) {
  const app = startApp(options)
  for (const text of texts) app.coordinator.enqueue('s1', inputOf(text))
  await settled()
  return app
}

test('inputs reach the agent one turn after another, in order, and one that waits can be dropped', async () => {
  const app = await appWith({}, 'one', 'two', 'three', 'four')
  expect([app.received(), app.shown()]).toEqual([['one'], { active: 'one', waiting: ['two', 'three', 'four'] }])
  // "three" still waits and can go; "one" already has its turn, so drop refuses and returns false.
  expect([app.coordinator.drop('s1', 'three'), app.coordinator.drop('s1', 'one')]).toEqual([true, false])
  for (const turn of ['one', 'two', 'four']) {
    expect(app.shown().active).toBe(turn)
    app.agent.handle.emit(say('Hi'), done())
    await settled()
  }
  expect([app.received(), app.shown(), app.disk]).toEqual([
    ['one', 'two', 'four'],
    {},
    { rows: ['one', 'two', 'four'], queue: [] },
  ])
})

// The checkpoint delays the end of each send, while the scripted turn has finished by then. If the
// queue relied on the send settling first, "two" would stay behind "one".
test('a turn that is over before its send has settled lets the next input go', async () => {
  const turns = [[done()], [say('Hi'), done()], [fail('overloaded')]]
  const slowAnswer = (name: string) => (name === 'send done' ? settled() : undefined)
  const app = await appWith({ turns, checkpoint: slowAnswer }, 'one', 'two', 'three')
  // Each of the three sends is held back once more, so a single round is not enough to get through
  // them all.
  for (let ticks = 0; ticks < 5; ticks++) await settled()
  expect(app.received()).toEqual(['one', 'two', 'three'])
  expect(app.shown()).toEqual({ retry: 'three', error: 'overloaded' })
})

// The text also serves as the client id here, and that id is what makes two inputs the same.
test('the same input sent twice is one input', async () => {
  const app = await appWith({}, 'one', 'one', 'two', 'two')
  app.agent.handle.emit(done())
  await settled()
  // "one" has finished its turn by now and is still recognised. Nothing is awaited after this, so
  // the repeat has to be turned away within enqueue itself.
  app.coordinator.enqueue('s1', inputOf('one'))
  expect([app.received(), app.shown()]).toEqual([['one', 'two'], { active: 'two' }])
})

test('a stop ends the turn and pauses what waits until the user goes on', async () => {
  const app = await appWith({}, 'one', 'two')
  await app.coordinator.stop('s1')
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one'], { waiting: ['two'], paused: true }])
  // An input from the scheduler joins the queue but does not lift the pause, since only the user's
  // word does that.
  app.coordinator.enqueue('s1', inputOf('from a schedule', { origin: { kind: 'scheduler' } }))
  await settled()
  expect(app.shown()).toEqual({ waiting: ['two', 'from a schedule'], paused: true })
  // The user's message lifts the pause without jumping the queue: "two" goes first, then the
  // scheduled input, then "three".
  app.coordinator.enqueue('s1', inputOf('three'))
  await settled()
  expect([app.received(), app.shown()]).toEqual([
    ['one', 'two'],
    { active: 'two', waiting: ['from a schedule', 'three'] },
  ])
})

// Each row gives what is enqueued during the stop and what is shown afterwards. The report alone
// leaves the queue paused. Together with "two" the queue runs, in the order of arrival, whichever
// of them came first.
test.each([
  ['a report', [report], { waiting: ['a report'], paused: true }],
  ['a report before the user goes on', [report, inputOf('two')], { active: 'a report', waiting: ['two'] }],
  ['a report after the user went on', [inputOf('two'), report], { active: 'two', waiting: ['a report'] }],
])('%s that comes while a stop is under way begins no turn unless the user wants one', async (_, said, after) => {
  const app = await appWith({}, 'one')
  let comeToRest = () => {}
  // Keeps the stop open until comeToRest is called. That works only because stop calls abort
  // before its first wait; otherwise comeToRest would still be the empty function when it is
  // called.
  app.agent.handle.faults.abort = () => new Promise((resolve) => (comeToRest = resolve))
  const stopped = app.coordinator.stop('s1')
  // Only the report is enqueued as paused; "two" stands for the user going on.
  for (const input of said) app.coordinator.enqueue('s1', input, { isPaused: input === report })
  comeToRest()
  await stopped
  await settled()
  expect(app.shown()).toEqual(after)
})

test('an input stopped while its agent starts never runs, but the next one brings it along', async () => {
  let begin = () => {}
  // Holds the start of the agent open until begin is called, so the stop arrives before the input
  // could be handed over.
  const slowStart = (name: string) => (name === 'start' ? new Promise<void>((resolve) => (begin = resolve)) : undefined)
  const app = await appWith({ checkpoint: slowStart }, 'delete everything')
  await app.coordinator.stop('s1')
  begin()
  await settled()
  // Although the start completes after the stop, the input is not sent, and no error or pause
  // remains.
  expect([app.received(), app.shown()]).toEqual([[], {}])
  app.coordinator.enqueue('s1', inputOf('no, only the logs'))
  await settled()
  // The agent gets a single text: the stopped input marked as context only, then the new one as
  // what to do now. Without that mark it might carry out what the user had stopped.
  expect(app.received()).toEqual([
    expect.stringMatching(/context only[\s\S]*delete everything[\s\S]*now[\s\S]*no, only the logs$/),
  ])
  app.agent.handle.emit(done())
  await settled()
  // The stopped input has its row in the history too, and once the turn is done nothing is left to
  // bring along.
  expect(app.disk).toEqual({ rows: ['delete everything', 'no, only the logs'], queue: [] })
})

test('after a failed turn the queue waits for the user', async () => {
  const app = await appWith({}, 'one', 'two')
  app.agent.handle.emit(fail('Invalid key sk-abcdefghijkl'))
  await settled()
  // The lookahead makes sure that the key itself does not appear in the error that is shown.
  const failed = { waiting: ['two'], retry: 'one', error: expect.stringMatching(/^Invalid key (?!sk-)/) }
  expect([app.received(), app.shown()]).toEqual([['one'], failed])
  app.coordinator.retryLastError('s1')
  await settled()
  // The retry is more than the same text again: it begins by asking the agent to go on where it
  // left off, and the original text follows after a blank line.
  expect(app.received()).toEqual(['one', expect.stringMatching(/go on where you left off[\s\S]*\n\none$/)])
  app.agent.handle.emit(fail('overloaded'))
  await settled()
  // Clearing the error gives up on "one" and lets "two" go. slice(2) skips the two sends of "one",
  // which still have only one row between them.
  app.coordinator.clearError('s1')
  await settled()
  expect([app.received().slice(2), app.shown(), app.disk.rows]).toEqual([['two'], { active: 'two' }, ['one', 'two']])
})

test('dropping a repeated input leaves the message of its first turn in the history', async () => {
  const app = await appWith({}, 'one')
  app.agent.handle.failButRunOn('overloaded')
  await settled()
  app.coordinator.retryLastError('s1')
  // Nothing is awaited between the retry and the drop, because "one" must still be waiting; once
  // it is active, drop would return false.
  expect([app.shown(), app.coordinator.drop('s1', 'one')]).toEqual([{ waiting: ['one'] }, true])
  await settled()
  // The repeat is gone from the queue, but the row belongs to the first turn, which did take
  // place.
  expect([app.shown(), app.disk.rows]).toEqual([{}, ['one']])
})

/**
 * Fails at the moment the user row is written and lets the other checkpoints pass.
 */
const unwritten = (name: string) => {
  if (name === 'persist') throw new Error('disk full')
}
// Each row gives a step that fails before the agent has the input, the reason code, and the text
// of the error. The failures happen once, so the retry gets through. `once` can be used up here
// because function declarations are hoisted.
test.each<[string, AppOptions, string, RegExp]>([
  ['the agent does not start', { starts: ['no binary'] }, 'LAZY_CREATE_FAILED', /no binary/],
  ['the agent refuses the input', { turns: [{ refusal: 'not now' }] }, 'SEND_FAILED', /not now/],
  ['the user row can not be written', { checkpoint: once(unwritten) }, 'SEND_FAILED', /disk full/],
])('when %s, one error is shown and the input goes out on retry', async (_, options, reason, error) => {
  const app = await appWith(options, 'one', 'two')
  // In none of the three cases has the agent received "one", so the retry below sends it as it is,
  // without asking the agent to go on.
  expect(app.received()).toEqual([])
  expect(app.shown()).toMatchObject({ retry: 'one', error: expect.stringMatching(error) })
  expect(app.coordinator.getProjection('s1').errorReason).toBe(reason)
  app.coordinator.retryLastError('s1')
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one'], { active: 'one', waiting: ['two'] }])
})

test('the agent summarizes its context between two turns; what is sent meanwhile waits for that', async () => {
  const app = await appWith({ capabilities: { manualCompact: { supported: true } } }, 'one')
  // Asked for during the turn of "one", so it has to wait. The stop ends the turn and the waiting
  // compaction with it, hence false.
  const ended = app.coordinator.compact('s1')
  await app.coordinator.stop('s1')
  expect(await ended).toBe(false)
  app.coordinator.enqueue('s1', inputOf('again'))
  await settled()
  let finish = () => {}
  app.agent.handle.faults.compactSession = () => new Promise<void>((resolve) => (finish = resolve))
  // Asked for before "two" is enqueued, so it comes first once the turn of "again" is done.
  const compaction = app.coordinator.compact('s1')
  app.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  app.agent.handle.emit(done())
  await settled()
  // The turn is over, yet "two" is held back for as long as the compaction runs.
  expect([app.received(), app.shown()]).toEqual([['one', 'again'], { waiting: ['two'] }])
  finish()
  expect(await compaction).toBe(true)
  await settled()
  expect([app.received(), app.shown()]).toEqual([['one', 'again', 'two'], { active: 'two' }])
})

test('a stop ends the summarizing of the context, also while the agent starts for it, and is no error', async () => {
  let begin = () => {}
  const checkpoint = (name: string) => (name === 'start' ? new Promise<void>((go) => (begin = go)) : undefined)
  const app = await appWith({ checkpoint, capabilities: { manualCompact: { supported: true } } })
  const whileStarting = app.coordinator.compact('s1')
  // Lets the start reach its checkpoint; before that, begin is still the empty function.
  await settled()
  // The stop does not wait for the start, which is released only afterwards.
  await app.coordinator.stop('s1')
  begin()
  expect(await whileStarting).toBe(false)
  let interrupt = () => {}
  // Rejects with an AbortError once interrupt is called, as an aborted call does. The compaction
  // must turn that into false and show no error.
  app.agent.handle.faults.compactSession = () =>
    new Promise((_, reject) => (interrupt = () => reject(new DOMException('aborted', 'AbortError'))))
  const atWork = app.coordinator.compact('s1')
  await settled()
  await app.coordinator.stop('s1')
  interrupt()
  expect([await atWork, app.shown()]).toEqual([false, {}])
})

// Covers two ways to lose the agent: during a stop, and by itself while "two" waits. After an
// ordinary stop "two" goes out alone; here "one" is told again, since the agent that knew of it is
// gone.
test('a turn that was cut off together with its agent is told again, with the next input that the user lets go', async () => {
  const cutOff = { type: 'done', data: { status: 'cancelled', reason: 'process_exit' } } as const
  const both = expect.stringMatching(/context only[\s\S]*one[\s\S]*now[\s\S]*two$/)
  const stopped = await appWith({}, 'one')
  stopped.agent.handle.faults.abort = async () => stopped.agent.handle.emit(cutOff)
  await stopped.coordinator.stop('s1')
  stopped.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  expect(stopped.received()).toEqual(['one', both])

  const closed = await appWith({}, 'one', 'two')
  closed.agent.handle.emit(cutOff)
  await settled()
  // Nobody asked for a stop here, and still the queue pauses and shows no error. It takes the
  // user's resume to send "two".
  expect(closed.shown()).toEqual({ waiting: ['two'], paused: true })
  closed.coordinator.resume('s1')
  await settled()
  expect(closed.received()).toEqual(['one', both])
})

test('a vanished folder is named, and a new message goes on once it is back', async () => {
  const app = await appWith()
  app.folders.clear()
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  expect(app.shown()).toEqual({ retry: 'one', error: expect.stringContaining('/work') })
  expect(app.coordinator.getProjection('s1').errorReason).toBe('WORKDIR_MISSING')
  const restarted = startApp({ disk: app.disk })
  await restarted.coordinator.restoreQueues()
  // The failure is stored along with the queue, so after a restart the same error and the same
  // input for retry are shown.
  expect(restarted.shown()).toEqual(app.shown())
  for (const { folders, coordinator, received, shown } of [app, restarted]) {
    folders.add('/work')
    // A new message is enough to go on, no explicit retry is needed. "one" is sent first and "two"
    // waits behind it.
    coordinator.enqueue('s1', inputOf('two'))
    await settled()
    expect([received(), shown()]).toEqual([['one'], { active: 'one', waiting: ['two'] }])
  }
})

test('an agent that dies fails its turn once; the next one is told of what it may have forgotten', async () => {
  const app = await appWith({}, 'one')
  app.agent.handle.die()
  // The death of the agent becomes a failed turn only after some time on the fake clock.
  await app.clock.advance(2000)
  expect(app.shown()).toEqual({ retry: 'one', error: expect.stringContaining('ended before it finished') })
  app.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  const both = expect.stringMatching(/interrupted[\s\S]*one[\s\S]*now[\s\S]*two$/)
  // A second agent was started. It is told of "one" as interrupted, because the first had not
  // answered anything before it died.
  expect([app.agent.handles.length, app.received(), app.shown()]).toEqual([2, ['one', both], { active: 'two' }])

  // The whole app is gone before the second agent has written anything down.
  const restarted = startApp({ disk: app.disk })
  await restarted.coordinator.restoreQueues()
  await settled()
  // Nothing is sent or shown by itself after the restart; the two inputs are only kept until the
  // next one comes.
  expect([restarted.received(), restarted.shown()]).toEqual([[], {}])
  restarted.coordinator.enqueue('s1', inputOf('three'))
  await settled()
  // The second agent had not answered either, so both earlier inputs are told again, oldest first.
  expect(restarted.received()).toEqual([expect.stringMatching(/one[\s\S]*two[\s\S]*now[\s\S]*three$/)])
})

test('what the agent had begun to answer is in its own record, whatever ends it or the app', async () => {
  const app = await appWith({}, 'one')
  app.agent.handle.emit(say('Let me see'))
  await settled()
  // With the first words of the answer, the input leaves the stored queue: from here on the
  // agent's own record has it.
  expect(app.disk.queue).toEqual([])
  app.agent.handle.die()
  await settled()
  app.coordinator.enqueue('s1', inputOf('continue'))
  await settled()
  // "continue" goes out bare, in contrast to the test above, where the agent died without a word
  // and "one" was told again.
  expect(app.received()).toEqual(['one', 'continue'])
})

test('an input waits for a turn that the agent began by itself, and for one whose end was never reported', async () => {
  const app = await appWith({ turns: [[done()]] }, 'one')
  app.agent.handle.emit(say('A background task is done'))
  await settled()
  app.coordinator.enqueue('s1', inputOf('two'))
  // Time alone does not release "two" while the agent is at work on a turn of its own.
  await app.clock.advance(2000)
  expect([app.received(), app.shown()]).toEqual([['one'], { waiting: ['two'] }])
  app.agent.handle.emit(done())
  await settled()
  expect(app.received()).toEqual(['one', 'two'])

  app.coordinator.enqueue('s1', inputOf('three'))
  // Swallows the report that the turn of "two" has ended, then puts the method back. "three" must
  // still go out once the clock has moved on, or one lost report would block the queue for good.
  const { onTurnEnded } = app.coordinator
  app.coordinator.onTurnEnded = () => {}
  app.agent.handle.emit(done())
  await app.clock.advance(2000)
  app.coordinator.onTurnEnded = onTurnEnded
  expect([app.received(), app.shown()]).toEqual([['one', 'two', 'three'], { active: 'three' }])
})

test('a stored queue comes back paused; one that can not be read is tried again and never overwritten', async () => {
  // "one" is both in the history and in the queue, as when the app ended before the agent had
  // answered.
  const disk = { rows: ['one'], queue: [inputOf('one'), inputOf('two')] }
  const restarted = startApp({ disk })
  await restarted.coordinator.restoreQueues()
  await settled()
  expect([restarted.received(), restarted.shown()]).toEqual([[], { waiting: ['one', 'two'], paused: true }])

  const unreadable = once((name) => {
    if (name === 'load') throw new Error('database locked')
  })
  const app = startApp({ disk, checkpoint: unreadable })
  app.coordinator.enqueue('s1', inputOf('three'))
  await settled()
  // The stored queue could not be loaded, so "three" waits and the two stored inputs stay
  // untouched. Writing the queue now would lose them.
  expect([app.received(), app.shown(), disk.queue.length]).toEqual([[], { waiting: ['three'] }, 2])
  app.coordinator.enqueue('s1', inputOf('four'))
  await settled()
  // The next enqueue loads it again. Stored inputs come before those enqueued since, and "one"
  // gets no second row.
  expect([app.received(), app.shown()]).toEqual([['one'], { active: 'one', waiting: ['two', 'three', 'four'] }])
  expect(disk.rows).toEqual(['one'])
})

test('hooks run in order before the agent has the input, and one that fails keeps it from the agent', async () => {
  const app = startApp()
  const steps: string[] = []
  const { hooks } = app.coordinator
  // The number is how many inputs the agent had received at that moment: 0 for "one" and 1 for
  // "two" show that the hook runs before the agent has the input.
  hooks.beforeDispatchUserTurn.set((_, { text }) => void steps.push(`before ${text} ${app.received().length}`))
  hooks.onAcceptedQueuedMessage.set((_, { text }) => {
    steps.push(`accepted ${text}`)
    // Throwing here keeps "two" from the agent. It is reported as undispatched with SEND_FAILED
    // and offered for retry with this message.
    if (text === 'two') throw new Error('no longer wanted')
  })
  hooks.onUndispatchedUserTurn.set((_, { text }, reason) => void steps.push(`undispatched ${text} ${reason}`))
  app.coordinator.enqueue('s1', inputOf('one'))
  await settled()
  app.agent.handle.emit(done())
  app.coordinator.enqueue('s1', inputOf('two'))
  await settled()
  expect(steps).toEqual([
    'before one 0',
    'accepted one',
    'before two 1',
    'accepted two',
    'undispatched two SEND_FAILED',
  ])
  expect([app.received(), app.shown()]).toEqual([['one'], { retry: 'two', error: 'no longer wanted' }])
})

/** Lets the first failure of a checkpoint happen and none after it. */
function once(checkpoint: (name: string) => void): (name: string) => void {
  let hasFailed = false
  // Calls that pass don't use it up: with `unwritten`, checkpoints before "persist" go through,
  // "persist" throws once, and from then on nothing throws.
  return (name) => {
    if (hasFailed) return
    try {
      checkpoint(name)
    } catch (error) {
      hasFailed = true
      throw error
    }
  }
}

test('while the history changes inputs wait, and the agent hears nothing of those that are gone', async () => {
  const app = startApp()
  const { coordinator } = app
  coordinator.enqueue('s1', inputOf('one'))
  // Refused with false, because "one" is on its way to the agent.
  expect(await coordinator.changeHistory('s1', async () => [])).toBe(false)
  // The agent has not been asked yet: the next input would bring this one along.
  await coordinator.stop('s1')
  const changed = await coordinator.changeHistory('s1', async () => {
    coordinator.enqueue('s1', inputOf('two'))
    await settled()
    expect(app.received()).toEqual([])
    // Names the inputs that are gone from the history. "one" was stopped before the agent had it
    // and would otherwise be told along with "two"; now "two" goes out alone.
    return ['one']
  })
  await settled()
  expect([changed, app.received()]).toEqual([true, ['two']])
})
