import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { saveDownload, uploadPathOf } from './sessionFiles'

const root = mkdtempSync(path.join(os.tmpdir(), 'session-files-'))
const folder = path.join(root, 'project')
const given = path.join(root, 'given')
for (const place of [folder, given, path.join(folder, 'sub')]) mkdirSync(place)
writeFileSync(path.join(root, 'secret'), 'secret')
writeFileSync(path.join(folder, 'photo'), 'photo')
writeFileSync(path.join(given, 'report'), 'report')
symlinkSync(path.join(root, 'secret'), path.join(folder, 'link'))
symlinkSync(root, path.join(folder, 'out'))
const places = { folders: [folder, given] }
afterAll(() => rmSync(root, { recursive: true }))

test.each([['../secret'], ['link'], ['out/secret'], ['sub'], ['none'], [path.join(root, 'secret')]])(
  'a page does not get "%s"',
  async (wanted) => {
    await expect(uploadPathOf(wanted, places)).rejects.toThrow("no file in the session's folders")
  },
)

test('a page gets files of the folder, and what another page gave', async () => {
  expect(await uploadPathOf('photo', places)).toBe(path.join(folder, 'photo'))
  expect(await uploadPathOf(path.join(given, 'report'), places)).toBe(path.join(given, 'report'))
})

test('a download goes into the folder and nowhere else', async () => {
  const file = { path: path.join(given, 'report'), suggestedFilename: 'report.txt' }
  for (const [wanted, place] of [
    ['new/one.txt', 'new/one.txt'],
    ['sub', 'sub/report.txt'],
    ['more/', 'more/report.txt'],
  ] as const) {
    expect(await saveDownload(file, wanted, places)).toBe(path.join(folder, place))
    expect(readFileSync(path.join(folder, place), 'utf8')).toBe('report')
  }
  for (const wanted of ['../one', 'out/one', 'link']) {
    await expect(saveDownload(file, wanted, places), wanted).rejects.toThrow('lies outside')
  }
  expect(readFileSync(path.join(root, 'secret'), 'utf8')).toBe('secret')
})
