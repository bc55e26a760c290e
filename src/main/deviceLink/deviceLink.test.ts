/*
 * Runs whole computers against each other over a line in memory. Mostly the laptop works on the
 * desktop: its requests enter through its own IPC handlers, cross the line, and are answered by
 * handlers that the test puts on the desktop's router, while pushes of that router come back as
 * remote pushes. The line can be cut, lose pushes or lose a computer, to show what is repeated,
 * refused or read anew. Each test starts with a fresh line and two fresh computers.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { deviceLinkChannels, draftChannels, fileChannels, sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { MAX_CUT_RESULT_CHARS } from '@marnu/maker-shared/sessionRecords'
import { EncodedValue } from '@marnu/maker-shared/wire'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type LinkedComputer, startLinkedComputer } from './testing/linkedComputer'
import { createMemoryLine } from './testing/memoryLine'

const { deviceLink } = deviceLinkChannels
const { maker, localDb } = sessionChannels

let line: ReturnType<typeof createMemoryLine>
let desktop: LinkedComputer
let laptop: LinkedComputer
// Both join the same line. The laptop has remote control of itself switched off, and still has to
// be able to work on the desktop.
beforeEach(() => {
  line = createMemoryLine()
  desktop = startLinkedComputer({ client: line.join('desktop') })
  laptop = startLinkedComputer({ client: line.join('laptop'), settings: { remoteControlEnabled: false } })
})
afterEach(() => {
  vi.useRealTimers()
  laptop.end()
  desktop.end()
})

const invoke = ({ name }: { readonly name: string }, ...args: readonly unknown[]) =>
  laptop.ask(deviceLink.invoke, 'desktop', name, args)
const follow = (...topics: string[]) => laptop.ask(deviceLink.subscribe, 'desktop', topics)
/**
 * Lets promise callbacks that are already due run first. It needs setImmediate to stay real where
 * a test fakes timers.
 */
const settled = () => new Promise(setImmediate)

test('a request is answered as a window of the other computer is answered, bytes and errors too', async () => {
  desktop.router.handle(fileChannels.stageChatAttachment, (_, file) => ({ path: JSON.stringify(file) }))
  desktop.router.handle(localDb.messages.list, (_, ...args) => {
    const page = { messages: args, hasMore: false, hasNewer: false }
    // This answer is JSON in bytes already; the laptop still has to get the value and not the
    // bytes.
    return new EncodedValue(Buffer.from(JSON.stringify(page))) as never
  })
  desktop.router.handle(localDb.sessions.get, () => throwIpcError('NOT_FOUND', 'no such session'))
  const data = new Uint8Array([1, 2, 255])
  const { path: seen } = (await invoke(fileChannels.stageChatAttachment, { name: 'a', data })) as { path: string }
  // Index keys show that the desktop's handler got a Uint8Array: a Buffer would be written with
  // type and data, a plain array as [1,2,255].
  expect(JSON.parse(seen)).toEqual({ name: 'a', data: { 0: 1, 1: 2, 2: 255 } })
  // A record that merely has such a key must arrive unchanged, and not be taken for bytes.
  const odd = { $bytes: 'a record of the user' }
  expect(await invoke(localDb.messages.list, 's1', odd)).toMatchObject({ messages: ['s1', odd] })
  await expect(invoke(localDb.sessions.get, 's1')).rejects.toThrow('[NOT_FOUND] no such session')
  await expect(invoke(draftChannels.composerDrafts.flush)).rejects.toThrow('[DEVICE_LINK_CHANNEL_NOT_ALLOWED]')
  await expect(invoke({ name: 'of:a-newer-version' })).rejects.toThrow('[DEVICE_LINK_CHANNEL_NOT_ALLOWED]')
})

test('the devices are listed with a name each, and none is asked on which the user does not want to work', async () => {
  // The laptop of beforeEach has to leave first, as the new one joins under the same name.
  laptop.end()
  let isReached = true
  laptop = startLinkedComputer({
    client: line.join('laptop'),
    askDirectory: async () => {
      if (!isReached) throw Object.assign(new Error('no answer'), { statusCode: 0 })
      const named = { deviceId: 'desktop', name: ' Office ', selfName: 'pc-17', platform: 'linux', online: true }
      // Two of the four are shown: the first under its trimmed name, the second under the first
      // eight characters of its id, as it has no usable name. The one without an id and the one
      // that is no record are dropped.
      return { devices: [named, { deviceId: '0123456789', name: '', selfName: null }, { name: 'no id' }, 'odd'] }
    },
  })
  const shown = async () =>
    (await laptop.ask(deviceLink.listDevices)).devices.map(({ name, controlEnabled }) => [name, controlEnabled])
  expect(await shown()).toEqual([
    ['Office', true],
    ['01234567', true],
  ])
  await laptop.ask(deviceLink.setControlEnabled, 'desktop', false)
  expect(await shown()).toContainEqual(['Office', false])
  // assertMayControl refuses this before a link is opened.
  await expect(invoke(maker.listActive)).rejects.toThrow('[DEVICE_LINK_CONTROL_DISABLED]')
  isReached = false
  await expect(shown()).rejects.toThrow('[DEVICE_LINK_UNAVAILABLE]')
})

test('a request over a line that was cut runs once', async () => {
  const send = vi.fn(async () => ({ accepted: true, clientId: 'one', queued: false }) as const)
  desktop.router.handle(maker.send, send)
  laptop.client.cut()
  const answer = invoke(maker.send, 's1', {})
  // Gives the request time to meet the cut line before that is mended.
  await settled()
  laptop.client.mend()
  expect(await answer).toMatchObject({ accepted: true })
  expect(send).toHaveBeenCalledOnce()
})

test('a stop is heard while a long request runs, also when no other one is taken any more', async () => {
  desktop.router.handle(maker.compact, () => new Promise(() => {}))
  desktop.router.handle(maker.stopTurn, () => ({ sessionId: 's1' }) as never)
  // Opens the link beforehand, so that the flood doesn't have to wait for it.
  await invoke(maker.stopTurn, 's1')
  // None of these ends by itself. Their later failures are caught here, or they would count as
  // unhandled rejections.
  for (let count = 0; count < 100; count++) void invoke(maker.compact, 's1').catch(() => {})
  await settled()
  await expect(invoke(maker.compact, 's1')).rejects.toThrow('[DEVICE_LINK_BUSY]')
  expect(await invoke(maker.stopTurn, 's1')).toEqual({ sessionId: 's1' })
})

test.each([
  ['shut out', () => desktop.ask(deviceLink.revokeController, 'laptop'), 'ACCESS_REVOKED'],
  ['switched off', () => desktop.ask(deviceLink.setRemoteControlEnabled, false), 'REMOTE_DISABLED'],
])('a device that is %s hears and runs nothing more, in the middle of a request too', async (_, end, code) => {
  let answer = (_: never) => {}
  let load = () => {}
  const begun = vi.fn()
  desktop.router.handle(maker.compact, () => new Promise((resolve) => (answer = resolve)))
  // The executor runs at once, so load is the real resolver before anything can call it.
  const loaded = new Promise<void>((resolve) => (load = resolve))
  // The handler of rename comes only after load: that request is still waiting for it when access
  // ends.
  desktop.router.serveLater({ rename: localDb.sessions.rename }, async () => {
    await loaded
    desktop.router.handle(localDb.sessions.rename, begun)
  })
  await follow('sessions')
  // The expectations are attached before access ends, so that no rejection goes unhandled. The
  // code is matched as part of the longer DEVICE_LINK_ code.
  const refused = [invoke(maker.compact, 's1'), invoke(localDb.sessions.rename, 's1', 'later')].map((request) =>
    expect(request).rejects.toThrow(code),
  )
  await settled()
  await end()
  // Both come after the end on purpose: a late answer must not get through, and a handler that is
  // there late must not be run.
  answer({} as never)
  load()
  await Promise.all(refused)
  desktop.router.push(localDb.sessionsPush.onPatched, { sessionId: 's1', patch: { title: 'secret' } })
  await settled()
  expect(begun).not.toHaveBeenCalled()
  expect(laptop.told(deviceLink.onRemotePush)).toEqual([])
  await expect(invoke(maker.compact, 's1')).rejects.toThrow(code)
})

test('what acts here from a device that is shut out ends; the user can still work there', async () => {
  desktop.router.handle(maker.compact, () => new Promise(() => {}))
  desktop.router.handle(maker.listActive, () => [])
  await follow('sessions')
  const { reach } = laptop.link
  const request = { channel: maker.compact.name, args: ['s1'] }
  // reach gives the client itself, so a refusal comes back as an answer with ok false. The invoke
  // of the pages would throw it.
  const acting = (await reach('desktop')).invoke('desktop', request)
  await settled()
  await laptop.ask(deviceLink.revokeController, 'desktop')
  expect(await acting).toMatchObject({ ok: false })
  // reach looks at who is shut out here as well; invoke looks only at whether the user has
  // switched off working there, so the next request still passes.
  await expect(reach('desktop')).rejects.toThrow('[DEVICE_LINK_ACCESS_REVOKED]')
  expect(await invoke(maker.listActive)).toEqual([])
  desktop.router.push(localDb.sessionsPush.onPatched, { sessionId: 's1', patch: { title: 'new' } })
  await settled()
  // The push arrives because the topics are asked for again after the link was closed.
  expect(laptop.told(deviceLink.onRemotePush)).toHaveLength(1)
})

test('a device hears what it follows, and what was lost meanwhile has to be read anew', async () => {
  // Only setTimeout is faked; settled needs the real setImmediate.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const say = (sessionId: string, title: string) =>
    desktop.router.push(localDb.sessionsPush.onPatched, { sessionId, patch: { title } })
  const heard = () => laptop.told(deviceLink.onRemotePush).map(({ payload }) => payload)
  await follow('session:s1')
  say('s1', 'one')
  // Neither this nor the draft below may arrive: the one is of a session that isn't followed, the
  // other of a channel that stays on its computer.
  say('s2', 'of another session')
  desktop.router.push(draftChannels.composerDrafts.onSaved, { key: 's1', text: 'unsent', windowId: 1 })
  await settled()
  expect(heard()).toEqual([{ sessionId: 's1', patch: { title: 'one' } }])

  desktop.client.takesPushes = false
  say('s1', 'lost')
  desktop.client.takesPushes = true
  // It arrives after a gap, so it is held back too. Once the second has passed, the laptop is told
  // to read anew, and pushes go through again.
  say('s1', 'makes no sense without the one before')
  await vi.advanceTimersByTimeAsync(1000)
  say('s1', 'two')
  await settled()
  expect(laptop.told(deviceLink.onReadAnew)).toEqual([{ deviceId: 'desktop', topics: ['session:s1'] }])
  expect(heard().slice(1)).toEqual([{ sessionId: 's1', patch: { title: 'two' } }])

  // The app of the other computer begins anew, and knows of nobody.
  desktop.end()
  // Resolves although nobody is there: the failed request is caught, and the wish stays. Both
  // topics then count as missed, so both are named once the desktop is back.
  await follow('sessions')
  desktop = startLinkedComputer({ client: line.join('desktop') })
  await vi.waitFor(() => expect(laptop.told(deviceLink.onReadAnew).at(-1)?.topics).toEqual(['session:s1', 'sessions']))
  say('s3', 'three')
  await settled()
  expect(heard().at(-1)).toEqual({ sessionId: 's3', patch: { title: 'three' } })

  await laptop.ask(deviceLink.unsubscribe, 'desktop', ['sessions'])
  await settled()
  say('s3', 'nobody listens')
  await settled()
  // Still one, two and three.
  expect(heard()).toHaveLength(3)
})

test('a long result of a tool leaves with its beginning only, which says how much there is', async () => {
  await follow('session:s1')
  const text = 'x'.repeat(10_000)
  const event = { type: 'tool_result_full', source: 'codex', data: { toolUseId: 'call', fullText: text } } as const
  const message = { clientId: 'm1', role: 'tool_result', content: text, createdAt: '2027-01-01' }
  desktop.router.push(maker.onEvent, { sessionId: 's1', event, persistId: 'm1' })
  desktop.router.push(localDb.messages.onCreated, { sessionId: 's1', message })
  // The same text from the assistant is no result of a tool, and has to arrive whole.
  desktop.router.push(localDb.messages.onCreated, { sessionId: 's1', message: { ...message, role: 'assistant' } })
  await settled()
  const cut = text.slice(0, MAX_CUT_RESULT_CHARS)
  expect(laptop.told(deviceLink.onRemotePush).map(({ payload }) => payload)).toMatchObject([
    { event: { data: { fullText: cut } } },
    { message: { content: cut, fullLength: text.length } },
    { message: { content: text } },
  ])
})

test('the user hears once of each device that works here for the first time, and can shut it out there', async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'marnu-link-'))
  const boxes: string[] = []
  let choice = 0
  const begin = () =>
    startLinkedComputer({
      client: line.join('desktop'),
      knownDevicesFile: path.join(folder, 'known.json'),
      answerBox: async ({ message }) => {
        boxes.push(message)
        return choice
      },
    })
  try {
    // Both starts share the file of known devices, so the second one must not ask again.
    for (const _ of ['first start', 'second start']) {
      desktop.end()
      desktop = begin()
      await follow('sessions')
      await settled()
    }
    expect(boxes).toEqual([expect.stringContaining('Laptop')])
    // The second button shuts the device out; with 0 the laptop was let in.
    choice = 1
    const phone = startLinkedComputer({ client: line.join('phone') })
    await phone.ask(deviceLink.subscribe, 'desktop', ['sessions'])
    await settled()
    expect((await desktop.ask(deviceLink.getState)).revokedControllers).toEqual(['phone'])
    phone.end()
  } finally {
    await rm(folder, { recursive: true })
  }
})

test('a phone that was shut out reads no title of a session', async () => {
  const devices = ['phone', 'desktop'].map((deviceId) => ({
    deviceId,
    platform: deviceId === 'phone' ? 'ios' : 'linux',
  }))
  const client = line.join('tower')
  const notify = vi.spyOn(client, 'notify')
  const tower = startLinkedComputer({ client, askDirectory: async () => ({ devices }) })
  // With the desktop shut out, the phone still reads the title. Once the phone is shut out too, it
  // is notified all the same, but with a title that tells nothing of the session.
  for (const shutOut of ['desktop', 'phone']) {
    await tower.ask(deviceLink.revokeController, shutOut)
    await tower.link.tellPhones([{ sessionId: 's1', title: 'my secret plan', body: 'Done', kind: 'done' }])
  }
  expect(notify.mock.calls.map(([{ title }]) => title)).toEqual(['my secret plan', 'Marnu'])
  tower.end()
})
