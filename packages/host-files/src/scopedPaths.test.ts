/*
 * Tries the path scopes, the checked reads and the output writer on a real folder tree that is
 * made anew for each test. Next to plain entries the tree holds two links that lead out of `root`,
 * so that a path can look right by its text and still be refused on disk.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeViaSafeOutputPath } from './outputFiles'
import { readFileSafelySync, resolveLocalFileUrl } from './safeReads'
import { assertNoSymlinkTraversal, createScopedRoot, ensureDirectoryWithinAnchor } from './scopedPaths'

let home: string
const at = (...names: string[]) => path.join(home, ...names)

beforeEach(async () => {
  // The system's temporary folder can itself lie behind a link, as on macOS. From the real path
  // on, the only links are those made below.
  home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-scoped-')))
  await fs.mkdir(at('root/folder'), { recursive: true })
  await fs.writeFile(at('root/file'), 'text')
  await fs.writeFile(at('secret'), 'secret')
  // Link targets count from the folder of the link: `out` leads to `home`, and `link` to the file
  // `secret` beside `root`.
  await fs.symlink('..', at('root/out'))
  await fs.symlink('../secret', at('root/link'))
})
afterEach(() => fs.rm(home, { recursive: true, force: true }))

test('paths of a request stay within their scope', async () => {
  const scope = createScopedRoot(at('root'), { label: 'uploads' })
  const refusal = { ok: false, error: 'Invalid path: must stay within uploads' }
  expect(scope.resolve(' ', { defaultName: 'a.png' })).toEqual({ ok: true, path: at('root/a.png') })
  expect(scope.resolve('')).toEqual({ ok: false, error: 'path is required' })
  expect(scope.resolve('../secret')).toEqual(refusal)
  expect(await scope.existing(['file', at('root/folder')])).toEqual({
    ok: true,
    paths: [at('root/file'), at('root/folder')],
  })
  // One bad path refuses the whole list, though `file` is fine. The reasons differ: a folder, a
  // link, a regular file whose real path lies outside, and nothing at all.
  for (const one of ['folder', 'link', 'out/secret', 'none']) expect(await scope.files(['file', one])).toEqual(refusal)
  expect(await scope.writable('folder/new')).toMatchObject({ ok: true })
  // In turn: the parent is missing, the name is a link, the name is a folder, the parent is a
  // link.
  for (const one of ['none/new', 'link', 'folder', 'out/new']) expect(await scope.writable(one)).toEqual(refusal)
  expect(await scope.ensureDir('folder/a/b')).toEqual({ ok: true, path: at('root/folder/a/b') })
  expect(await scope.ensureDir('out/a')).toMatchObject({
    error: 'Invalid path: must not traverse symlinks within uploads',
  })
  const targetPath = at('root/file/a')
  await expect(assertNoSymlinkTraversal({ rootDir: at('root'), targetPath, scopeLabel: 'uploads' })).rejects.toThrow(
    'existing segment must be a directory',
  )
  // Neither `x` nor `y` is there, so `home` becomes the anchor and both are made.
  expect(await ensureDirectoryWithinAnchor(at('x/y'), { scopeLabel: 'uploads' })).toEqual({ ok: true, path: at('x/y') })
  expect(await ensureDirectoryWithinAnchor(at('root/link'), { scopeLabel: 'uploads' })).toMatchObject({ ok: false })
})

test('a file is read only as what it was at the first look', async () => {
  // The text has exactly 4 bytes: a size equal to the limit still passes.
  expect(String(readFileSafelySync({ filePath: at('root/file'), maxBytes: 4 }).buffer)).toBe('text')
  expect(() => readFileSafelySync({ filePath: at('root/file'), maxBytes: 0 })).toThrow(`File exceeds 0 bytes: ${home}`)
  expect(() => readFileSafelySync({ filePath: at('none') })).toThrow(expect.objectContaining({ code: 'ENOENT' }))
  expect(() => readFileSafelySync({ filePath: at('root/link') })).toThrow('Not a regular file')
  const plain = await import('node:fs')
  // The swap happens between the first look and the opening. The mock holds for one call only, so
  // the inner `openSync` opens the file for real, and the handle then belongs to what was
  // `secret`.
  const open = vi.spyOn(plain.default, 'openSync').mockImplementationOnce((file, flags) => {
    plain.renameSync(at('secret'), at('root/file'))
    return plain.openSync(file, flags)
  })
  expect(() => readFileSafelySync({ filePath: at('root/file') })).toThrow('File changed while it was read')
  open.mockRestore()
})

test.each([
  ['file:///tmp/a%20b', '/tmp/a b'],
  ['file://localhost/tmp/a', '/tmp/a'],
  ['file://server/tmp/a', /remote hosts are not allowed/],
  ['file:///tmp/a%2Fb', /cannot encode path separators/],
  ['https://a.test/', /Invalid file:\/\/ URL/],
  ['tmp', /Invalid file:\/\/ URL/],
])('%s means %s', (address, expected) => {
  // A string in the table is the path to expect, a pattern the message of the error.
  if (typeof expected === 'string') expect(resolveLocalFileUrl(address)).toBe(expected)
  else expect(() => resolveLocalFileUrl(address)).toThrow(expected)
})

test('what somebody else writes lands below the root, whole or not at all', async () => {
  const save = (place: string, options: object = {}) =>
    writeViaSafeOutputPath({
      ...{ rootDir: at('root'), path: place, ...options },
      // The answer is the name of the temporary file, which shows the first case below that it
      // already carries the final name.
      async write(temporary) {
        await fs.writeFile(temporary, 'saved')
        return path.basename(temporary)
      },
    })
  expect(await save('new/a.pdf')).toEqual({ path: at('root/new/a.pdf'), result: 'a.pdf' })
  expect((await save(at('root/file'))).path).toBe(at('root/file'))
  expect(await fs.readFile(at('root/file'), 'utf8')).toBe('saved')
  await expect(save(' ')).rejects.toMatchObject({ code: 'invalid-path', message: 'target path is required' })
  await expect(save('out/secret')).rejects.toMatchObject({ code: 'path-alias' })
  await expect(save(at('secret'))).rejects.toMatchObject({ code: 'outside-workspace' })
  // `saved` has 5 bytes, over the limit of 2. The next line makes sure that nothing was left under
  // the final name.
  await expect(save('long', { maxBytes: 2 })).rejects.toMatchObject({ code: 'too-large' })
  expect((await fs.readdir(at('root'))).includes('long')).toBe(false)
})
