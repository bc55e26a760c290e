/*
 * Checks reading, writing, appending, listing and the question whether something may be removed,
 * all on a real folder tree. Before each test a new temporary home gets a `root` with links that
 * stay inside, lead out or lead nowhere, and beside it an `outside` with a `secret`. Some tests
 * change the tree between two steps, to show that a path exchanged in the meantime leads no write
 * astray. Refusals are mostly matched by their `code`, which is what tells them apart.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import {
  assertSafeToRemove,
  openWorkspaceRoot,
  resolveBoundaryPath,
  resolveMutationTarget,
  type WorkspaceRoot,
} from './boundary'
import { holdFolder, mkdirInsideRoot, resolveOpenedFileRealPath } from './heldFolder'
import { appendFileInRoot, listDirectoryInRoot, openFileInRoot, readOpenedFile, writeFileInRoot } from './rootFiles'

let home: string
let root: WorkspaceRoot
const at = (...names: string[]) => path.join(root.rootReal, ...names)

beforeEach(async () => {
  home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-root-')))
  await fs.mkdir(path.join(home, 'outside'))
  await fs.mkdir(path.join(home, 'root/inner'), { recursive: true })
  // The folder has to exist before it can be opened as a root. `at` builds on `rootReal`, so it
  // works only from here on.
  root = await openWorkspaceRoot(path.join(home, 'root'))
  await fs.writeFile(path.join(home, 'outside/secret'), 'secret')
  await fs.writeFile(at('inner/file'), 'text')
  await fs.symlink('../outside', at('out'))
  await fs.symlink('inner', at('link'))
  // Names a place inside the root where nothing stands. Unlike `out` it doesn't lead away, yet the
  // tests expect it to be refused in the same manner.
  await fs.symlink('nowhere', at('dangling'))
  // `hard` and `inner/file` are now two names of one inode with a link count of 2, so reading
  // either is refused unless hardlinks are allowed.
  await fs.link(at('inner/file'), at('hard'))
})
afterEach(() => fs.rm(home, { recursive: true, force: true }))

/**
 * Options given by a test replace the default as a whole, so `{}` brings back the refusal of files
 * with several names.
 */
async function read(relativePath: string, options: object = { hardlinks: 'allow' }): Promise<string> {
  const opened = await openFileInRoot(root, { relativePath, ...options })
  try {
    return String((await readOpenedFile({ opened, maxBytes: 10 })).buffer)
  } finally {
    await opened.handle.close()
  }
}

test('a root has to be a folder that is there', async () => {
  await expect(openWorkspaceRoot(at('nothing'))).rejects.toMatchObject({ code: 'not-found' })
  await expect(openWorkspaceRoot(at('inner/file'))).rejects.toMatchObject({ code: 'invalid-path' })
})

test('links within a root are followed as far as they stay there', async () => {
  const found = (place: string) =>
    resolveBoundaryPath({ absolutePath: at(place), rootPath: root.rootDir, boundaryLabel: 'root' })
  expect(await found('link/file')).toMatchObject({ canonicalPath: at('inner/file'), kind: 'file' })
  // What is missing is resolved as far as the path exists: `link` turns into `inner`, and `a/b` is
  // put behind it unchanged.
  expect(await found('link/a/b')).toMatchObject({ canonicalPath: at('inner/a/b'), kind: 'missing' })
  expect(await found('.')).toMatchObject({ canonicalPath: root.rootReal, kind: 'directory' })
  for (const place of ['out', 'out/secret', 'dangling']) {
    await expect(found(place)).rejects.toMatchObject({ code: 'path-alias' })
  }
  // No link plays a part here: the path itself lies beside the root, and that has a code of its
  // own.
  await expect(found('../outside')).rejects.toMatchObject({ code: 'outside-workspace' })
})

test('a path may name a root in another way where that is allowed', async () => {
  const rootPath = path.join(home, 'linked root')
  await fs.symlink('root', rootPath)
  // The root is named by a link while the places are given by their real paths, so by text alone
  // none of them lies in it.
  const found = (place: string, options = {}) =>
    resolveBoundaryPath({
      absolutePath: place,
      rootPath,
      boundaryLabel: 'root',
      skipLexicalRootCheck: true,
      ...options,
    })
  // A place that exists, one behind a link and one still to be made are all accepted, and the root
  // comes back under the name it was asked by.
  for (const place of [root.rootReal, at('link/file'), at('new')]) expect((await found(place)).rootPath).toBe(rootPath)
  await expect(found(at('dangling'))).rejects.toMatchObject({ code: 'path-alias', cause: { code: 'ENOENT' } })
  await expect(found(path.join(home, 'outside'))).rejects.toMatchObject({ code: 'outside-workspace' })
  // The same `new` that passed above fails once the text of the path has to lie below `linked
  // root`.
  await expect(found(at('new'), { skipLexicalRootCheck: false })).rejects.toMatchObject({ code: 'outside-workspace' })
})

test.each([
  ['inner/../../outside/secret', 'invalid-path', "relative path must not contain '..'"],
  ['../outside/secret', 'invalid-path', 'must not escape'],
  ['/etc/passwd', 'invalid-path', 'must not escape'],
  ['a\0', 'invalid-path', 'NUL'],
  ['out/secret', 'path-alias', 'leads out'],
  ['inner', 'not-file', ''],
  ['inner/none', 'not-found', 'file not found'],
])('%s is not read', async (place, code, message) => {
  await expect(read(place)).rejects.toMatchObject({ code, message: expect.stringContaining(message) })
})

test('what is read is a file of its own, and not too long', async () => {
  expect(await read('./inner/file')).toBe('text')
  // The file that was just read: without `allow` its second name `hard` is enough to refuse it.
  await expect(read('inner/file', {})).rejects.toMatchObject({ code: 'hardlink' })
  // The link stays within the root and would be followed by default; `reject` refuses it even so.
  await expect(read('link/file', { symlinks: 'reject' })).rejects.toMatchObject({ code: 'path-alias' })
  await fs.writeFile(at('long'), 'longer than ten')
  await expect(read('long')).rejects.toThrow('file exceeds limit of 10 bytes (got 15)')
})

describe('a written file', () => {
  const write = (relativePath: string, options: object = {}) =>
    writeFileInRoot(root, { relativePath, data: 'new', ...options })
  const modeOf = async (place: string) => ((await fs.stat(at(place))).mode & 0o777).toString(8)

  test('keeps the mode of the old one, and shares nothing with its other names', async () => {
    // Both names share one inode, so this changes the mode of `inner/file` as well.
    await fs.chmod(at('hard'), 0o640)
    await write('hard')
    // The write puts a new file under the name `hard` instead of changing the shared one. It takes
    // over the bits 640, while `inner/file` keeps its text. Each has a single name afterwards,
    // which is why `{}` can read them.
    expect([await read('hard', {}), await modeOf('hard'), await read('inner/file', {})]).toEqual(['new', '640', 'text'])
    await write('a/b/new')
    // There is no old file to take the bits from, so 600 applies. The listing shows that no
    // temporary file stayed.
    expect([await modeOf('a/b/new'), await fs.readdir(at('a/b'))]).toEqual(['600', ['new']])
  })

  test('replaces nothing where that isn’t wanted, and leaves nothing behind', async () => {
    await expect(write('hard', { overwrite: false })).rejects.toMatchObject({ code: 'already-exists' })
    await expect(write('inner')).rejects.toMatchObject({ code: 'not-file' })
    await expect(write('none/new', { mkdir: false })).rejects.toMatchObject({ code: 'not-found' })
    await expect(write('out/secret')).rejects.toMatchObject({ code: 'path-alias' })
    // Exactly the entries that were set up before the test: neither a temporary file nor the
    // folder `none` has been added.
    expect((await fs.readdir(root.rootReal)).sort()).toEqual(['dangling', 'hard', 'inner', 'link', 'out'])
    expect(await fs.readFile(path.join(home, 'outside/secret'), 'utf8')).toBe('secret')
  })

  test('lands in the folder that was looked at, also when its path leads elsewhere by then', async () => {
    // Held before its path is changed. What is written through `folder.at` has to arrive in
    // `moved`, the folder's new name, and not behind the link that carries the old name by then.
    const folder = await holdFolder(root.rootReal, at('inner'))
    await fs.rename(at('inner'), at('moved'))
    await fs.symlink('../outside', at('inner'))
    await fs.writeFile(folder.at('new'), 'new')
    await folder.close()
    expect([await fs.readdir(at('moved')), await fs.readdir(path.join(home, 'outside'))]).toEqual([
      ['file', 'new'],
      ['secret'],
    ])
    // Where folders can't be held, the change is noticed.
    const byPath = await holdFolder(root.rootReal, at('moved'), '')
    // Nothing is left under the remembered path after this, and `assertSame` has to report that as
    // a mismatch.
    await fs.rename(at('moved'), at('again'))
    await expect(byPath.assertSame()).rejects.toMatchObject({ code: 'path-mismatch' })
  })
})

test('new folders never go through a link that comes in between', async () => {
  const made = mkdirInsideRoot({
    ...{ rootReal: root.rootReal, targetPath: at('new/below') },
    async beforeComponent(folder) {
      // Only `new` is taken by a link; for `new/below` the hook does nothing. If the link were
      // followed, `below` would appear in `outside`, and the last check would find it.
      if (folder === at('new/below')) return
      await fs.symlink('../outside', folder)
    },
  })
  await expect(made).rejects.toMatchObject({ code: 'not-file' })
  expect(await fs.readdir(path.join(home, 'outside'))).toEqual(['secret'])
})

test('appended text begins a line of its own where it has to', async () => {
  const append = (data: string) => appendFileInRoot(root, { relativePath: 'notes', data, prependNewlineIfNeeded: true })
  // `a` begins an empty file and gets nothing added; `b\n` gets a newline in front; `c` finds one
  // there already; `\nd` brings its own. So no line runs into the one before, and no empty line
  // arises.
  for (const data of ['a', 'b\n', 'c', '\nd']) await append(data)
  expect(await fs.readFile(at('notes'), 'utf8')).toBe('a\nb\nc\nd')
})

test('a folder is listed in order, with what each entry is', async () => {
  await fs.writeFile(at('B'), '')
  // The capital `B` comes before the small letters, because the order goes by code unit and not by
  // the rules of a language.
  expect(await listDirectoryInRoot(root, '')).toEqual(['B', 'dangling', 'hard', 'inner', 'link', 'out'])
  const kinds = (await listDirectoryInRoot(root, '.', true)).map(({ kind }) => kind)
  // In the order of the names above. `hard` is simply a file, since a hard link is no kind of its
  // own, while `link` and `out` are told as links and not as the folders they lead to.
  expect(kinds).toEqual(['file', 'symlink', 'file', 'directory', 'symlink', 'symlink'])
  await expect(listDirectoryInRoot(root, 'none')).rejects.toMatchObject({ code: 'not-found' })
})

test('what is protected is changed neither itself nor with the folder around it', async () => {
  const denyMutations = { paths: [at('inner/file')], prefixes: [at('kept')] }
  const resolve = (relativePath: string, options = {}) =>
    resolveMutationTarget(root, { relativePath, denyMutations, protectDenyMutationAncestors: true, ...options })
  // `link/file` is caught because it leads to `inner/file`, `inner` because it holds that file,
  // and the other two by the prefix, though nothing named `kept` exists.
  for (const place of ['link/file', 'inner', 'kept/a', 'kept']) {
    await expect(resolve(place)).rejects.toMatchObject({ code: 'denied-path' })
  }
  expect((await resolve('inner/other')).relativePosix).toBe('inner/other')
  expect((await resolve('.', { allowRoot: true })).resolved).toBe(root.rootReal)
  // The root itself can be a target only for a caller who allows it.
  await expect(resolve('.')).rejects.toMatchObject({ code: 'outside-workspace' })
})

test('a link is removed itself, a file with other names only when that is known', async () => {
  const check = (place: string, policy = {}) =>
    assertSafeToRemove({ absolutePath: at(place), rootPath: root.rootDir, boundaryLabel: 'root', policy })
  // The answer names the link and not the folder behind it, so removing that path would leave
  // `outside` alone.
  expect(await check('out', { allowFinalSymlinkForUnlink: true })).toMatchObject({ canonicalPath: at('out') })
  await expect(check('out')).rejects.toMatchObject({ code: 'path-alias' })
  await expect(check('hard')).rejects.toMatchObject({ code: 'hardlink' })
  // Has nothing to compare: the call would throw if the second name still stood in the way.
  await check('hard', { allowFinalHardlinkForUnlink: true })
  await expect(check('.')).rejects.toMatchObject({ code: 'invalid-path' })
})

test('an open file is found again under its new name', async () => {
  const file = await fs.open(at('inner/file'))
  await fs.rename(at('inner/file'), at('inner/renamed'))
  // The old path is passed although nothing stands there any more, so the new name can't come from
  // that path.
  expect(await resolveOpenedFileRealPath(file, at('inner/file'))).toBe(at('inner/renamed'))
  await file.close()
})
