/*
 * Puts the same write and copy checks to three ways of working: a helper subprocess, this process
 * alone, and this process after a helper that couldn't start. For each test a new temporary home
 * gets a `root` to write in and an `outside` next to it. The tests after that block drive the
 * helper client by itself, with short Node scripts playing the subprocess, to pin how answers find
 * their requests and what a broken helper does to those that wait.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { Readable } from 'node:stream'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createPinnedHelper } from './pinnedHelper'
import { createPinnedWrites } from './pinnedWrites'

let home: string
const at = (...names: string[]) => path.join(home, ...names)

beforeEach(async () => {
  home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-pinned-')))
  await fs.mkdir(at('root'))
  await fs.mkdir(at('outside'))
})
afterEach(() => fs.rm(home, { recursive: true, force: true }))

/**
 * Nothing stands at this path, so the spawn fails. The third row below can pass only if that
 * failure arrives as `helper-unavailable`, the one code after which the writes go on in this
 * process.
 */
const missing = createPinnedHelper(async () => spawn(at('no-python'), { stdio: 'pipe' }))

describe.each([
  ['the helper', createPinnedWrites('on')],
  ['the process itself', createPinnedWrites('off')],
  ['the process itself without Python', createPinnedWrites('on', missing)],
])('by %s', (_, writes) => {
  // The later spread wins, so a test names only what differs from a plain write of
  // `root/a/b/file`.
  const write = (data: string, options: object = {}) =>
    writes.writeViaPinnedHelper({
      ...{ rootPath: at('root'), relativeParentPath: 'a/b', basename: 'file', input: { kind: 'buffer', data } },
      ...options,
    })

  test('files are written, replaced, and refused', async () => {
    await write('one')
    // Five characters but six bytes in UTF-8, so a mix-up of encodings or lengths on the way would
    // show.
    await write('Zwölf', { mode: 0o640 })
    expect(await fs.readFile(at('root/a/b/file'), 'utf8')).toBe('Zwölf')
    expect((await fs.stat(at('root/a/b/file'))).mode & 0o777).toBe(0o640)
    await expect(write('no', { overwrite: false })).rejects.toMatchObject({ code: 'already-exists' })
    await expect(write('no', { relativeParentPath: 'c', mkdir: false })).rejects.toMatchObject({ code: 'not-found' })
    await expect(write('no', { basename: '../file' })).rejects.toMatchObject({ code: 'invalid-path' })
    // Stands for a folder other than the real root, as if the root had been exchanged since the
    // caller looked.
    const rootIdentity = { dev: 1n, ino: 1n }
    await expect(write('no', { rootIdentity })).rejects.toMatchObject({ code: 'path-mismatch' })
    // None of the refused writes may leave a temporary or half-written file beside the target.
    expect(await fs.readdir(at('root/a/b'))).toEqual(['file'])
  })

  test('no link leads out', async () => {
    await fs.symlink('../outside', at('root/a'))
    await expect(write('no', { relativeParentPath: 'a' })).rejects.toMatchObject({
      code: expect.stringMatching(/not-file|path-alias/),
    })
    expect(await fs.readdir(at('outside'))).toEqual([])
  })

  test('a stream that is too long ends early', async () => {
    let read = 0
    const stream = Readable.from(
      (function* () {
        // `read` lives outside the generator so that the test can see how far it got. The second
        // piece makes 2000 bytes, already more than the 1500 allowed.
        for (; read < 100; read++) yield Buffer.alloc(1000)
      })(),
    )
    await expect(write('', { input: { kind: 'stream', stream }, maxBytes: 1500 })).rejects.toMatchObject({
      code: 'too-large',
    })
    // A stream may read ahead a little, so the exact count isn't fixed; anything below 100 shows
    // that the rest was never pulled.
    expect(read).toBeLessThan(100)
  })

  test('a copied file is the one that was looked at', async () => {
    // More than one piece of the copying loop in this process, which takes 1,048,576 bytes and
    // then the other 951,424.
    await fs.writeFile(at('source'), 'x'.repeat(2_000_000))
    const sourceIdentity = await fs.stat(at('source'), { bigint: true })
    const copy = (options: object = {}) =>
      writes.copyViaPinnedHelper({
        ...{ rootPath: at('root'), relativeParentPath: '', basename: 'copy', sourcePath: at('source'), sourceIdentity },
        ...options,
      })
    await copy()
    expect((await fs.stat(at('root/copy'))).size).toBe(2_000_000)
    await expect(copy({ maxBytes: 10 })).rejects.toMatchObject({ code: 'too-large' })
    await expect(copy({ sourceIdentity: { dev: 1n, ino: 1n } })).rejects.toMatchObject({ code: 'path-mismatch' })
  })
})

/** A helper that does what the script says with the requests it gets. */
function scripted(script: string) {
  let starts = 0
  const helper = createPinnedHelper(async () => {
    starts++
    return spawn(process.execPath, ['-e', script], { stdio: 'pipe' })
  })
  return { ask: () => helper.call({ operation: 'write', rootPath: '/', payload: {} }), starts: () => starts }
}

test('answers find their requests in any order', async () => {
  const { ask } = scripted(`
    const lines = require('node:readline').createInterface({ input: process.stdin })
    const ids = []
    lines.on('line', (line) => {
      ids.push(JSON.parse(line).id)
      if (ids.length === 2) for (const id of ids.reverse()) console.log(JSON.stringify({ id, ok: true, result: id }))
    })`)
  // The script waits for both requests and answers the second one first. Each result is the
  // request's own id, so answers handed out by arrival would give [2, 1].
  expect(await Promise.all([ask(), ask()])).toEqual([1, 2])
})

test.each([
  [`console.log('no JSON')`, 'pinned helper returned invalid JSON: no JSON'],
  [`console.log('[]')`, 'pinned helper returned invalid response'],
  [`process.exit(1)`, 'pinned helper exited with code 1 (?)'],
  [`console.error(' broken '); process.exit(1)`, 'broken'],
])('a helper that answers with %s fails all requests, and the next one has a new helper', async (deed, message) => {
  const { ask, starts } = scripted(`process.stdin.once('data', () => { ${deed} })`)
  const both = await Promise.allSettled([ask(), ask()])
  expect(both).toMatchObject([{ reason: { message } }, { reason: { message } }])
  await expect(ask()).rejects.toThrow(message)
  // Three requests but two starts: the first two shared one process, and the third couldn't use it
  // any more.
  expect(starts()).toBe(2)
})
