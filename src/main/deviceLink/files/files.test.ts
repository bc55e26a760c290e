/*
 * Tests how two linked computers, `laptop` and `desktop`, pass files to each other, through the
 * store of a test cloud and in the last test over direct lines. Each test gets a new memory line
 * and two new computers, while one cloud serves them all, so objects left in its store would still
 * be there for the next test. Most tests ask the laptop and then compare the bytes on both disks,
 * the store and what the desktop's router was asked.
 */
import { randomBytes } from 'node:crypto'
import { appendFileSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { deviceFileChannels, deviceLinkChannels } from '@marnu/maker-shared/channels'
import { MAX_PART_BYTES } from '@marnu/maker-shared/deviceLink/linePage'
import type { PartPlace } from '@marnu/maker-shared/deviceLink/transfers'
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startCloud, type TestCloud } from '../../cloud/testing'
import { makeTestDir } from '../../foundation/testProcesses'
import { createMemoryLine, type MemoryClient } from '../testing/memoryLine'
import { type FilesComputer, startFilesComputer } from './filesComputer.testing'
import { buildLinePage, openLineShell } from './lineShell.testing'

const { deviceFiles, deviceParts } = deviceFileChannels
const { deviceLink } = deviceLinkChannels
const MIB = 1024 * 1024

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startCloud()
})
afterAll(() => cloud.close())

let line: ReturnType<typeof createMemoryLine>
let desktop: FilesComputer
let laptop: FilesComputer
let laptopClient: MemoryClient
/**
 * The laptop's answer to where a file is saved. It is read when the question comes, so a test can
 * set it after the computers have started; null means that no place was chosen.
 */
let target: string | null
beforeEach(async () => {
  target = null
  line = createMemoryLine()
  laptopClient = line.join('laptop')
  desktop = await startFilesComputer({ client: line.join('desktop'), cloud })
  laptop = await startFilesComputer({ client: laptopClient, cloud, saveTo: () => target })
})
afterEach(async () => {
  await Promise.all([laptop.stop(), desktop.stop()])
})

/**
 * Random bytes make parts that were swapped, doubled or left out show up in a comparison.
 */
function write(place: string, size: number): Buffer {
  const bytes = randomBytes(size)
  writeFileSync(place, bytes)
  return bytes
}
const save = (address: string, name = 'film') =>
  laptop.ask(deviceFiles.save, 't1', { deviceId: 'desktop', address, name })

// The sizes run from an empty file and a single byte to 13 MiB, which is 13,631,488 bytes.
test.each([0, 1, 700_000, 13 * MIB])('a file of %i bytes goes there with a message, and comes back', async (size) => {
  const own = path.join(laptop.home, 'report.pdf')
  const bytes = write(own, size)
  // The name tries to climb out of its folder and holds U+202E, a sign that turns the direction of
  // the text after it.
  const sent = { path: own, name: '../../evil\u202Efdp.pdf' }
  const [{ path: there } = { path: '' }] = await laptop.ask(deviceFiles.attach, 't1', 'desktop', [sent])
  expect(path.dirname(there)).toBe(desktop.attached)
  expect(readFileSync(there).equals(bytes)).toBe(true)

  const remote = { deviceId: 'desktop', address: fileAddress(there), name: '../..\\x/evil\u202Efdp.pdf' }
  const { path: copy } = await laptop.ask(deviceFiles.fetch, 't2', remote)
  // Both kinds of slashes, the folders before them and the direction sign are gone from the name.
  expect(path.basename(copy)).toBe('evilfdp.pdf')
  expect(readFileSync(copy).equals(bytes)).toBe(true)
  // The last progress must name the whole size as received, for an empty file too, where it is 0
  // of 0.
  const progress = laptop.told(deviceFiles.onProgress).at(-1)
  expect(progress).toEqual({ transferId: 't2', phase: 'download', received: size, total: size })
  // The store may be emptied only after the answer has come, so this is waited for.
  await vi.waitFor(() => expect(cloud.objects().size).toBe(0))
})

test('the store gets nothing that it could read', async () => {
  const film = path.join(desktop.home, 'film.mp4')
  // Nine bytes 1,048,576 times make 9,437,184 bytes, and the word comes back so often that any
  // readable stretch of some length would hold it.
  writeFileSync(film, 'a secret '.repeat(MIB))
  const seen: Buffer[] = []
  // Objects do not stay in the store, so it is looked at every millisecond while the transfer
  // runs.
  const look = setInterval(() => seen.push(...cloud.objects().values()), 1)
  target = path.join(laptop.home, 'film.mp4')
  await save(fileAddress(film))
  clearInterval(look)
  // Without this the next check would also pass if no object had been seen at all.
  expect(seen.length).toBeGreaterThan(0)
  expect(seen.some((bytes) => bytes.includes('secret'))).toBe(false)
  expect(readFileSync(target).equals(readFileSync(film))).toBe(true)
})

test('a cut line costs no more than the parts that were on their way', async () => {
  const film = path.join(desktop.home, 'film.mp4')
  const bytes = write(film, 30 * MIB)
  // The spy still calls the real `dispatch` and notes what the desktop is asked, which includes
  // more than reads.
  const read = vi.spyOn(desktop.router, 'dispatch')
  target = path.join(laptop.home, 'film.mp4')
  const saved = save(fileAddress(film))
  // Progress and requests are counted together, so the three cuts fall at different points of the
  // transfer: after more than 2, 4 and 6 of them. Each cut lasts about 50 ms.
  for (const part of [2, 4, 6]) {
    await vi.waitFor(() =>
      expect(laptop.told(deviceFiles.onProgress).length + read.mock.calls.length).toBeGreaterThan(part),
    )
    laptopClient.cut()
    await new Promise((resolve) => setTimeout(resolve, 50))
    laptopClient.mend()
  }
  await saved
  expect(readFileSync(target).equals(bytes)).toBe(true)
  const parts = read.mock.calls.filter(([, channel]) => channel === deviceParts.read.name)
  // The count is exactly the size divided by the size of a part, so in spite of three cuts no part
  // was asked for twice at the desktop's router.
  expect(parts).toHaveLength((30 * MIB) / MAX_PART_BYTES)
})

test.each(['cancelled', 'shut out', 'changed'])('nothing stays of a file that was %s on its way', async (end) => {
  const own = path.join(laptop.home, 'film.mp4')
  write(own, 30 * MIB)
  // A small file goes ahead of the film, so the test also covers one that may have arrived whole
  // before the transfer ends.
  const note = { path: path.join(laptop.home, 'note.txt'), name: 'note.txt' }
  write(note.path, 10)
  const begun = new Promise<void>((resolve) => {
    const dispatch = desktop.router.dispatch
    desktop.router.dispatch = (caller, channel, args) => {
      // The note has 10 bytes, so its own part does not count; only a part of the film is longer
      // and shows that the film is on its way.
      if (channel === deviceParts.write.name && (args[0] as PartPlace).length > 10) resolve()
      return dispatch(caller, channel, args)
    }
  })
  const attached = laptop.ask(deviceFiles.attach, 't1', 'desktop', [note, { path: own, name: 'film.mp4' }])
  // The expectation is set up before the transfer is broken off, so the rejection has a handler
  // when it comes.
  const refused = expect(attached).rejects.toThrow(
    { cancelled: 'MUTATION_CANCELLED', 'shut out': 'ACCESS_REVOKED', changed: 'SOURCE_CHANGED' }[end],
  )
  await begun
  if (end === 'cancelled') await laptop.ask(deviceFiles.cancel, 't1')
  else if (end === 'shut out') await desktop.ask(deviceLink.revokeController, 'laptop')
  else appendFileSync(own, 'more')
  await refused
  // `leftovers` also counts files in the attached folder, so the note must be gone as well as the
  // film.
  await vi.waitFor(() => expect([desktop.leftovers().length, cloud.objects().size]).toEqual([0, 0]))
})

test('a file that changes there while it is read does not arrive as a whole', async () => {
  const film = path.join(desktop.home, 'film.mp4')
  write(film, 30 * MIB)
  target = path.join(laptop.home, 'saved.mp4')
  // A failed save must leave the file that already stands at the target as it was.
  writeFileSync(target, 'what stood there')
  const saved = save(fileAddress(film))
  const refused = expect(saved).rejects.toThrow('[SOURCE_CHANGED]')
  // An object in the store shows that reading has begun, so the change falls into the middle of
  // the transfer.
  await vi.waitFor(() => expect(cloud.objects().size).toBeGreaterThan(0))
  appendFileSync(film, 'more')
  await refused
  expect(readFileSync(target, 'utf8')).toBe('what stood there')
  expect(laptop.leftovers()).toEqual([])
})

test('nobody gets what the windows of the other computer may not see, or what another device has open', async () => {
  const secret = path.join(desktop.secrets, 'key')
  write(secret, 10)
  // The link lies in an allowed folder but leads to a forbidden one, and where it leads is what
  // counts.
  symlinkSync(secret, path.join(desktop.home, 'harmless.txt'))
  target = path.join(laptop.home, 'got')
  for (const place of [secret, path.join(desktop.home, 'harmless.txt'), '/etc/shadow', '/dev/zero', '//host/share/a']) {
    await expect(save(fileAddress(place))).rejects.toThrow('[PERMISSION_DENIED]')
  }
  // A missing file is told apart from a forbidden one, and an address that is no file's is refused
  // as a wrong argument.
  await expect(save(fileAddress(path.join(desktop.home, 'none')))).rejects.toThrow('[NOT_FOUND]')
  await expect(save('https://example.com/a.png')).rejects.toThrow('[INVALID_PARAMS]')

  const open = path.join(desktop.home, 'open.txt')
  write(open, 10)
  const device = (deviceId: string) => ({ kind: 'device', deviceId }) as const
  // Goes to the router directly in the name of a device. The async function turns an error thrown
  // at once into a rejection, which `rejects` needs.
  const ask = (deviceId: string, name: string, ...args: unknown[]) =>
    (async () => desktop.router.dispatch(device(deviceId), name, args))()
  await ask('laptop', deviceParts.open.name, 'ticket', fileAddress(open))
  const place = { ticket: 'ticket', offset: 0, length: 10 }
  // A ticket holds only for the device that opened it; for the phone the same ticket does not
  // exist.
  await expect(ask('phone', deviceParts.read.name, place, { by: 'request' })).rejects.toThrow('[NOT_FOUND]')
  expect(await ask('laptop', deviceParts.read.name, place, { by: 'request' })).toMatchObject({ by: 'request' })
  // The file has 10 bytes: a length of 11 from offset 0 reaches past its end, -1 lies before its
  // start, and 5,000,000 is far too long.
  for (const odd of [
    { ...place, length: 11 },
    { ...place, offset: -1 },
    { ...place, length: 5e6 },
  ]) {
    await expect(ask('laptop', deviceParts.read.name, odd, { by: 'store' })).rejects.toThrow('[INVALID_PARAMS]')
  }
})

test('a film is shown from any place without being fetched as a whole', async () => {
  const film = path.join(desktop.home, 'film.mp4')
  const bytes = write(film, 20 * MIB)
  const { media } = laptop.deviceFiles
  const origin = { kind: 'device', deviceId: 'desktop' } as const
  // The film has 20 MiB and the limit is 1 MiB, so a key for streaming is expected instead of the
  // content.
  const opened = await media.readRemoteDeviceFile(origin, fileAddress(film), { maxPeerBytes: MIB })
  // If the key is missing, this text takes its place and the checks below fail.
  const { key = 'it was read as a whole' } = opened
  expect(opened.mimeType).toBe('video/mp4')
  // Both ends of a byte range are included, so this asks for 1,500,001 bytes. `subarray` leaves
  // its end out, hence the 1 more in the comparison.
  const answer = await media.openMediaStream(key, `bytes=${15 * MIB}-${15 * MIB + 1_500_000}`, undefined)
  expect(answer.status).toBe(206)
  const part = await buffer(answer.body as unknown as AsyncIterable<Uint8Array>)
  expect(part.equals(bytes.subarray(15 * MIB, 15 * MIB + 1_500_001))).toBe(true)
  const page = path.join(desktop.home, 'page.html')
  write(page, 10)
  // The page is refused although its 10 bytes are far below the limit.
  await expect(media.readRemoteDeviceFile(origin, fileAddress(page), { maxPeerBytes: MIB })).rejects.toThrow()
})

test('large files go from computer to computer, past the store', { timeout: 120_000 }, async () => {
  const script = await buildLinePage(makeTestDir())
  const [one, other] = await Promise.all([openLineShell(makeTestDir()), openLineShell(makeTestDir())])
  const joined = createMemoryLine()
  const start = (name: string, { shell }: typeof one) =>
    startFilesComputer({ client: joined.join(name), cloud, line: { shell: shell as never, script } })
  const [here, there] = await Promise.all([start('here', one), start('there', other)])
  // Requests of earlier tests are in this count too, so only the difference tells whether the
  // store was used.
  const uploads = cloud.count('/api/device-link/objects')
  const own = path.join(here.home, 'film.bin')
  const bytes = write(own, 10 * MIB)
  const [sent] = await here.ask(deviceFiles.attach, 't1', 'there', [{ path: own, name: 'film.bin' }])
  const arrived = sent?.path ?? ''
  expect(readFileSync(arrived).equals(bytes)).toBe(true)
  const remote = { deviceId: 'there', address: fileAddress(arrived), name: 'film.bin' }
  const back = await here.ask(deviceFiles.fetch, 't2', remote)
  expect(readFileSync(back.path).equals(bytes)).toBe(true)
  expect(cloud.count('/api/device-link/objects')).toBe(uploads)
  await Promise.all([here.stop(), there.stop()])
  await Promise.all([one.close(), other.close()])
})
