/*
 * Checks the file readers on real files in a temporary folder, with a guard that forbids its
 * "secret" subfolder. The cases sit on the edges: sizes at and just over a limit, links into the
 * forbidden folder, and things that are no regular file.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { peekFileHeader, readTextPreview, toNativePath } from './localFiles'
import { isPathAllowedAgainst } from './pathGuard'

let folder: string
const inFolder = (name: string) => path.join(folder, name)
const isAllowed = (target: string) => isPathAllowedAgainst(target, [inFolder('secret')])

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-files-'))
  fs.mkdirSync(inFolder('secret'))
  fs.writeFileSync(inFolder('secret/key'), 'private')
  // A harmless name that leads to the forbidden key; a guard that judged only the name as written
  // would let it pass.
  fs.symlinkSync(inFolder('secret/key'), inFolder('notes.md'))
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

test('a header has the bytes asked for, within bounds', async () => {
  // More than the 65,536 bytes that one header may have, so the cap shows below.
  fs.writeFileSync(inFolder('big'), Buffer.alloc(70_000, 'x'))
  const peek = (request: object) => peekFileHeader({ filePath: inFolder('big'), ...request }, isAllowed)
  expect(await peek({})).toMatchObject({ success: true, actualBytes: 8192, totalSize: 70_000 })
  expect(await peek({ bytes: 100_000 })).toMatchObject({ success: true, actualBytes: 65_536 })
  // A negative count becomes 0, which is a success without data and still tells the size.
  expect(await peek({ bytes: -1 })).toEqual({ success: true, actualBytes: 0, totalSize: 70_000 })
  expect(await peek({ bytes: 2 })).toMatchObject({ data: Buffer.from('xx').toString('base64') })
  expect(await peek({ filePath: 'big' })).toMatchObject({ success: false, error: 'Path must be absolute' })
  expect(await peek({ filePath: inFolder('notes.md') })).toEqual({
    success: false,
    error: '不允许访问该路径',
    actualBytes: 0,
    totalSize: 0,
  })
})

test('a preview is whole or says why not', async () => {
  const preview = (name: string) => readTextPreview({ filePath: inFolder(name) }, isAllowed)
  const limit = 10 * 1024 * 1024
  // Exactly 10 MiB is still shown; the one byte appended below tips it over.
  fs.writeFileSync(inFolder('exact'), Buffer.alloc(limit, 'x'))
  expect(await preview('exact')).toMatchObject({ success: true, size: limit })
  fs.appendFileSync(inFolder('exact'), 'x')
  // An oversized file reports its true size and carries no error text, unlike the other failures.
  expect(await preview('exact')).toEqual({ success: false, reason: 'oversize', size: limit + 1, limitMb: 10 })
  expect(await preview('none')).toMatchObject({ reason: 'not_found', error: 'File not found', size: 0 })
  expect(await preview('notes.md')).toMatchObject({ reason: 'forbidden', error: '不允许访问该路径' })
  expect(await readTextPreview({ filePath: 'a' }, isAllowed)).toMatchObject({ reason: 'forbidden' })
  // A request that is no object is treated like one without a path, and does not throw.
  expect(await readTextPreview(undefined, isAllowed)).toMatchObject({ reason: 'forbidden' })
})

// Opening a pipe for reading normally waits for a writer, and none ever comes here.
test.skipIf(process.platform === 'win32')('a pipe is refused instead of waited for', async () => {
  execFileSync('mkfifo', [inFolder('pipe')])
  expect(await readTextPreview({ filePath: inFolder('pipe') }, isAllowed)).toMatchObject({ reason: 'read_failed' })
})

test('paths of POSIX shells are understood on Windows', () => {
  expect(toNativePath('/c/work/a.txt', 'win32')).toBe('C:\\work\\a.txt')
  // A drive without anything after it becomes the root of that drive.
  expect(toNativePath('/mnt/d', 'win32')).toBe('D:\\')
  expect(toNativePath('/c/work', 'linux')).toBe('/c/work')
})
