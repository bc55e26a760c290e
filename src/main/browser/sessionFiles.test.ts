/*
 * Checks against real files which of them a page may get, and where a download may land. The tree
 * is built once as the module loads, and the tests share it: a working folder, a folder for what
 * pages gave, one for attachments, and a secret outside all three. Some tests add files to it, and
 * it is removed after the last one.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { saveDownload, withAllowedFiles } from './sessionFiles'

const root = mkdtempSync(path.join(os.tmpdir(), 'session-files-'))
const folder = path.join(root, 'project')
const given = path.join(root, 'given')
for (const place of [folder, given, path.join(folder, 'sub'), path.join(root, 'attached')]) mkdirSync(place)
writeFileSync(path.join(root, 'secret'), 'secret')
writeFileSync(path.join(folder, 'photo'), 'photo')
writeFileSync(path.join(given, 'report'), 'report')
// Both links lie inside the working folder but lead out of it, so comparing the text of the paths
// alone would let them pass.
symlinkSync(path.join(root, 'secret'), path.join(folder, 'link'))
symlinkSync(root, path.join(folder, 'out'))
const attached = path.join(root, 'attached')
const folders = { workingDir: folder, given, attached }
afterAll(() => rmSync(root, { recursive: true }))

test.each([['../secret'], ['link'], ['out/secret'], ['sub'], ['none'], [path.join(root, 'secret')]])(
  'a page does not get "%s"',
  async (wanted) => {
    // The files sit in an action of a batch, so the refusal has to come up through the recursion.
    // "photo" is allowed, yet one refused neighbour fails the whole request.
    const batch = { kind: 'batch', actions: [{ kind: 'upload', paths: ['photo', wanted] }] }
    await expect(withAllowedFiles(batch, folders)).rejects.toThrow('A page gets files of the working directory')
  },
)

test('a page gets files of the folder, and what another page gave', async () => {
  const paths = ['photo', path.join(given, 'report')]
  expect(await withAllowedFiles({ kind: 'upload', paths }, folders)).toEqual({
    ...{ kind: 'upload', paths: [path.join(folder, 'photo'), path.join(given, 'report')] },
  })
})

test('a page gets what was attached to a message, as the user calls it', async () => {
  const kept = path.join(attached, '0b1c2d3e-0000-4000-8000-000000000000-my photo.png.bin')
  writeFileSync(kept, 'photo')
  const { paths } = (await withAllowedFiles({ paths: [kept] }, folders)) as { paths: readonly [string] }
  expect(path.basename(paths[0])).toBe('my photo.png')
  expect(readFileSync(paths[0], 'utf8')).toBe('photo')
})

test('a download goes into the folder and nowhere else', async () => {
  const file = { path: path.join(given, 'report'), suggestedFilename: 'report.txt' }
  for (const [wanted, place] of [
    ['new/one.txt', 'new/one.txt'],
    ['sub', 'sub/report.txt'],
    ['more/', 'more/report.txt'],
  ] as const) {
    expect(await saveDownload(file, wanted, folder)).toBe(path.join(folder, place))
    expect(readFileSync(path.join(folder, place), 'utf8')).toBe('report')
  }
  for (const wanted of ['', '../one', 'out/one', 'link', path.join(root, 'secret')]) {
    await expect(saveDownload(file, wanted, folder), wanted).rejects.toThrow()
  }
  // A rejection alone would not show that nothing was written through the link or to the absolute
  // path first.
  expect(readFileSync(path.join(root, 'secret'), 'utf8')).toBe('secret')
})
