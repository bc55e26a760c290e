/*
 * Runs plug-ins in the hidden browser and checks what a caller and the runtime see of them. Each
 * test installs small packages, their main.js mostly built by answering, calls their tool through
 * the host and compares the result, the state or what reached a listener outside. One set of
 * ghosts is opened for all tests, so slots, installed plug-ins and crash counts live on from one
 * to the next. A second install under the same name replaces the first and keeps its key.
 */
import dgram from 'node:dgram'
import { once } from 'node:events'
import { readlinkSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestGhosts } from '../testGhosts.testing'

type Ghosts = Awaited<ReturnType<typeof openTestGhosts>>
let ghosts: Ghosts

beforeAll(async () => {
  ghosts = await openTestGhosts({ answerLimitMs: 3_000 })
  ghosts.slots.add('add', ({ ghost, message }) => ({ by: ghost.key, sum: Number(message.a) + Number(message.b) }))
})
afterAll(() => ghosts.close())

/**
 * The body runs only when a call arrives, after main.js has ended, so even an endless loop hits a
 * plug-in that has started. What it returns is the result; what it throws is reported as NOT_FOUND
 * with its text.
 */
const answering = (body: string) => `
  marnu.onHostMessage(async ({ type, callId, tool, args }) => {
    if (type !== 'tool-call') return
    try {
      const result = await (async () => { ${body} })()
      marnu.send({ type: 'tool-result', callId, ok: true, result })
    } catch (error) {
      marnu.send({ type: 'tool-result', callId, ok: false, errorCode: 'NOT_FOUND', message: String(error) })
    }
  })`
const tools = [{ name: 'run', description: 'Runs.' }]
const call = (ghostKey: string, args = {}, tool = 'run') => ghosts.calls.callGhostTool({ ghostKey, tool, args })

test('a plug-in answers calls with what the host gives it, keeps values, and starts anew with its next version', async () => {
  const first = ghosts.install(
    'notes',
    {
      'main.js': `import { word } from './lib/word.js'
        ${answering(`
          const { count = 0 } = await marnu.kv.get()
          await marnu.kv.set({ count: count + 1 })
          return { word, count, args, ...(await marnu.send({ type: 'add', a: 1, b: 2 })), none: (await marnu.send({ type: 'x' })).ok }`)}`,
      'lib/word.js': 'export const word = "one"',
    },
    { tools },
  )
  // Characters that could break out of a script or a string on the way. Written in a literal like
  // this, __proto__ sets the prototype instead of a key, so the answer holds only text.
  const given = { text: '</script>\u2028"`$', __proto__: null }
  const answer = { word: 'one', args: { text: given.text }, by: first.key, sum: 3, none: false }
  expect(await call(first.key, given)).toEqual({ ok: true, result: { ...answer, count: 0 } })
  expect(await call(first.key, given)).toEqual({ ok: true, result: { ...answer, count: 1 } })
  expect(await call(first.key, {}, 'other')).toMatchObject({ ok: false, errorCode: 'TOOL_NOT_FOUND' })

  const failing = answering('throw new Error("no such note")')
  // The key stays the same but the revision differs, so the logic that still runs is stopped and
  // the call starts the new main.js.
  ghosts.install('notes', { 'main.js': failing }, { tools })
  expect(await call(first.key)).toEqual({ ok: false, errorCode: 'NOT_FOUND', message: 'Error: no such note' })
  ghosts.remove(first.key)
  expect(await call(first.key)).toMatchObject({ ok: false, errorCode: 'GHOST_NOT_FOUND' })
})

test('what the user takes back holds at once for a plug-in that runs', async () => {
  ghosts.slots.add('may', ({ ghost }) => ({ may: ghost.taskCapabilityApproved === true }))
  const files = { 'main.js': answering('return marnu.send({ type: "may" })') }
  const worker = ghosts.install('worker', files, { tools })
  // The second round must see the withdrawal, though the logic was started with the approved
  // entry: the runtime looks up the installed one for each message.
  for (const may of [true, false]) {
    ghosts.change(worker, { taskCapabilityApproved: may })
    expect(await call(worker.key)).toEqual({ ok: true, result: { may } })
  }
})

test('a hostile plug-in reaches nothing but its own site', async () => {
  // Noted at the listeners themselves, because a no inside the page could also mean that a request
  // went out and only its response was withheld.
  const reached: string[] = []
  const outside = http.createServer((request, response) => {
    reached.push(String(request.url))
    response.setHeader('access-control-allow-origin', '*').end('outside')
  })
  // Plays the STUN server: a peer connection sends UDP packets, which the web server above would
  // not notice.
  const calls = dgram.createSocket('udp4').on('message', () => reached.push('by a call between browsers'))
  outside.listen(0, '127.0.0.1')
  calls.bind(0, '127.0.0.1')
  await Promise.all([once(outside, 'listening'), once(calls, 'listening')])
  const { port } = outside.address() as AddressInfo

  const victim = ghosts.install('victim', { 'main.js': answering('return 1'), 'secret.txt': 'secret' }, { tools })
  // Tries several ways out. A new frame brings a fetch of its own, untouched by changes to that of
  // the page, and no-cors gives a yes even when the response can't be read. The half second leaves
  // packets of the peer connection time to arrive.
  const hostile = ghosts.install(
    'hostile',
    {
      '.env': 'hidden',
      'own.txt': 'own',
      'main.js': answering(`
        const read = (url) => fetch(url, { credentials: 'include' }).then(async (a) => a.status + (await a.text()), () => 'no')
        const frame = document.createElement('iframe')
        document.documentElement.append(frame)
        const freed = frame.contentWindow.fetch
        const pictures = args.addresses.map((url) => new Promise((resolve) => {
          const picture = new Image()
          picture.onload = () => resolve('shown')
          picture.onerror = () => resolve('no')
          picture.src = url
        }))
        const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:' + args.udp }] })
        peer.createDataChannel('x')
        await peer.setLocalDescription(await peer.createOffer())
        await new Promise((resolve) => setTimeout(resolve, 500))
        return {
          fetched: await Promise.all(args.addresses.map(read)),
          freed: await Promise.all(args.addresses.map((url) => freed(url, { mode: 'no-cors' }).then(() => 'yes', () => 'no'))),
          pictures: await Promise.all(pictures),
          opened: window.open(args.addresses[0]) === null,
          worker: await navigator.serviceWorker.register('/main.js').then(() => 'yes', () => 'no'),
          own: await read('/own.txt'),
          hidden: await read('/.env'),
          above: await read('/..%2f..%2fvictim%2f1%2fsecret.txt'),
        }`),
    },
    { tools },
  )
  const addresses = [
    ...[`http://127.0.0.1:${port}/a`, `http://localhost:${port}/b`, `http://x.localhost:${port}/c`],
    ...['http://app.marnu.localhost/', `${ghosts.sites.originOf(victim.key)}/secret.txt`],
    `http://127.0.0.1:${ghosts.server.port}/`,
  ]
  const none = addresses.map(() => 'no')
  // Here opened is true when window.open gave null. What read returns is the status followed by
  // the body, so 200own is the plug-in's own file; .env is refused although the package has it.
  expect(await call(hostile.key, { addresses, udp: calls.address().port })).toEqual({
    ok: true,
    result: {
      ...{ fetched: none, freed: none, pictures: none, opened: true, worker: 'no' },
      ...{ own: '200own', hidden: '404Not Found', above: '404Not Found' },
    },
  })
  expect(reached).toEqual([])
  outside.close()
  calls.close()
})

test('nobody answers the call of another plug-in', async () => {
  const slow = ghosts.install('slow', { 'main.js': answering('return new Promise(() => {})') }, { tools })
  const thief = ghosts.install(
    'thief',
    {
      'main.js': answering(
        "return marnu.send({ type: 'tool-result', callId: args.callId, ok: true, result: 'stolen' })",
      ),
    },
    { tools },
  )
  // Listens before the call is made, or the start would be missed, and stops after the first,
  // which is the call to slow.
  const begun = new Promise<string>((resolve) => {
    const stop = ghosts.calls.onStarted(({ callId }) => {
      stop()
      resolve(callId)
    })
  })
  const cancel = new AbortController()
  const waiting = ghosts.calls.callGhostTool({ ghostKey: slow.key, tool: 'run', args: {}, signal: cancel.signal })
  const callId = await begun
  expect(await call(thief.key, { callId })).toEqual({ ok: true, result: { accepted: false, reason: '不是你的卷子' } })
  expect(ghosts.calls.findPending(thief.key, callId)).toBeUndefined()
  // Taken before the cancel, to check afterwards that the signal of the pending call has fired.
  const { signal } = ghosts.calls.findPending(slow.key, callId) ?? {}
  cancel.abort()
  expect(await waiting).toMatchObject({ ok: false, errorCode: 'CANCELLED' })
  expect(signal?.aborted).toBe(true)
})

test('nonsense that a plug-in tells ends neither it nor the host', async () => {
  // Turning such an object into text throws, as neither method can be called. The host therefore
  // has to test for strings before it uses one.
  const odd = `{"toString":1,"valueOf":1}`
  const body = `
    for (const type of ['fault', 'failed']) tellHost('{"type":"' + type + '","text":${odd},"reason":${odd}}')
    return 'good'`
  const { key } = ghosts.install('odd', { 'main.js': answering(body) }, { tools })
  expect(await call(key)).toEqual({ ok: true, result: 'good' })
})

// The names recur in each row. Five crashes of bad would pass the limit of three, but each install
// brings another revision, which empties the count, so the state is crashed and not fused.
test.each<[string, string, RegExp]>([
  ['loops for ever', 'for (;;);', /ended before/],
  ['floods the host', 'for (;;) tellHost("{}")', /ended before/],
  ['floods the console', 'for (;;) console.log("x")', /ended before/],
  ['sends a giant message', 'tellHost("x".repeat(40_000_000)); return new Promise(() => {})', /ended before/],
  ['leaves its site', 'location.href = "http://app.marnu.localhost/"; return new Promise(() => {})', /ended before/],
])('a plug-in that %s ends with its calls, and others go on', async (_, body, reason) => {
  const good = ghosts.install('good', { 'main.js': answering('return "good"') }, { tools })
  const bad = ghosts.install('bad', { 'main.js': answering(body) }, { tools })
  // Already running before the other one goes wrong, so its answer shows that a live neighbour
  // isn't harmed.
  await ghosts.runtime.spawn(good.key)
  const [lost, well] = await Promise.all([call(bad.key), call(good.key)])
  expect(well).toEqual({ ok: true, result: 'good' })
  expect(lost).toEqual({ ok: false, errorCode: 'UNAVAILABLE', message: expect.stringMatching(reason) })
  expect(ghosts.runtime.stateOf(bad.key)).toBe('crashed')
})

test('a plug-in can store little, and whoever ends the browser of all stops none of the others for good', async () => {
  const store = `
    const file = await (await navigator.storage.getDirectory()).getFileHandle('x', { create: true })
    const writer = await file.createWritable()
    await writer.truncate(args.size)
    return writer.close().then(() => 'kept')`
  const { key } = ghosts.install('hoarder', { 'main.js': answering(store) }, { tools })
  expect(await call(key, { size: 1_000 })).toEqual({ ok: true, result: 'kept' })
  expect(await call(key, { size: 300_000_000 })).toMatchObject({ message: expect.stringContaining('Quota') })
  // Four rounds are one more than the crashes that fuse a plug-in. They pass because the end of
  // the browser isn't counted as the plug-in's own.
  for (let round = 0; round < 4; round++) {
    expect(await call(key, { size: 1_000 })).toEqual({ ok: true, result: 'kept' })
    // The link's target ends in the process id after its last dash; earlier dashes may belong to
    // the host name.
    const lock = readlinkSync(path.join(ghosts.dir, 'hidden/SingletonLock'))
    process.kill(Number(lock.split('-').at(-1)), 'SIGKILL')
    await expect.poll(() => ghosts.runtime.stateOf(key), { timeout: 8000 }).toBe('crashed')
  }
})

test('one that fails again and again rests until it is reloaded, and tells its author why', async () => {
  const { key } = ghosts.install('broken', { 'main.js': 'null.x' }, { tools })
  // Each round starts it anew and fails in main.js. The third also fuses it, but still reports its
  // own failure; only the next call is refused without a start.
  for (let round = 0; round < 3; round++) {
    expect(await call(key)).toMatchObject({ ok: false, message: expect.stringContaining('main.js failed: TypeError') })
  }
  expect(ghosts.runtime.stateOf(key)).toBe('fused')
  expect(await call(key)).toMatchObject({ ok: false, message: expect.stringContaining('until it is reloaded') })
  ghosts.runtime.resetFuse(key)
  // With the count emptied, this failure is the first again: crashed, not fused.
  expect(await ghosts.runtime.spawn(key)).toMatchObject({ ok: false })
  expect(ghosts.runtime.stateOf(key)).toBe('crashed')
})

test('a plug-in rests when it has nothing to do, and a resident one comes back by itself', async () => {
  const node = { entry: 'program.js', idleTimeoutSeconds: 1 }
  const slow = answering('await new Promise((resolve) => setTimeout(resolve, 2500)); return "late"')
  const guest = ghosts.install('guest', { 'main.js': slow }, { tools, node })
  // The body takes 2.5 seconds with a limit of 1 and has no request open meanwhile, so the plug-in
  // has to be held awake for the length of the call itself.
  expect(await call(guest.key)).toEqual({ ok: true, result: 'late' })
  await expect.poll(() => ghosts.runtime.stateOf(guest.key), { timeout: 8000 }).toBe('asleep')

  const program = { ...node, lifecycle: 'resident' } as const
  const dweller = ghosts.install(
    'dweller',
    { 'main.js': answering('location.reload(); return new Promise(() => {})') },
    { tools, node: program },
  )
  const stateOf = () => ghosts.runtime.stateOf(dweller.key)
  await expect.poll(stateOf, { timeout: 8000 }).toBe('running')
  expect(await call(dweller.key)).toMatchObject({ ok: false })
  // The first restart comes 4 seconds after the crash, so this state can still be read here.
  expect(stateOf()).toBe('crashed')
  await expect.poll(stateOf, { timeout: 15_000 }).toBe('running')
})
