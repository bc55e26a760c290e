/*
 * Puts real line clients on a test cloud and checks what reaches each app when frames are lost,
 * doubled or late, connections are cut, or the relay refuses or falls silent. Except for the last
 * test, which works on the peer table alone, each starts with join, which gives a laptop that
 * already holds a link to a desktop. A test then disturbs the relay through cloud.deviceLink and
 * judges by the settled promises and by what the devices noted in asked and pushes. Clients
 * register in started, so that they are stopped before their cloud is closed.
 */
import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { startCloud } from '../../cloud/testing'
import type { Fate } from '../../cloud/testing/deviceLink'
import { READ_ANEW_CHANNEL } from '../types'
import { MAX_PEERS } from './limits'
import { type ScriptedDevice, scriptedDevice } from './line.testing'
import { parseScopedPeer, peerKeyOf } from './peerKeys'
import { createPeers } from './peers'

/**
 * Short times, so that giving up and trying again fit into a test. A link request, for example, is
 * repeated after 40, 80, 160 and then each time 200 ms, because retryMs doubles until offlineMs
 * caps it.
 */
const FAST = {
  ...{ retryMs: 40, offlineMs: 200, silenceMs: 300, openMs: 3000, reconnectBaseMs: 10, reconnectMaxMs: 40 },
  ...{ pingMs: 200, handshakeMs: 500, congestionBaseMs: 20, congestionMaxMs: 40 },
}
const started: ScriptedDevice[] = []
// The splice empties the shared list while handing out its devices, so the next test doesn't stop
// them again. Some tests have stopped a client themselves by then, so stop has to bear a second
// call.
afterEach(() => {
  for (const { client } of started.splice(0)) client.stop()
})

/**
 * The desktop lets others in because it has an answer function; the laptop has none and refuses
 * every link to itself. So the link stands in one direction only: the laptop asks and the desktop
 * answers.
 */
async function join(
  answer: NonNullable<Parameters<typeof scriptedDevice>[2]>['answer'] = () => null,
  timing: object = {},
) {
  const cloud = await startCloud()
  // Vitest runs this after the afterEach hooks, so the clients are stopped while their relay still
  // stands.
  onTestFinished(() => cloud.close())
  const person = cloud.state.addPerson('ada@example.com')
  const add = (options: Parameters<typeof scriptedDevice>[2]) => {
    // A timing within options would replace this whole object, FAST included; single values are
    // changed through join's second parameter.
    const device = scriptedDevice(cloud, person, { timing: { ...FAST, ...timing }, ...options })
    started.push(device)
    return device
  }
  const laptop = add({ platform: 'linux' })
  const desktop = add({ platform: 'linux', answer })
  // Both must be online before the link is asked for, or openLink would also be waiting for the
  // connections.
  await Promise.all([laptop.whenOnline(), desktop.whenOnline()])
  await laptop.client.openLink(desktop.deviceId, laptop.hello)
  return { cloud, person, laptop, desktop, add }
}

/** The same numbers for the same seed. */
function seeded(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

const count = 120
const numbers = Array.from({ length: count }, (_, index) => index)

test.each([1, 2, 3, 4, 5, 6])(
  'whatever is cut, lost, doubled and late, both sides end alike: all there, once and in order (seed %i)',
  async (seed) => {
    // The loop below and fate draw from this one sequence. The seed fixes the numbers, but which
    // of them falls to a frame and which to the loop still depends on timing.
    const random = seeded(seed)
    const repeat: Parameters<typeof join>[0] = ({ args }) => args[0]
    const { cloud, desktop, add } = await join(repeat)
    const tower = add({ platform: 'linux', answer: repeat })
    await tower.whenOnline()
    // Each works on the other.
    await Promise.all([
      tower.client.openLink(desktop.deviceId, tower.hello),
      desktop.client.openLink(tower.deviceId, desktop.hello),
    ])
    // Set only after both links stand, so the first opening is undisturbed; openings after a cut
    // are not spared. Of 100 frames about 8 are dropped, 8 doubled, 10 delayed by up to 20, and 74
    // pass.
    cloud.deviceLink.fate = (): Fate => {
      const dice = random()
      if (dice < 0.08) return 'drop'
      if (dice < 0.16) return 'double'
      return dice < 0.26 ? Math.round(random() * 20) : 'pass'
    }
    const answers: Promise<unknown>[] = []
    for (const number of numbers) {
      // True for 7, 37, 67 and 97. The text has 120,000 characters but 180,000 bytes, as ä takes
      // two, and each quote grows when escaped. That is above CHUNK_BYTES (131,072), and counting
      // characters instead of bytes would show here.
      const long = number % 30 === 7 ? 'ä"'.repeat(60_000) : ''
      const request = { channel: 'add', args: [number, long] }
      answers.push(tower.client.invoke(desktop.deviceId, request, 20_000))
      answers.push(desktop.client.invoke(tower.deviceId, request, 20_000))
      desktop.client.push(tower.deviceId, 'told', number)
      // At 6 in 100 this makes about seven cuts in 120 rounds, each of one side only.
      if (random() < 0.06) cloud.deviceLink.cut(random() < 0.5 ? tower.deviceId : desktop.deviceId, random() * 40)
      if (random() < 0.5) await wait(random() * 10)
    }
    // Answers were collected in pairs, tower first, so the expected list runs 0, 0, 1, 1 up to
    // 119, 119.
    expect(await Promise.all(answers)).toEqual(numbers.flatMap((result) => Array(2).fill({ ok: true, result })))
    // Equality with the whole list rules out a gap, a second run and a changed order at once.
    for (const { asked } of [tower, desktop]) expect(asked.map(({ args }) => args[0])).toEqual(numbers)
    // Pushes have no answer to wait for, so the last ones may still be on their way when all
    // requests are settled.
    await vi.waitFor(() => expect(tower.pushes.map(({ payload }) => payload)).toEqual(numbers), 10_000)
    expect(cloud.deviceLink.frames.some(({ text }) => text.includes('access-'))).toBe(false)
  },
  30_000,
)

test('a stop arrives while long requests wait, and while the other side still works on one', async () => {
  const { cloud, laptop, desktop } = await join(({ channel }) =>
    channel === 'work' ? new Promise(() => {}) : 'stopped',
  )
  const ask = (channel: string, text = '', isUrgent = false) =>
    laptop.client.invoke(desktop.deviceId, { channel, args: [text], isUrgent })
  // Nobody awaits this request, which never gets an answer. Without the catch a later rejection
  // would be unhandled, and vitest counts that as an error of the run.
  void ask('work').catch(() => {})
  await vi.waitFor(() => expect(desktop.asked).toHaveLength(1))
  expect(await ask('stop', '', true)).toEqual({ ok: true, result: 'stopped' })

  // Now nothing long gets through.
  cloud.deviceLink.fate = (frame) => (JSON.stringify(frame).length > 50_000 ? 'drop' : 'pass')
  // Two million bytes make 4,000,000 hex characters. Four such requests come to about 16,000,000
  // bytes, just below MAX_WAITING_BYTES (16,777,216), so the fifth is the first without room.
  const long = randomBytes(2_000_000).toString('hex')
  const waiting = Array.from({ length: 4 }, () => ask('store', long))
  // With inFlight false the asker knows that nothing of it was sent, so asking again can't make it
  // run twice.
  await expect(ask('store', long)).rejects.toMatchObject({ code: 'BACKPRESSURE', inFlight: false })
  expect(await ask('stop', '', true)).toEqual({ ok: true, result: 'stopped' })
  cloud.deviceLink.fate = () => 'pass'
  await Promise.all(waiting)
  // Both stops overtook the four long requests, and the refused fifth never shows up.
  expect(desktop.asked.map(({ channel }) => channel)).toEqual(['work', 'stop', 'stop', ...Array(4).fill('store')])
})

test('what was dropped for a device that was away is named to it once it is back, and nothing of that topic comes before', async () => {
  const { cloud, laptop, desktop } = await join()
  // Returns whether the push was taken. Even numbers belong to the topic session:0, odd ones to
  // session:1.
  const tell = (number: number) =>
    desktop.client.push(laptop.deviceId, 'told', { number, text: 'x'.repeat(50_000) }, [`session:${number % 2}`])
  cloud.deviceLink.cut(laptop.deviceId, 300)
  await vi.waitFor(() => expect(laptop.client.getStatus()).toBe('connecting'))
  // The filter does the sending too: it pushes all 200 in turn and keeps the numbers that were
  // taken. MAX_WAITING_PUSH_BYTES (2,097,152) holds about 41 texts of 50,000, well within the
  // bounds of 20 and 80 checked next.
  const taken = Array.from({ length: 200 }, (_, number) => number).filter(tell)
  expect(taken.length).toBeGreaterThan(20)
  expect(taken.length).toBeLessThan(80)
  await vi.waitFor(() => expect(laptop.pushes.at(-1)?.channel).toBe(READ_ANEW_CHANNEL), 3000)
  expect(laptop.pushes.at(-1)?.payload).toEqual({ topics: expect.arrayContaining(['session:0', 'session:1']) })
  // Everything before the notice is exactly what was taken, in order. A later push of a topic with
  // a gap would have to wait until the notice is out, or the app would take its state for
  // complete.
  expect(laptop.pushes.slice(0, -1).map(({ payload }) => (payload as { number: number }).number)).toEqual(taken)
  // Once the notice has arrived, the topic session:0 takes pushes again.
  expect(tell(1000)).toBe(true)
  await vi.waitFor(() => expect(laptop.pushes.at(-1)?.payload).toMatchObject({ number: 1000 }))
})

test('a request that comes again under another number counts once, and gets the same answer again', async () => {
  let runs = 0
  const { cloud, laptop, desktop } = await join(() => ++runs)
  const ask = () => laptop.client.invoke(desktop.deviceId, { channel: 'add', args: [] })
  await ask()
  const sent = cloud.deviceLink.frames.map(({ text }) => JSON.parse(text)).findLast(({ kind }) => kind === 'invoke')
  // The copy keeps the id but has a new place in the stream, so the stream's numbering doesn't
  // sort it out as a repeat; only the memory of answered ids can.
  const header = { ...sent.payload.$stream, seq: 2 }
  // Marks where the recording stands, so that the search below can't find the first answer.
  const before = cloud.deviceLink.frames.length
  cloud.deviceLink.forge(desktop.deviceId, {
    ...sent,
    src: laptop.deviceId,
    payload: { ...sent.payload, $stream: header },
  })
  await vi.waitFor(() => {
    const again = cloud.deviceLink.frames.slice(before).find(({ text }) => text.includes('"invoke-result"'))
    expect(JSON.parse(again?.text ?? '{}')).toMatchObject({ id: sent.id, payload: { data: '{"ok":true,"result":1}' } })
  })
  // A second run would also have given 2 as the result instead of 1.
  expect(runs).toBe(1)
})

describe('an app that begins anew', () => {
  test('on the other computer: the link stands again by itself; what was on its way is told to be open, what waited arrives', async () => {
    const { laptop, desktop, add } = await join(() => new Promise(() => {}))
    const routes: boolean[] = []
    laptop.client.onRouteChange((_, isUp) => routes.push(isUp))
    const lost = laptop.client.invoke(desktop.deviceId, { channel: 'work', args: [] })
    lost.catch(() => {})
    await vi.waitFor(() => expect(desktop.asked).toHaveLength(1))
    desktop.client.stop()
    await vi.waitFor(() => expect(routes).toEqual([false]))
    // Asked while the desktop is away, so it is still unsent when the new app appears. That sets
    // it apart from the request above, which the old app had already got.
    const kept = laptop.client.invoke(desktop.deviceId, { channel: 'next', args: [] })
    // The same device id with a new client means a new stream id. By that the laptop's links
    // notice the change: they fail what had been sent with PEER_RESET and leave unsent requests in
    // the queue.
    const anew = add({ deviceId: desktop.deviceId, answer: ({ channel }) => channel })
    await expect(kept).resolves.toEqual({ ok: true, result: 'next' })
    await expect(lost).rejects.toMatchObject({ code: 'PEER_RESET', inFlight: true })
    // The request for work isn't repeated by itself, as the old app may have done it already.
    expect(anew.asked.map(({ channel }) => channel)).toEqual(['next'])
    expect(routes).toEqual([false, true])
  })

  test('here: the other computer forgets the old one, and tells the new one nothing before it asks', async () => {
    const { laptop, desktop, add } = await join()
    const closed: unknown[] = []
    desktop.client.onFrame(({ kind, payload }) => kind === 'link-close' && closed.push(payload))
    laptop.client.stop()
    const anew = add({ deviceId: laptop.deviceId })
    await anew.whenOnline()
    // The desktop still believes in the old link. The new app doesn't know it and answers with a
    // link-close that names the stream, on which the desktop drops its inbound side.
    desktop.client.push(laptop.deviceId, 'told', 1)
    await vi.waitFor(() => expect(closed).toEqual([{ reason: 'unknown-link', by: 'controller' }]))
    expect(desktop.client.push(laptop.deviceId, 'told', 2)).toBe(false)
    await anew.client.openLink(desktop.deviceId, anew.hello)
    expect(desktop.client.push(laptop.deviceId, 'told', 3)).toBe(true)
    // Neither the first push nor the refused second one turns up later on the new link.
    await vi.waitFor(() => expect(anew.pushes.map(({ payload }) => payload)).toEqual([3]))
  })
})

test('an answer outlives a long cut of the other computer, though others give up on that meanwhile', async () => {
  // Does nothing until the desktop's answer function replaces it, so it may be called only once
  // the request has arrived there.
  let finish = (_: string) => {}
  const { cloud, laptop, desktop } = await join(() => new Promise((resolve) => (finish = resolve)))
  const answer = laptop.client.invoke(desktop.deviceId, { channel: 'work', args: [] })
  await vi.waitFor(() => expect(desktop.asked).toHaveLength(1))
  cloud.deviceLink.cut(desktop.deviceId, 1000)
  await vi.waitFor(() => expect(laptop.client.isLinkReady(desktop.deviceId)).toBe(false))
  // Giving up rejects those who wait for the link, but keeps the link's state while a request is
  // open and the device hasn't been silent for longer than awayMs. That is why the answer below
  // can still come.
  await expect(laptop.client.openLink(desktop.deviceId, laptop.hello)).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
  finish('done')
  expect(await answer).toEqual({ ok: true, result: 'done' })
  expect(desktop.asked).toHaveLength(1)
}, 20_000)

test('whoever is shut out hears nothing more, and is refused when it asks again', async () => {
  const { laptop, desktop } = await join(() => new Promise(() => {}))
  const open = laptop.client.invoke(desktop.deviceId, { channel: 'work', args: [] })
  open.catch(() => {})
  await vi.waitFor(() => expect(desktop.asked).toHaveLength(1))
  desktop.client.closeLink(laptop.deviceId, 'revoked', 'inbound')
  // The inbound side is gone as soon as closeLink returns, so no waiting is needed here. The
  // laptop hears of it by a link-close from the host, whose reason becomes the message of its
  // error.
  expect(desktop.client.push(laptop.deviceId, 'told', 1)).toBe(false)
  await expect(open).rejects.toMatchObject({ code: 'LINK_NOT_OPEN', message: 'revoked' })
  expect(laptop.client.isLinkReady(desktop.deviceId)).toBe(false)
  await expect(desktop.client.openLink(laptop.deviceId, desktop.hello)).rejects.toMatchObject({
    code: 'REMOTE_DISABLED',
  })
  await expect(laptop.client.openLink('nobody', laptop.hello)).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
})

test('a token that has run out is renewed once; one that is refused all the same is asked about rarely', async () => {
  // One minute between renewals is far longer than the test, so a second renewal would be a broken
  // limit and not a matter of time.
  const { cloud, laptop } = await join(undefined, { renewalMs: 60_000 })
  cloud.state.endAccess()
  cloud.deviceLink.close(laptop.deviceId, 4401)
  await vi.waitFor(() => expect(laptop.renewals()).toBe(1))
  await laptop.whenOnline()
  const told: unknown[] = []
  laptop.client.onStatusChange(() => told.push(laptop.client.getConnectionIssue()?.kind))
  cloud.deviceLink.refuses = 4401
  cloud.deviceLink.close(laptop.deviceId, 4401)
  await vi.waitFor(() => expect(told.at(-1)).toBe('auth-failed'))
  // Long against the reconnect waits of 10 to 40 ms, so repeated refusals would have had time to
  // ask for another token.
  await wait(200)
  expect(laptop.renewals()).toBe(1)
  cloud.deviceLink.refuses = null
  laptop.client.connectNow('signed in again')
  await laptop.whenOnline()
  expect(laptop.client.getConnectionIssue()).toBeUndefined()
})

test('a relay that takes connections and says nothing is left again, and what was asked meanwhile is done later', async () => {
  const { cloud, laptop, desktop } = await join(({ args }) => args[0])
  cloud.deviceLink.isMute = true
  const answer = laptop.client.invoke(desktop.deviceId, { channel: 'add', args: [1] })
  const before = cloud.deviceLink.connections
  // At least three new connections prove that the client keeps leaving the mute relay, not just
  // once.
  await vi.waitFor(() => expect(cloud.deviceLink.connections).toBeGreaterThan(before + 2), 5000)
  expect(laptop.client.getStatus()).toBe('connecting')
  // Opening a link is given up after openMs, 3000 here, and the code is NOT_CONNECTED because the
  // client isn't online then. The request above has to outlast this.
  await expect(laptop.client.openLink('other', laptop.hello)).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  cloud.deviceLink.isMute = false
  expect(await answer).toEqual({ ok: true, result: 1 })
}, 20_000)

test('a relay in wrong hands fills no memory and holds nothing up', async () => {
  const { cloud, laptop, desktop } = await join(({ args }) => args[0])
  // Announces 7,000,000 bytes but brings only the first of 60 pieces. Setting aside the announced
  // size for 3000 senders would take 21 GB; even the pieces that do come add up to 60 MB.
  const part = { version: 1, streamId: 's', to: 't', seq: 5, segment: { index: 0, total: 60, totalBytes: 7_000_000 } }
  const before = process.memoryUsage().heapUsed
  for (let number = 0; number < 3000; number++) {
    const src = `device-${number}`
    const open = { transportStreamId: 's' }
    cloud.deviceLink.forge(desktop.deviceId, { v: 1, kind: 'link-open', id: 'i', src, payload: open })
    const payload = { $stream: part, data: 'x'.repeat(20_000) }
    cloud.deviceLink.forge(desktop.deviceId, { v: 1, kind: 'push', src, payload })
    cloud.deviceLink.forge(desktop.deviceId, '{"kind":'.repeat(3))
  }
  const began = Date.now()
  expect(await laptop.client.invoke(desktop.deviceId, { channel: 'add', args: [1] })).toEqual({ ok: true, result: 1 })
  expect(Date.now() - began).toBeLessThan(10_000)
  // Exists only when Node runs with --expose-gc. Without it the figure below also holds garbage
  // not yet collected, which the wide bound has to cover.
  globalThis.gc?.()
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(150_000_000)
})

test('a guest of another account reaches only the device that shares something with it', async () => {
  const { cloud, desktop } = await join(({ channel }) => channel)
  const eve = scriptedDevice(cloud, cloud.state.addPerson('eve@example.com'), { timing: FAST })
  started.push(eve)
  await eve.whenOnline()
  const { openLink, invoke } = eve.client
  await expect(openLink(desktop.deviceId, eve.hello)).rejects.toMatchObject({ code: 'LINK_NOT_OPEN' })
  const host = { scope: 'sharedTask', scopeId: 'task', role: 'host', deviceId: desktop.deviceId } as const
  const sources: string[] = []
  desktop.client.onFrame(({ src }) => sources.push(src))
  // The right key alone isn't enough: the relay must know the scope and its member, which the next
  // line sets up.
  await expect(openLink(peerKeyOf(host), eve.hello)).rejects.toMatchObject({ code: 'LINK_NOT_OPEN' })
  cloud.deviceLink.scopes.set('task', { hostDeviceId: desktop.deviceId, members: new Map([['m1', eve.deviceId]]) })
  await openLink(peerKeyOf(host), eve.hello)
  expect(await invoke(peerKeyOf(host), { channel: 'read', args: [] })).toEqual({ ok: true, result: 'read' })
  // The desktop sees the guest under a scoped key with its member id, never under its bare device
  // id, and the refused attempt before left no other source.
  expect([...new Set(sources)].map(parseScopedPeer)).toEqual([
    { scope: 'sharedTask', scopeId: 'task', role: 'guest', memberId: 'm1', deviceId: eve.deviceId },
  ])
})

test('people with other accounts take no room from the account’s own devices', () => {
  const peers = createPeers({ retryMs: 1, isOnline: () => true, onRoute() {} })
  const guest = (number: number) =>
    peers.getOrAdd(
      peerKeyOf({ scope: 'sharedTask', scopeId: 't', role: 'guest', memberId: 'eve', deviceId: `d${number}` }),
    )
  const piece = { streamId: '', baseSeq: 1, segment: { index: 0, total: 2, totalBytes: 16e6 } }
  for (let number = 0; number < MAX_PEERS; number++) {
    const peer = guest(number)
    // Marks the guest as linked, since peers without a link may be forgotten and would then free
    // their places.
    if (peer) peer.isInbound = true
    peer?.receive.main.accept({ ...piece, seq: 1 }, { kind: 'invoke' }, 'x'.repeat(8e6))
  }
  // Numbers 0 to 63 took the 64 places for other accounts, so the 65th guest gets none.
  expect(guest(MAX_PEERS)).toBeNull()
  const phone = peers.getOrAdd('phone')
  const whole = { streamId: '', baseSeq: 1, seq: 1 }
  // Without a segment, and with its number equal to baseSeq, the message is whole and next in
  // turn, so it comes out at once as a single one.
  expect(phone?.receive.main.accept(whole, { kind: 'invoke' }, 'x'.repeat(8e6))).toHaveLength(1)
})
