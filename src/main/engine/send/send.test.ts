/*
 * Sends, changes and stops inputs mostly through a router, as a caller on a channel does, and
 * compares what the agent received with what still waits. `serve` builds a new app for a test, and
 * `settled` is awaited where asynchronous work must come to rest before the next check. Some
 * checks go deeper: the size limits use the transaction with a made-up projection, and the locks
 * are tested alone.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { type Caller, createRouter } from '../../foundation/router'
import { inputOf, startApp } from '../input/app.testing'
import { done } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { createSendLocks, createSendTransaction, endDeviceWork, registerSendRequests } from '.'
import { hasRoom } from './queueRoom'

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
const { maker } = sessionChannels

/**
 * Unless a test names another caller, requests come from a linked device, so what they send
 * carries a `sourceDevice`.
 */
function serve(options: Parameters<typeof startApp>[0] = {}, caller: Caller = { kind: 'device', deviceId: 'phone' }) {
  const app = startApp(options)
  const router = createRouter({ bridge: { onCall: () => () => {} }, windows: { all: () => [] } } as never)
  const pushed: unknown[] = []
  app.coordinator.onProjection((projection) => pushed.push(projection))
  const transaction = createSendTransaction({ ...app, logger })
  registerSendRequests({ router, transaction, ...app })
  // Being async, this turns even a synchronous throw of the dispatch into a rejection that
  // `rejects` can catch.
  const ask = async (channel: { name: string }, ...args: unknown[]) => router.dispatch(caller, channel.name, args)
  return { ...app, pushed, ask }
}

test('a page sends, drops, stops and resumes', async () => {
  const { ask, pushed, received, shown, disk } = serve()
  expect(await ask(maker.send, 's1', inputOf('one'))).toEqual({ accepted: true, clientId: 'one', queued: false })
  await settled()
  for (const text of ['two', 'three']) {
    expect(await ask(maker.send, 's1', inputOf(text))).toEqual({ accepted: true, clientId: text, queued: true })
    // Checked without waiting any further: by the time a send is answered, its input must be on
    // disk already.
    expect(disk.queue.at(-1)?.clientId).toBe(text)
  }
  expect(await ask(maker.input.drop, 's1', 'two')).toMatchObject({
    dropped: true,
    projection: { activeClientId: 'one' },
  })
  await ask(maker.stopTurn, 's1')
  await settled()
  // The stop ends "one" and pauses the queue, so "three" stays where it is until the resume below.
  // "two" was dropped and never reaches the agent.
  expect([received(), shown()]).toEqual([['one'], { waiting: ['three'], paused: true }])
  expect(pushed.at(-1)).toEqual(await ask(maker.input.getProjection, 's1'))
  expect(await ask(maker.input.resume, 's1')).toMatchObject({ projection: { activeClientId: 'three' } })
  await settled()
  expect(received()).toEqual(['one', 'three'])
})

test('a stop also counts for what was sent right before it, and for nothing after it', async () => {
  const { ask, received, shown } = serve()
  // None of the three calls waits for the one before, so only the order in which they are made can
  // decide what the stop covers.
  const steps = [
    ask(maker.send, 's1', inputOf('one')),
    ask(maker.stopTurn, 's1'),
    ask(maker.send, 's1', inputOf('two')),
  ]
  await Promise.all(steps)
  await settled()
  // The agent gets a single message that mentions the stop, then "one", and ends with "two". The
  // `s` flag lets the dots run across line breaks.
  expect(received()).toEqual([expect.stringMatching(/stopped.*one.*two$/s)])
  expect(shown()).toEqual({ active: 'two' })
})

test('what is sent while the app closes stays with its sender', async () => {
  const { ask, coordinator } = serve()
  // Deliberately not awaited yet, so that the send arrives while the coordinator is still closing.
  const closed = coordinator.dispose()
  expect(await ask(maker.send, 's1', inputOf('late'))).toMatchObject({ accepted: false, code: 'HOST_NOT_READY' })
  await closed
})

test('what only the host may say falls away; a malformed input is refused', async () => {
  const { ask, coordinator } = serve()
  await ask(maker.send, 's1', inputOf('one'))
  const { createOpts } = inputOf('two')
  // None of these keys is in the schema of incoming inputs, nor are the grants below in that of
  // the creation options. The waiting input must therefore equal the plain one plus its source.
  const forged = { origin: { kind: 'scheduler' }, autoResume: true, delivery: 'stopped' }
  const grants = { writableDirs: ['/etc'], extraDirs: ['/'], resumeSessionId: 'x', vendorOptions: { sandbox: false } }
  await ask(maker.send, 's1', { ...inputOf('two'), ...forged, createOpts: { ...createOpts, ...grants } })
  const sourceDevice = { deviceId: 'phone', platform: 'desktop' }
  expect(coordinator.getProjection('s1').pendingQueue).toEqual([{ ...inputOf('two'), sourceDevice }])
  // In turn: no object at all, an object without the required fields, and a client id that differs
  // from the one in the chat message.
  for (const malformed of [null, {}, { ...inputOf('three'), clientId: 'other' }]) {
    await expect(ask(maker.send, 's1', malformed)).rejects.toThrow(/^\[INVALID_PARAMS\]/)
  }
})

test('a guest writes as a guest, and names no file of this computer', async () => {
  const { ask, coordinator } = serve({}, { kind: 'guest', deviceId: 'eve', sessionId: 's1', memberId: 'm1' })
  // Parsing removes the path from a guest's file, and the send is then answered with `accepted:
  // false` instead of throwing.
  const files = [{ kind: 'file', path: '/etc/passwd' }] as const
  expect(await ask(maker.send, 's1', inputOf('one', { files }))).toMatchObject({ accepted: false })
  await ask(maker.send, 's1', inputOf('two'))
  await ask(maker.send, 's1', inputOf('three'))
  const authority = { speaker: 'guest', trust: 'others', reach: 'ask' }
  // Only "three" waits, because "two" has become the active input. The authority comes from the
  // caller.
  expect(coordinator.getProjection('s1').pendingQueue).toMatchObject([{ clientId: 'three', authority }])
})

test('with a device that is shut out ends what it has sent, and what the user has sent goes on', async () => {
  const { ask, coordinator, received, shown } = serve()
  for (const text of ['one', 'two']) await ask(maker.send, 's1', inputOf(text))
  coordinator.enqueue('s1', inputOf('mine'))
  // No input came from "laptop", so nothing may change.
  await endDeviceWork(coordinator, 's1', 'laptop')
  await settled()
  expect([received(), shown()]).toEqual([['one'], { active: 'one', waiting: ['two', 'mine'] }])
  // Null means all devices: "two" is dropped and the active "one" is stopped. "mine" was enqueued
  // without a device, so it stays and begins once the queue resumes.
  await endDeviceWork(coordinator, 's1', null)
  await settled()
  expect([received(), shown()]).toEqual([['one', 'mine'], { active: 'mine' }])
})

test('a full disk is named as the reason', async () => {
  const { ask } = serve({
    // The error's code makes the difference: a full disk is answered with SEND_FAILED, while the
    // plain errors in the next test give HOST_NOT_READY.
    checkpoint: (name) => {
      if (name === 'save') throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
    },
  })
  const refused = { accepted: false, code: 'SEND_FAILED', message: 'database or disk is full' }
  expect(await ask(maker.send, 's1', inputOf('one'))).toEqual(refused)
})

test.each(['load', 'save'])(
  'an input that can not be kept stays with its sender: the queue does not %s',
  async (fails) => {
    // Switched off halfway, to show that the same app accepts the same input once its storage
    // works again.
    let isBroken = true
    const app = serve({
      checkpoint: (name) => {
        if (name === fails && isBroken) throw new Error('database locked')
      },
    })
    const refused = { accepted: false, code: 'HOST_NOT_READY', message: 'database locked' }
    expect(await app.ask(maker.send, 's1', inputOf('one'))).toEqual(refused)
    await settled()
    // The refused input may remain neither in the queue nor on disk; otherwise sending it again
    // would double it.
    expect([app.shown(), app.disk.rows]).toEqual([{}, []])
    isBroken = false
    expect(await app.ask(maker.send, 's1', inputOf('one'))).toMatchObject({ accepted: true })
    expect(await app.ask(maker.send, 's1', inputOf(' \n'))).toMatchObject({ accepted: false })
    await settled()
    // From here on the session has no creation options, which a send must report as a missing
    // session.
    app.records.readCreateOptions = async () => null
    expect(await app.ask(maker.send, 's1', inputOf('two'))).toMatchObject({
      accepted: false,
      code: 'SESSION_NOT_FOUND',
    })
    await settled()
    app.agent.handle.emit(done())
    await settled()
    // With the turn over, anything left behind by the refused sends would begin now; the agent
    // must still have received only "one".
    expect([app.received(), app.shown()]).toEqual([['one'], {}])
  },
)

test('neither one message nor the whole queue grows without end', async () => {
  const { coordinator, records } = startApp()
  const long = (id: string, length: number) => inputOf(id, { text: 'x'.repeat(length) })
  // Four texts of 7 million characters make 28 million. A fifth brings 35 million, too much for
  // the queue though not for one message, while a short one still fits.
  const waiting = ['a', 'b', 'c', 'd'].map((id) => long(id, 7e6))
  // The long queue exists only in this projection, so the test need not send and store it first.
  const getProjection = (id: string) => ({ ...coordinator.getProjection(id), pendingQueue: waiting })
  const transaction = createSendTransaction({ coordinator: { ...coordinator, getProjection }, records, logger })
  const send = (input: ReturnType<typeof inputOf>) => transaction.sendToAgentAccepted('s1', input)
  expect(await send(long('endless', 9e6))).toMatchObject({ message: expect.stringContaining('too long') })
  expect(await send(long('one more', 7e6))).toMatchObject({ message: expect.stringContaining('Too many') })
  expect(await send(inputOf('short'))).toMatchObject({ accepted: true })
})

test('a waiting message takes new words for itself alone, and none that are too long', async () => {
  const { ask } = serve()
  for (const text of ['one', 'two']) await ask(maker.send, 's1', inputOf(text))
  const { text, persistedContent, chatMessage } = inputOf('new')
  const change = (words: string) =>
    ask(maker.input.updateContent, 's1', 'two', { text: words, persistedContent, chatMessage })
  // The new chat message came with the id "new", but the waiting one keeps "two".
  expect(await change(text)).toMatchObject({
    updated: true,
    projection: { pendingQueue: [{ clientId: 'two', text: 'new', chatMessage: { clientId: 'two', content: 'new' } }] },
  })
  await expect(change('x'.repeat(9e6))).rejects.toThrow('too long')
})

test('what guests let wait leaves room for the user, however it has become so long', async () => {
  const { ask, coordinator } = serve({}, { kind: 'guest', deviceId: 'eve', sessionId: 's1', memberId: 'm1' })
  for (const text of ['one', 'two', 'three']) await ask(maker.send, 's1', inputOf(text))
  const change = (clientId: string) => {
    const { persistedContent, chatMessage } = inputOf(clientId)
    // A guest's text is also copied into the chat message, so it counts more than once towards the
    // size of the queue. "two" still fits at this length; "three" no longer does beside it.
    const text = 'x'.repeat(1.5e6)
    return ask(maker.input.updateContent, 's1', clientId, { text, persistedContent, chatMessage })
  }
  expect(await change('two')).toMatchObject({ updated: true })
  await expect(change('three')).rejects.toThrow('Too much is waiting')
  expect(await ask(maker.send, 's1', inputOf('four', { text: 'x'.repeat(3e6) }))).toMatchObject({ accepted: false })
  const { pendingQueue } = coordinator.getProjection('s1')
  // The share of guests binds guests alone, so 7 million units from the user still find room.
  expect(hasRoom(pendingQueue, 7e6, false)).toBe(true)
})

test('a background task is stopped, and an agent that can not do it is named', async () => {
  const { ask } = serve()
  // Nothing has been sent yet, and the request is simply answered with ok. Once the agent runs,
  // its missing ability shows as an error.
  expect(await ask(maker.stopAgentTask, 's1', 'task')).toEqual({ ok: true })
  await ask(maker.send, 's1', inputOf('one'))
  await settled()
  await expect(ask(maker.stopAgentTask, 's1', 'task')).rejects.toThrow(/^\[UNSUPPORTED_CAPABILITY\]/)
  await expect(ask(maker.stopAgentTask, 's1', '')).rejects.toThrow('taskId required')
})

test('sends of one session run one by one; a restart waits for the running one and turns the others away', async () => {
  const { withSendToSessionLock, withSessionRestartLock } = createSendLocks()
  const steps: string[] = []
  const work = (name: string) => async () => {
    steps.push(`${name} begins`)
    await settled()
    steps.push(`${name} ends`)
  }
  // Takes the lock again while holding it. Without re-entry the inner work would wait for the
  // outer, which waits for it.
  const nested = async () => {
    await work('outer')()
    await withSendToSessionLock('s1', work('inner'))
  }
  await Promise.all([withSendToSessionLock('s1', nested), withSendToSessionLock('s1', work('second'))])
  // `splice(0)` also empties the list, so the second half starts with no steps.
  expect(steps.splice(0)).toEqual(['outer', 'inner', 'second'].flatMap((name) => [`${name} begins`, `${name} ends`]))
  // All six are called in one go. "running" has begun when the restart arrives, "waiting" is
  // thrown out of the line, and the second restart and "new" are refused on entry. "s2" has a lock
  // of its own.
  const results = await Promise.allSettled([
    withSendToSessionLock('s1', work('running')),
    withSendToSessionLock('s1', work('waiting')),
    withSessionRestartLock('s1', work('restart')),
    withSessionRestartLock('s1', work('second restart')),
    withSendToSessionLock('s1', work('new')),
    withSendToSessionLock('s2', work('elsewhere')),
  ])
  const refused = results.map((result) => result.status === 'rejected' && String(result.reason))
  const away = 'Error: Session restart is in progress'
  expect(refused).toEqual([false, away, false, away, away, false])
  // The work in "s2" runs at the same time, so its steps may fall anywhere between these and are
  // left out.
  expect(steps.filter((step) => !step.startsWith('elsewhere'))).toEqual(
    ['running', 'restart'].flatMap((name) => [`${name} begins`, `${name} ends`]),
  )
  // Would reject if the restart had left its mark on the session.
  await withSendToSessionLock('s1', work('afterwards'))
})
