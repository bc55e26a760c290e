/*
 * Exercises path checks, tree operations, folder listing, the folder picker, the editor's reads
 * and saves, and unsaved texts on real files. A fresh temporary folder is laid out before each
 * test and deleted after it: a project as the working directory, a sibling folder outside it, and
 * two links from the one into the other. The confinement, the entry operations and the text files
 * are built once and shared, which works because they get the working directory with every call.
 * Results are checked both in the answers and on the disk.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { assertInsideWorkdir, createConfinement } from './confinement'
import { createEntryOperations } from './folderEntries'
import { createFolderLister } from './folderListing'
import { listPickerFolder, statPickerPath, withHome } from './folderPicker'
import { createIgnoreMatchers } from './ignoreMatcher'
import { createTextFiles } from './textFiles'
import { createUnsavedTexts } from './unsavedTexts'

let home: string
let workdir: string
beforeEach(() => {
  // The temporary folder may itself be reached through a link, while confinement answers with
  // canonical paths. Resolving it here keeps expected and real paths comparable.
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-browser-')))
  workdir = path.join(home, 'project')
  write('project/src/app.ts', 'app')
  write('project/README.md', 'read me')
  write('outside/secret.txt', 'secret')
  // One link leads to a folder and one to a file, since a way out can lie in the middle of a path
  // or at its end.
  fs.symlinkSync(path.join(home, 'outside'), path.join(workdir, 'way-out'))
  fs.symlinkSync(path.join(home, 'outside/secret.txt'), path.join(workdir, 'secret-link'))
})
afterEach(() => fs.rmSync(home, { recursive: true, force: true }))

/**
 * Names count from the temporary home, not from the working directory, so files of the project
 * need the prefix project/. Missing folders are made on the way.
 */
function write(name: string, content: string | Uint8Array = '') {
  fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
  fs.writeFileSync(path.join(home, name), content)
}
const read = (name: string) => fs.readFileSync(path.join(home, name), 'utf8')

/**
 * The guard judges the resolved path. So private.txt is refused although it lies inside the
 * working directory and no link is involved.
 */
const confinement = createConfinement((target) => !target.includes('private'))
/**
 * This trash really deletes, so that tests can see on the disk what was taken. A test that wants a
 * failing trash overrides a single call.
 */
const trashItem = vi.fn(async (place: string) => fs.rmSync(place, { recursive: true }))
const entries = createEntryOperations(confinement, { trashItem }, { info: () => {} })
const texts = createTextFiles(confinement)

// Backslashes count as separators, and dots are resolved before the check. The last case is an
// ordinary name that merely begins with two dots, which a plain test for a leading '..' would
// refuse.
test.each([
  ['', ''],
  ['.', ''],
  ['./src\\app.ts', 'src/app.ts'],
  ['src/../README.md', 'README.md'],
  ['..foo', '..foo'],
])('%j means %j within the working directory', (relPath, inside) => {
  expect(assertInsideWorkdir(workdir, relPath)).toBe(inside)
})

test('the worktrees of sessions are neither shown, moved nor removed', async () => {
  write('project/.marnu-worktrees/fix-it/new.txt', 'not committed')
  write('project/.marnu-worktrees/.gitignore', '*')
  const list = createFolderLister(confinement, createIgnoreMatchers())
  const options = { hideMetaFiles: false, hideIgnored: false, docMode: false }
  expect(await list(workdir, '', options)).not.toContainEqual(expect.objectContaining({ relPath: '.marnu-worktrees' }))
  for (const [root, name] of [
    [workdir, '.marnu-worktrees'],
    [workdir, '.marnu-worktrees/fix-it'],
    [home, 'project'],
  ] as const) {
    // The three places are the container of worktrees, one worktree in it, and a project that
    // holds the container. The last is refused because fix-it lies in its container; the
    // .gitignore there alone would not count.
    for (const forGood of [true, false])
      await expect(entries.removeEntry(root, name, forGood)).rejects.toThrow('worktrees')
    await expect(entries.renameEntry(root, name, 'other')).rejects.toThrow('worktrees')
  }
  // A file deeper in a worktree may go: its parent is fix-it, not the container, and it is no
  // folder that could hold one.
  expect(await entries.removeEntry(workdir, '.marnu-worktrees/fix-it/new.txt', true)).toBe(true)
})

/**
 * These fail on the text of the path alone: dots that climb out, absolute paths of both POSIX and
 * Windows, a path relative to a drive, a network share, and a null byte. The ones added below need
 * the disk or the guard to be refused.
 */
const waysOut = ['../outside/secret.txt', 'src/../../outside', '/etc/passwd', 'C:\\x', 'c:x', '\\\\server\\x', 'a\0b']
test.each([...waysOut, 'way-out/secret.txt', 'secret-link', 'private.txt'])('nothing is done to %j', async (way) => {
  write('project/private.txt')
  // The listing covers the whole home, so an entry made or lost outside the project shows as well.
  // It holds names only, which is why the secret's text is compared separately at the end.
  const before = fs.readdirSync(home, { recursive: true })
  const attempts: (() => Promise<unknown>)[] = [
    () => texts.readFile(workdir, way),
    () => texts.writeFile(workdir, way, 'mine', null),
    () => entries.stat(workdir, way),
    () => entries.renameEntry(workdir, way, 'taken'),
  ]
  // A link itself lies inside and may go; what it leads to stays.
  if (way !== 'secret-link') {
    attempts.push(
      () => entries.removeEntry(workdir, way, true),
      () => entries.createFolder(workdir, `${way}/new`),
      () => entries.renameEntry(workdir, 'README.md', way),
    )
  }
  for (const attempt of attempts) await expect(attempt()).rejects.toThrow()
  expect(fs.readdirSync(home, { recursive: true })).toEqual(before)
  expect(read('outside/secret.txt')).toBe('secret')
})

test('the working directory itself is no file to read, rename or remove', async () => {
  await expect(texts.readFile(workdir, '.')).rejects.toThrow('cannot read workdir root as file')
  await expect(entries.renameEntry(workdir, '.', 'a')).rejects.toThrow('cannot rename workdir root')
  await expect(entries.renameEntry(workdir, 'src', '')).rejects.toThrow('cannot rename to workdir root')
  await expect(entries.removeEntry(workdir, '', true)).rejects.toThrow()
})

test('a rename never replaces anything, and moves a link itself', async () => {
  write('project/readme.md', 'another')
  // Where the file system ignores letter case, readme.md is README.md itself and not a taken name,
  // so it is tried only where the oddly spelled name finds nothing.
  for (const taken of ['src/app.ts', 'src', ...(fs.existsSync(path.join(workdir, 'rEADME.md')) ? [] : ['readme.md'])]) {
    await expect(entries.renameEntry(workdir, 'README.md', taken), taken).rejects.toThrow(`目标已存在: ${taken}`)
  }
  expect([read('project/src/app.ts'), read('project/README.md')]).toEqual(['app', 'read me'])
  await expect(entries.renameEntry(workdir, 'src', 'src/inner')).rejects.toThrow()

  // The link keeps its relative target word for word, which shows that the link was moved and not
  // the file behind it.
  fs.symlinkSync('src/app.ts', path.join(workdir, 'link'))
  await entries.renameEntry(workdir, 'link', 'renamed')
  expect(fs.readlinkSync(path.join(workdir, 'renamed'))).toBe('src/app.ts')
  // The size of 7 is the length of 'read me': the entry described is the one at the new place.
  expect(await entries.renameEntry(workdir, 'README.md', 'src/notes.md')).toMatchObject({
    relPath: 'src/notes.md',
    type: 'file',
    size: 7,
  })
  expect(fs.existsSync(path.join(workdir, 'README.md'))).toBe(false)
})

test('new entries bring the folders of their names along, but take no existing name', async () => {
  expect(await entries.createFile(workdir, 'a/b/new.ts')).toMatchObject({ relPath: 'a/b/new.ts' })
  await entries.renameEntry(workdir, 'a/b/new.ts', 'c/d/old.ts')
  expect(fs.readdirSync(path.join(workdir, 'c/d'))).toEqual(['old.ts'])
  // The folder way-out exists already and is passed over. For way-out/made the parent resolves to
  // the outside folder, so the refusal comes before anything is made there.
  await expect(entries.createFile(workdir, 'way-out/made/x')).rejects.toThrow('escapes')
  expect(fs.existsSync(path.join(home, 'outside/made'))).toBe(false)
  expect(await entries.createFile(workdir, 'src/new.ts')).toMatchObject({ relPath: 'src/new.ts', size: 0 })
  expect(await entries.createFolder(workdir, 'lib')).toMatchObject({ relPath: 'lib', type: 'directory' })
  await expect(entries.createFile(workdir, 'README.md')).rejects.toThrow('EEXIST')
  await expect(entries.createFolder(workdir, 'src')).rejects.toThrow('EEXIST')
})

test('what no trash takes stays until the user deletes it for good', async () => {
  expect(await entries.removeEntry(workdir, 'README.md', false)).toBe(true)
  // The rejection holds for the next call only, so src meets a failing trash and must still be
  // there afterwards.
  trashItem.mockRejectedValueOnce(new Error('no trash'))
  expect(await entries.removeEntry(workdir, 'src', false)).toBe(false)
  expect(read('project/src/app.ts')).toBe('app')
  // Removal for good takes the link and leaves its target, as the secret read at the end proves.
  await entries.removeEntry(workdir, 'way-out', true)
  await entries.removeEntry(workdir, 'src', true)
  expect(fs.readdirSync(workdir)).toEqual(['secret-link'])
  expect(read('outside/secret.txt')).toBe('secret')
})

test('the editor replaces only what it has read, and keeps mode and byte order mark', async () => {
  write('project/run.sh', '\uFEFFecho 1')
  fs.chmodSync(path.join(workdir, 'run.sh'), 0o755)
  // Versions are handed from step to step: the one from reading allows the first save, and each
  // save answers with the version to use next. A refused save answers with that of the text now on
  // disk, so saving again with it is a deliberate overwrite.
  const opened = await texts.readFile(workdir, 'run.sh')
  if (opened.kind !== 'text') throw new Error('it is text')
  expect(opened).toMatchObject({ content: 'echo 1', isEditable: true, truncated: false })
  const saved = await texts.writeFile(workdir, 'run.sh', 'echo 2', opened.version)
  expect([saved.saved, read('project/run.sh')]).toEqual([true, '\uFEFFecho 2'])
  expect(fs.statSync(path.join(workdir, 'run.sh')).mode & 0o777).toBe(0o755)

  write('project/run.sh', 'by an agent')
  const refused = await texts.writeFile(workdir, 'run.sh', 'echo 3', saved.version)
  expect([refused.saved, read('project/run.sh')]).toEqual([false, 'by an agent'])
  expect((await texts.writeFile(workdir, 'run.sh', 'echo 3', refused.version)).saved).toBe(true)

  // For a file that is gone the version is null, and null is also what a save must bring to create
  // one.
  fs.rmSync(path.join(workdir, 'run.sh'))
  expect(await texts.writeFile(workdir, 'run.sh', 'echo 4', refused.version)).toEqual({ saved: false, version: null })
  expect((await texts.writeFile(workdir, 'run.sh', 'echo 4', null)).saved).toBe(true)
  expect((await texts.writeFile(workdir, 'src/gone/too.ts', 'mine', null)).saved).toBe(true)
  // The four entries from the setup and run.sh make five, so saving has left no helper file
  // behind.
  expect(fs.readdirSync(workdir)).toHaveLength(5)
})

test('what the editor could not write back as it was is only shown', async () => {
  // A lone 0xfc is not valid UTF-8 and reads as a replacement character, so saving would lose the
  // byte. The large text has two bytes per letter, 6 MiB in all, and is shown cut.
  write('project/latin.txt', Buffer.from([0x66, 0xfc, 0x72]))
  write('project/large.txt', 'ü'.repeat(3 * 1024 * 1024))
  write('project/picture.png', Buffer.from([0x89, 0x50, 0, 0]))
  expect(await texts.readFile(workdir, 'latin.txt')).toMatchObject({ isEditable: false, content: 'f\uFFFDr' })
  expect(await texts.readFile(workdir, 'large.txt')).toMatchObject({ isEditable: false, truncated: true })
  expect(await texts.readFile(workdir, 'picture.png')).toMatchObject({ kind: 'binary', size: 4 })
  await expect(texts.readFile(workdir, 'src')).rejects.toThrow('is a directory: src')
})

test('a folder shows what the project doesn’t ignore, and follows its ignore file', async () => {
  const listFolder = createFolderLister(confinement, createIgnoreMatchers())
  const names = async (options = {}, folder = '') =>
    (await listFolder(workdir, folder, { hideIgnored: true, hideMetaFiles: true, docMode: false, ...options })).map(
      ({ relPath }) => relPath,
    )
  for (const name of ['node_modules/a/b.js', '.git/HEAD', 'dist/out.js', 'a.meta', 'file10', 'file9', 'docs/a/b.md']) {
    write(`project/${name}`)
  }
  // This file hides file9 only until a .gitignore exists: in the second listing file9 is back, and
  // dist is hidden instead.
  write('project/.p4ignore', 'file9')
  const links = ['secret-link']
  const rest = ['README.md', ...links]
  // The link way-out sorts among the folders because its target is one. Numbers in names compare
  // by value, so file9 comes before file10 further down.
  expect(await names()).toEqual(['dist', 'docs', 'src', 'way-out', '.p4ignore', 'file10', ...rest])
  write('project/.gitignore', 'dist/\n')
  expect(await names()).toEqual(['docs', 'src', 'way-out', '.gitignore', '.p4ignore', 'file9', 'file10', ...rest])
  expect(await names({ hideIgnored: false, hideMetaFiles: false })).toEqual(expect.arrayContaining(['dist', 'a.meta']))
  // The folder docs counts for a document two levels down. What lies behind way-out is not
  // searched, although it holds a .txt file.
  expect(await names({ docMode: true })).toEqual(['docs', 'README.md'])
  expect(await names({}, 'docs')).toEqual(['docs/a'])
})

test('the folder picker offers folders, and links to some', async () => {
  // Neither this link to nothing nor secret-link, which leads to a file, may be offered.
  fs.symlinkSync('nowhere', path.join(workdir, 'broken'))
  expect(await listPickerFolder(workdir)).toMatchObject({
    parent: home,
    entries: [
      { name: 'src', kind: 'dir' },
      { name: 'way-out', kind: 'symlink' },
    ],
  })
  expect(withHome('~/a')).toBe(path.join(os.homedir(), 'a'))
  expect(await statPickerPath(path.join(home, 'gone'))).toMatchObject({ kind: 'missing' })
  await expect(listPickerFolder(path.join(home, 'gone'))).rejects.toThrow('list dir failed: ')
})

test('unsaved text outlives the page', async () => {
  const unsaved = createUnsavedTexts(() => path.join(home, 'unsaved'))
  // The three writes start without waiting for one another, and the last one must win. Reading
  // through a new instance proves that the text came from the disk.
  await Promise.all(['a', 'ab', 'abc'].map((text) => unsaved.keep('/x/a.ts', { text, version: 'v' })))
  expect(await createUnsavedTexts(() => path.join(home, 'unsaved')).read('/x/a.ts')).toEqual({
    text: 'abc',
    version: 'v',
  })
  // This path starts with the same letters as /x but does not lie in it, so moving /x must leave
  // it alone.
  await unsaved.keep('/xyz', { text: 'other', version: null })
  await unsaved.move('/x', '/y')
  expect([await unsaved.read('/x/a.ts'), (await unsaved.read('/y/a.ts'))?.text]).toEqual([null, 'abc'])
  expect((await unsaved.read('/xyz'))?.text).toBe('other')
  await unsaved.keep('/y/a.ts', null)
  expect(await unsaved.read('/y/a.ts')).toBeNull()
})
