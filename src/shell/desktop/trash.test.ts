/*
 * Moves real files into a trash inside a temporary home, then reads back both halves of each item:
 * the content under `files` and the note under `info`.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from './desktop.testing'
import { moveToTrash } from './trash'

let home: string
beforeEach(async () => {
  home = await temporaryFolder()
})
afterEach(() => rm(home, { recursive: true }))

test('items of one name all keep their content and the way back', async () => {
  // Months count from 0, so this is 2 January. It is built in local time and noted in local time,
  // so the expected text holds in any time zone.
  const now = new Date(2026, 0, 2, 3, 4, 5)
  const trash = path.join(home, '.local/share/Trash')
  const file = path.join(home, 'häßlich 100%.txt')
  await mkdir(path.join(trash, 'files'), { recursive: true })
  // Left behind without a note: nothing may take its place.
  await writeFile(path.join(trash, 'files/häßlich 100%.2.txt'), 'orphan')
  // `one` gets the plain name. `two` finds that taken, then finds the orphan at `.2`, and ends at
  // `.3`.
  for (const text of ['one', 'two']) {
    await writeFile(file, text)
    await moveToTrash(file, { env: {}, home, now })
  }
  // The link leads to the trash itself, so following it would try to move the trash into itself.
  await symlink(trash, path.join(home, 'link'))
  await moveToTrash(path.join(home, 'link'), { env: {}, home, now })

  expect(await readdir(home)).toEqual(['.local'])
  const read = (name: string) => readFile(path.join(trash, name), 'utf8')
  expect(await read('files/häßlich 100%.txt')).toBe('one')
  expect(await read('files/häßlich 100%.2.txt')).toBe('orphan')
  expect(await read('files/häßlich 100%.3.txt')).toBe('two')
  expect((await readdir(path.join(trash, 'files'))).sort()).toContain('link')
  const note = `[Trash Info]\nPath=${home}/h%C3%A4%C3%9Flich%20100%25.txt\nDeletionDate=2026-01-02T03:04:05\n`
  expect(await read('info/häßlich 100%.3.txt.trashinfo')).toBe(note)
})
