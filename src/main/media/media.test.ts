/*
 * Runs the store, the server for pages and keepAttached against real files in a temporary folder
 * that each test gets anew. Most checks go the way of a page: a stored address becomes a shown
 * one, is taken apart into path and query, and is handed to the server. Only the codec is
 * replaced, so the picture test decides by itself what encoding yields.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { shownAddressOf, storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepAttached } from './keepAttached'
import { createMediaFiles } from './mediaStore'
import { createMediaServer } from './serveMedia'

let root: string
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-media-'))
})
afterEach(() => fs.rmSync(root, { recursive: true, force: true }))

/**
 * With latin1 \x89 stays one byte; UTF-8 would make two of it and break the PNG signature.
 */
const png = (content: string) => Buffer.from(`\x89PNG\r\n\x1a\n${content}`, 'latin1')

/** As the browser and the shell do it. */
function pageOf(files: ReturnType<typeof createMediaFiles>) {
  const serve = createMediaServer(
    files,
    (file) => !file.includes('secret'),
    async () => null,
  )
  return async (address: string, range?: string) => {
    // An address that can't be shown becomes the bare prefix and so an empty name. The host is
    // there only because URL needs a base.
    const url = new URL(shownAddressOf(address) ?? '/media/', 'http://page')
    const name = decodeURIComponent(url.pathname.slice('/media/'.length))
    const answer = await serve({ path: name, query: url.searchParams, ...(range && { range }) })
    if (!answer) return null
    const { status = 200, headers, body } = answer
    // Only streams are read. A body of bytes is reported as empty text, whatever it holds.
    return { status, headers, text: body instanceof Uint8Array ? '' : (await buffer(body)).toString('latin1') }
  }
}

test('a page gets what messages name, but nothing else', async () => {
  const files = createMediaFiles(root)
  const load = pageOf(files)
  const stored = await files.keep(png('pixels'), 'image/png')
  // The same bytes without a declared type give the same hash and extension, so the second call
  // replaces the first file and the list still holds one.
  expect(await files.keep(png('pixels'), '')).toEqual(stored)
  expect((await files.list()).files).toHaveLength(1)
  expect(storedAddressOf(stored.path)).toBe(stored.url)
  expect(await load(stored.url)).toMatchObject({
    headers: { 'content-type': 'image/png' },
    text: png('pixels').toString('latin1'),
  })
  // The declared type isn't enough: these bytes carry no PNG signature.
  await expect(files.keep(Buffer.from('pixels'), 'image/png')).rejects.toThrow('unsupported media type')

  const write = (name: string) => {
    fs.writeFileSync(path.join(root, name), name)
    return storedAddressOf(path.join(root, name))
  }
  expect(await load(write('ü &1#.JPG'))).toMatchObject({ headers: { 'content-type': 'image/jpeg' } })
  // The same file was served just before; one more slash at the front of its path is refused.
  expect(await load(storedAddressOf(`/${path.join(root, 'ü &1#.JPG')}`))).toMatchObject({ status: 403, text: '' })
  expect(await load(write('secret.png'))).toMatchObject({ status: 403, text: '' })
  // A type that isn't shown, a file that doesn't exist, and a stored address whose hash ends in an
  // exclamation mark. They get null, not the 403 of a forbidden path.
  for (const address of [write('notes.txt'), storedAddressOf('/missing.png'), stored.url.replace(/.\.png/, '!.png')]) {
    expect(await load(address), address).toBeNull()
  }
})

// An end beyond the file is cut, so bytes=5-100 of ten bytes gives 5-9, while a start at 10 lies
// outside and gives 416. A suffix of zero and a list of ranges are passed over, and the whole film
// comes with 200.
test.each([
  [undefined, 200, '0123456789', undefined],
  ['bytes=0-', 206, '0123456789', 'bytes 0-9/10'],
  ['bytes=5-100', 206, '56789', 'bytes 5-9/10'],
  ['bytes=-3', 206, '789', 'bytes 7-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['bytes=-0', 200, '0123456789', undefined],
  ['bytes=0-1,4-5', 200, '0123456789', undefined],
])('a film is served in pieces: %s', async (range, status, text, place) => {
  fs.writeFileSync(path.join(root, 'film.mp4'), '0123456789')
  const answer = await pageOf(createMediaFiles(root))(storedAddressOf(path.join(root, 'film.mp4')), range)
  expect(answer).toMatchObject({ status, text })
  expect(answer?.headers['content-range']).toBe(place)
  if (text) expect(answer?.headers['content-length']).toBe(String(text.length))
})

test.skipIf(process.platform === 'win32')('a link among the folders of the store leads nowhere', async () => {
  const elsewhere = path.join(root, 'elsewhere')
  fs.mkdirSync(elsewhere)
  // The recursive mkdir in keep follows this link without complaint, so it is the lstat of each
  // folder afterwards that has to throw, before any bytes are written.
  fs.symlinkSync(elsewhere, path.join(root, 'marnu-media'))
  await expect(createMediaFiles(root).keep(png('a'), 'image/png')).rejects.toThrow('not a folder')
})

test('an agent gets a large picture smaller, and nobody a gigantic one', async () => {
  const files = createMediaFiles(root)
  const encode = vi.fn(async () => ({ data: Buffer.from('\xff\xd8\xffsmall', 'latin1'), mediaType: 'image/jpeg' }))
  const keep = (width: number, height: number) => {
    // Width and height follow the IHDR name as big-endian numbers of four bytes each. The 100
    // zeros after them make the original 124 bytes long, more than the 8 of the encoded one, which
    // would otherwise be dropped.
    const size = Buffer.alloc(8)
    size.writeUInt32BE(width)
    size.writeUInt32BE(height, 4)
    const header = Buffer.concat([png('\0\0\0\rIHDR'), size, Buffer.alloc(100)])
    return keepAttached({ files, loadCodec: async () => ({ encode }) }, header, 'image/png')
  }
  const usual = await keep(2000, 10)
  expect(storedAddressOf(usual.path)).toBe(usual.url)
  const large = await keep(2001, 10)
  expect(large).toMatchObject({ url: expect.stringMatching(/png$/), path: expect.stringMatching(/jpg$/) })
  await expect(keep(20_000, 20_000)).rejects.toThrow('too large')
  // Only the picture of 2001 pixels reached the codec: 2000 is still within maxEdge, and the
  // gigantic one was refused before.
  expect(encode).toHaveBeenCalledOnce()
})
