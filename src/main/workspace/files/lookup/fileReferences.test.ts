/*
 * Checks how references in a text are matched to files of a workspace, with real files in a
 * temporary home. The files are made once and shared, as the tests just read them. A table maps
 * each reference to the files it should find, and a second one covers the decoding of links by
 * itself.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createFileLister } from './fileListing'
import { createReferenceResolver, safeDecodeHrefForLookup } from './fileReferences'

let home: string
let project: string
beforeAll(() => {
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-references-')))
  project = path.join(home, 'project')
  const files = [
    'src/app.ts',
    'src/ü 1.ts',
    'src/a%20b #1.md',
    'src/deep/er/index.ts',
    'lib/index.ts',
    'secrets/key.txt',
    '../outside.ts',
  ]
  // "../outside.ts" lands beside the project, as a file that exists but lies outside the
  // workspace.
  for (const file of files) {
    fs.mkdirSync(path.dirname(path.join(project, file)), { recursive: true })
    fs.writeFileSync(path.join(project, file), '')
  }
  // By its name this link is inside the project, but its target isn't, so "link.ts" must find
  // nothing.
  fs.symlinkSync(path.join(home, 'outside.ts'), path.join(project, 'link.ts'))
})
afterAll(() => fs.rmSync(home, { recursive: true, force: true }))

test('references lead to the files that they mean', async () => {
  const isPathAllowed = (file: string) => !file.startsWith(path.join(project, 'secrets'))
  const resolve = createReferenceResolver({ listAllFiles: createFileLister(), isPathAllowed })
  // A reference is tried decoded first and then as written: "src/a%20b #1.md" decodes to a name
  // that doesn't exist, and its literal form is found. "dex.ts" finds nothing, because the end of
  // a path has to match in whole steps.
  const cases: Record<string, string[]> = {
    'src/app.ts': ['src/app.ts'],
    './src/%C3%BC%201.ts': ['src/ü 1.ts'],
    'src/a%20b #1.md': ['src/a%20b #1.md'],
    'a%20b #1.md': ['src/a%20b #1.md'],
    'src/a%2520b%20%231.md': ['src/a%20b #1.md'],
    'src/': ['src'],
    // Only its end is given, or it stands where another computer has it.
    'er/index.ts': ['src/deep/er/index.ts'],
    'index.ts': ['lib/index.ts', 'src/deep/er/index.ts'],
    '/home/someone/project/src/app.ts': ['src/app.ts'],
    'project/src/app.ts': ['src/app.ts'],
    [path.join(home, 'outside.ts')]: ['../outside.ts'],
    // Windows would log in on that computer.
    [`/${path.join(home, 'outside.ts')}`]: [],
    'dex.ts': [],
    'missing.ts': [],
    // Ways out of the folder, and to what is kept secret.
    '../outside.ts': [],
    'link.ts': [],
    'secrets/key.txt': [],
    'key.txt': [],
    'https://a.b/src/app.ts': [],
  }
  const answers = await resolve(Object.keys(cases), project)
  for (const [reference, files] of Object.entries(cases)) {
    const candidates = files.map((file) => path.join(project, file))
    const status = files.length > 1 ? 'multiple' : files.length ? 'unique' : 'none'
    // The reference is passed as the message, so a failure tells which row of the table broke.
    expect(answers.get(reference), reference).toMatchObject({ status, candidates })
  }
  expect(answers.get('src/')?.kind).toBe('directory')
  // A workspace that doesn't exist gives an answer without candidates and no error.
  expect(await resolve(['app.ts'], path.join(home, 'gone'))).toEqual(
    new Map([['app.ts', { status: 'none', candidates: [] }]]),
  )
})

// "a%2Fb.ts" gains a separator by decoding and is refused, whereas the Windows path gains two and
// is let through as a full path. "100%.md" can't be decoded and stays as written.
test.each([
  ['a%2Fb.ts', null],
  ['%2E%2E/b.ts', null],
  ['../b.ts', '../b.ts'],
  ['C%3A%5Cwork%5Ca.ts', 'C:\\work\\a.ts'],
  ['javascript:alert(1)', null],
  ['100%.md', '100%.md'],
])('the link %s is decoded as %s', (href, decoded) => expect(safeDecodeHrefForLookup(href)).toBe(decoded))
