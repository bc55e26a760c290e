/*
 * Tests how addresses of remote media are read and how createRemoteMedia fetches, caches and
 * closes what they name. The function open builds it over imaginary devices that note each file
 * asked for and each stream closed, and its state lets a test change their behaviour between
 * requests. Small media come as bytes and are answered from memory; names beginning with "large"
 * come as streams.
 */
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { REMOTE_MEDIA_ROOT, remoteMediaAddress } from '@marnu/maker-shared/mediaAddress'
import { expect, test } from 'vitest'
import { createRemoteMedia } from '.'
import { parseRemoteMediaUrl } from './remoteMediaUrl'

const encode = (text: string) => Buffer.from(text).toString('base64url')
const addressOf = (origin: string, url: string) => `${REMOTE_MEDIA_ROOT}${encode(origin)}/${encode(url)}`

// An origin is either a bare device id or JSON, where ssh also needs its folder wd. Broken JSON
// isn't taken for a device id, and an empty part, a third part or another root gives null.
test.each<[url: string, origin: object | null]>([
  [addressOf('abc', 'file:///a.png'), { kind: 'device', deviceId: 'abc' }],
  [addressOf('{"k":"dev","id":"abc"}', 'a'), { kind: 'device', deviceId: 'abc' }],
  [addressOf('{"k":"ssh","id":"h","wd":"/w"}', 'a'), { kind: 'ssh', remoteHostId: 'h', workdir: '/w' }],
  [addressOf('{"k":"ssh","id":"h"}', 'a'), null],
  [addressOf('{"k":"dev"', 'a'), null],
  [addressOf('', 'a'), null],
  [addressOf('abc', ''), null],
  [`${addressOf('abc', 'a')}/b`, null],
  [`${REMOTE_MEDIA_ROOT}%/${encode('a')}`, null],
  [addressOf('abc', 'a').replace('media/', 'elsewhere/'), null],
])('where the medium of %s lies', (url, origin) => {
  expect(parseRemoteMediaUrl(url)?.origin ?? null).toEqual(origin)
})

/** Other devices, which upload what is called "large". */
test('an address from afar keeps each letter of the one there', () => {
  // In UTF-8 ö takes two bytes, 図 three and 🌱 four, so a coding that reckons with one byte per
  // letter would fail here.
  const origUrl = 'tovra-file://file?path=/arbeit/größe 🌱/図.png'
  expect(parseRemoteMediaUrl(remoteMediaAddress('pc-1', origUrl))).toEqual({
    origin: { kind: 'device', deviceId: 'pc-1' },
    origUrl,
  })
})

function open() {
  const [asked, removed, logged]: [string[], string[], unknown[]] = [[], [], []]
  const state = { isBroken: false, status: 206, clock: 0, bodies: [] as Readable[] }
  const media = createRemoteMedia({
    maxStreamEntries: 2,
    // Each look at the clock moves it on by one, so no two accesses are equally old and the order
    // of eviction is certain.
    now: () => state.clock++,
    log: { debug: (line) => void logged.push(line), warn: (line) => void logged.push(line) },
    access: () => ({
      async readRemoteDeviceFile(_origin, url) {
        asked.push(url)
        if (state.isBroken) throw new Error('the device is away')
        if (url.startsWith('large')) return { key: url, mimeType: 'video/mp4' }
        return { bytes: Buffer.from('0123456789'), mimeType: 'image/png' }
      },
      async openMediaStream(_key, range) {
        // The range comes back in a header, which shows that it was passed on; x-secret must not
        // reach the page.
        const headers = { 'content-range': `${range}/99`, 'x-secret': 'theirs' }
        return new Response('film', { status: state.status, headers })
      },
      closeMediaStream: (key) => void removed.push(key),
    }),
  })
  const load = async (url: string, range?: string) => {
    const answer = await media.serve({ url: addressOf('abc', url), range })
    if (!answer) throw new Error('no medium')
    const { status, headers, body } = answer
    // The body is read only when a test calls text, so a stream can be left open on purpose.
    const text = async () => String(await buffer(body instanceof Uint8Array ? Readable.from([body]) : body))
    return { status, headers, text }
  }
  return { asked, removed, logged, state, media, load }
}

// Ranges of ten bytes in memory. A suffix longer than the file starts at 0 and still answers 206,
// but an end beyond the file or before the start makes the range void, and the whole comes with
// 200.
test.each([
  ['bytes=2-4', 206, '234'],
  ['bytes=7-', 206, '789'],
  ['bytes=-3', 206, '789'],
  ['bytes=-99', 206, '0123456789'],
  ['bytes=0-999', 200, '0123456789'],
  ['bytes=4-2', 200, '0123456789'],
  ['bytes=-0', 200, '0123456789'],
  [undefined, 200, '0123456789'],
])('of a small medium %s answers %i', async (range, status, text) => {
  const { load, asked } = open()
  // The second request finds the promise of the first in fetching and shares its result.
  const [one, other] = await Promise.all([load('small', range), load('small', range)])
  expect([one.status, await one.text(), await other.text()]).toEqual([status, text, text])
  expect(one.headers).toMatchObject({ 'content-type': 'image/png', 'content-length': String(text.length) })
  // It was fetched once.
  expect(asked).toEqual(['small'])
})

test('the oldest large media are closed there, but none that is being read', async () => {
  const { load, removed, state, asked, media } = open()
  // Its body isn't read yet, so this entry counts as in flight and can't be evicted, though it is
  // the oldest.
  const read = await load('large 1', 'bytes=0-3')
  expect(read).toMatchObject({ status: 206, headers: { 'content-range': 'bytes=0-3/99', 'content-type': 'video/mp4' } })
  expect(read.headers).not.toHaveProperty('x-secret')
  for (const name of ['large 2', 'large 3', 'large 4']) await (await load(name)).text()
  // With room for two, large 3 pushes out large 2 and large 4 pushes out large 3, since large 1 is
  // still being read.
  expect(removed).toEqual(['large 2', 'large 3'])
  expect(await read.text()).toBe('film')
  // What has ended there is opened again.
  state.status = 404
  // The 404 makes the entry forgotten, so the load after it has to ask the device a second time.
  await (await load('large 4')).text()
  state.status = 200
  await (await load('large 4')).text()
  expect(asked.filter((name) => name === 'large 4')).toHaveLength(2)
  media.dispose()
  expect(removed).toContain('large 1')
})

test('a picture that could not be fetched is asked for again by the next who wants it', async () => {
  const { load, state, media } = open()
  const url = addressOf('abc', 'small')
  state.isBroken = true
  // An ordinary error becomes 502; 404 is kept for the code NOT_FOUND. The failed promise leaves
  // fetching, so the next request starts afresh.
  expect((await load('small')).status).toBe(502)
  state.isBroken = false
  expect(await media.fetchRemoteMediaImageBytes(url)).toEqual({
    buffer: Buffer.from('0123456789'),
    mimeType: 'image/png',
  })
  // This address names no medium, so serve answers null, which the image fetch treats as a 404.
  await expect(media.fetchRemoteMediaImageBytes('marnu-remote-media://x')).rejects.toThrow('HTTP 404')
})
