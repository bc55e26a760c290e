/*
 * Checks, on real files in a temporary folder, which names downloads get and that a file already
 * there keeps its content.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { keepDownload, soundName } from './downloads'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'downloads-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

// Only what follows the last slash or backslash counts, leading dots go, and a name of which
// nothing is left becomes `download.bin`.
test.each([
  ['../../.bashrc', 'bashrc'],
  ['C:\\Windows\\a.txt', 'a.txt'],
  ['a:b?.txt', 'a_b_.txt'],
  ['..', 'download.bin'],
  [`${'x'.repeat(400)}.pdf`, `${'x'.repeat(150)}.pdf`],
])('a site that calls its file %s', (suggested, name) => expect(soundName(suggested)).toBe(name))

test('a download takes no other file away', async () => {
  const source = path.join(folder, 'source')
  fs.writeFileSync(source, 'new')
  const target = path.join(folder, 'Downloads')
  fs.mkdirSync(target)
  fs.writeFileSync(path.join(target, 'a.txt'), 'old')
  const told: unknown[] = []
  const download = { suggestedFilename: () => 'a.txt', path: async () => source, delete: async () => {} }
  await keepDownload(download as never, target, (news) => told.push(news))
  expect(fs.readFileSync(path.join(target, 'a.txt'), 'utf8')).toBe('old')
  expect(fs.readFileSync(path.join(target, 'a (1).txt'), 'utf8')).toBe('new')
  // A running state is told before this one, so just the last news is looked at.
  expect(told.at(-1)).toMatchObject({ state: 'done', path: path.join(target, 'a (1).txt') })
})
