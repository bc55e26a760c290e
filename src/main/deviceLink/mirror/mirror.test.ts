/*
 * Runs two computers over an in-memory line and checks what the laptop keeps of the desktop's
 * sessions and conversations. The desktop answers from `sessions` and `messages`, which a test may
 * replace, or pushes news; the laptop's requests and subscriptions fill its copy. `seen` and
 * `said` read that copy back through the laptop. To prove that something really lies on disk, a
 * test ends the laptop and starts another one on the same owner folder, or searches the files
 * themselves.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { deviceLinkChannels, sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type LinkedComputer, startLinkedComputer } from '../testing/linkedComputer'
import { createMemoryLine } from '../testing/memoryLine'
import { MIRROR_FOLDER, removeMirror, removeMirrorRests } from './mirrorFiles'

const { deviceLink } = deviceLinkChannels
const { localDb } = sessionChannels

/**
 * Times are compared as text, so `10 + minute` keeps them at two digits for minutes 0 to 89: 2
 * gives `T00:12`, which sorts after the `T00:11` of 1.
 */
const session = (id: string, minute: number, more: Partial<SessionRow> = {}) =>
  ({
    ...{ id, title: id, status: 'active', source: 'desktop', updatedAt: `2027-01-01T00:${10 + minute}` },
    ...more,
  }) as SessionRow
const message = (clientId: string, second: number, content = clientId): SessionMessage => ({
  ...{ clientId, content, role: 'assistant', createdAt: `2027-01-01T00:00:${10 + second}` },
})

let owners: string
let line: ReturnType<typeof createMemoryLine>
let desktop: LinkedComputer
let laptop: LinkedComputer
let sessions: SessionRow[]
let messages: SessionMessage[]

const ownerDir = () => path.join(owners, 'ada')
/**
 * A page with fewer rows than `limit` reaches to the end of the list, so `takeListPage` drops the
 * known sessions that are missing from it.
 */
const listing = { limit: 100, status: 'active' } as const
const newest = { limit: 100, cutsResults: true }
const ask = ({ name }: { readonly name: string }, ...args: readonly unknown[]) =>
  laptop.ask(deviceLink.invoke, 'desktop', name, args)
/**
 * One inner list for each device, so a device that is forgotten gives `[]`, not `[[]]`.
 */
const seen = async () => (await laptop.ask(deviceLink.getState)).seen.map((one) => one.sessions.map((s) => s.id))
/**
 * `undefined` means that there is no copy at all, which is not the same as a copy without
 * messages.
 */
const said = async (id: string) =>
  (await laptop.ask(deviceLink.mirror.getMessages, 'desktop', id))?.messages.map(({ clientId }) => clientId)

/**
 * Called again after `laptop.end()`, it finds what the last laptop wrote, as the owner folder
 * stays the same. `isThere` changes only what the directory says; it doesn't stop the desktop.
 */
function startLaptop(isThere = true): void {
  const device = { deviceId: 'desktop', name: 'Office', platform: 'linux', online: isThere, remoteControlEnabled: true }
  const askDirectory = async () => ({ devices: [device] })
  const settings = { remoteControlEnabled: false }
  laptop = startLinkedComputer({ client: line.join('laptop'), ownerDir: ownerDir(), askDirectory, settings })
}

beforeEach(async () => {
  owners = await mkdtemp(path.join(os.tmpdir(), 'marnu-mirror-'))
  line = createMemoryLine()
  desktop = startLinkedComputer({ client: line.join('desktop') })
  sessions = [session('b', 2), session('a', 1)]
  messages = [message('m1', 1), message('m2', 2)]
  desktop.router.handle(localDb.sessions.list, () => sessions)
  desktop.router.handle(localDb.messages.list, () => ({ messages, hasMore: false, hasNewer: false }))
  startLaptop()
  await laptop.ask(deviceLink.listDevices)
  await ask(localDb.sessions.list, listing)
  // Following comes before reading, so that a message told between the two is not missed.
  await laptop.ask(deviceLink.subscribe, 'desktop', ['sessions', 'session:a'])
  await ask(localDb.messages.list, 'a', newest)
})
// The computers end before their folder goes, so that no late write meets a missing one. A test
// may have ended the desktop already, so `end` has to bear a second call.
afterEach(async () => {
  await laptop.end()
  await desktop.end()
  await rm(owners, { recursive: true, force: true })
})

test('what was seen of a computer can be read after a restart without it, with what it has told since', async () => {
  desktop.router.push(localDb.messages.onCreated, { sessionId: 'a', message: message('m3', 3) })
  desktop.router.push(localDb.messages.onDeleted, { sessionId: 'a', clientId: 'm1', clientIds: ['m1'] })
  // As text `T01` is later than the `T00:12` of b, so a moves to the front of the list.
  desktop.router.push(localDb.sessionsPush.onPatched, { sessionId: 'a', patch: { updatedAt: '2027-01-01T01' } })
  await vi.waitFor(async () => expect(await said('a')).toEqual(['m2', 'm3']))
  // The test doesn't wait out `WRITE_MS`, so ending the laptop has to bring the gathered news to
  // disk.
  await laptop.end()
  await desktop.end()
  startLaptop(false)
  expect(await seen()).toEqual([['a', 'b']])
  expect([await said('a'), await said('b')]).toEqual([['m2', 'm3'], undefined])
})

test('what happened while nobody followed a conversation leaves no hole in its copy', async () => {
  await laptop.ask(deviceLink.unsubscribe, 'desktop', ['session:a'])
  await laptop.ask(deviceLink.subscribe, 'desktop', ['session:a'])
  desktop.router.push(localDb.messages.onCreated, { sessionId: 'a', message: message('m9', 9) })
  // That nothing is added can't be polled for, so m9 gets some time to arrive. Put after m2, it
  // would hide whatever was said between unsubscribing and subscribing.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(await said('a')).toEqual(['m1', 'm2'])
})

test.each<readonly [string, () => unknown, readonly string[][]]>([
  [
    'a session that is deleted there',
    () => desktop.router.push(localDb.sessionsPush.onPatched, { sessionId: 'a', patch: { status: 'deleted' } }),
    [['b']],
  ],
  [
    'a session that was deleted while nobody listened',
    () => {
      // One row is less than the limit of 100, so the page covers the whole list and a counts as
      // deleted, though no push told of it.
      sessions = [session('b', 2)]
      return ask(localDb.sessions.list, listing)
    },
    [['b']],
  ],
  [
    'all of a device that shuts this one out',
    async () => {
      await desktop.ask(deviceLink.revokeController, 'laptop')
      await expect(ask(localDb.sessions.list, listing)).rejects.toThrow('ACCESS_REVOKED')
    },
    [],
  ],
  [
    'all of a device on which the user works no more',
    () => laptop.ask(deviceLink.setControlEnabled, 'desktop', false),
    [],
  ],
])('%s is gone here too, on disk as well', async (_, end, left) => {
  await laptop.ask(deviceLink.unsubscribe, 'desktop', ['session:a'])
  await said('a')
  // The text has to be on disk first, or its absence at the end would prove nothing.
  expect(await textsIn(ownerDir())).toContain('m2')
  await end()
  await vi.waitFor(async () => expect(await seen()).toEqual(left))
  expect(await said('a')).toBeUndefined()
  // File names are hashes of ids, so searching the contents is enough. The quotes keep the id a
  // apart from any other letter a.
  expect(await textsIn(ownerDir())).not.toMatch(/m2|"a"/)
})

test('nothing is left of an owner who has signed out, also when the app dies meanwhile', async () => {
  await laptop.end()
  const own = path.join(ownerDir(), MIRROR_FOLDER)
  // As it lies there between the two steps.
  await cp(own, `${own}.gone-1`, { recursive: true })
  // An owner without a mirror: `removeMirror` finds nothing to rename there and has to return
  // quietly.
  await mkdir(path.join(owners, 'grace'))
  await removeMirrorRests(owners)
  expect(await readdir(ownerDir())).toEqual([MIRROR_FOLDER])
  await removeMirror(ownerDir())
  await removeMirror(path.join(owners, 'grace'))
  expect(await readdir(ownerDir())).toEqual([])
  startLaptop(false)
  expect(await seen()).toEqual([])
})

test('a conversation of long messages is kept as far as there is room', async () => {
  messages = Array.from({ length: 60 }, (_, index) => message(`long${index}`, index, 'x'.repeat(20_000)))
  await ask(localDb.messages.list, 'a', newest)
  await laptop.end()
  startLaptop(false)
  // An entry takes about 20,090 bytes, so 13 of them fit into the 262,144 of `MAX_FILE_BYTES` and
  // a 14th doesn't. They are written newest first, so the oldest are left out and long59 stays the
  // last one read.
  const kept = (await said('a')) ?? []
  expect([kept.at(-1), kept.length > 9 && kept.length < 14]).toEqual(['long59', true])
})

test('a conversation that ends with a whole book is not an empty one', async () => {
  messages = [message('m1', 1), message('book', 2, 'x'.repeat(500_000))]
  await ask(localDb.messages.list, 'a', newest)
  await laptop.end()
  startLaptop(false)
  // The book alone is over the limit, but `boundedJson` always keeps its first entry, here the
  // newest message. Nothing fits after it, so m1 goes.
  expect(await said('a')).toEqual(['book'])
})

async function textsIn(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  return (await Promise.all(files.map((file) => readFile(file, 'utf8')))).join('\n')
}
