/*
 * Tries the backup functions on real files in a temporary directory that each test gets afresh.
 * Pruning looks only at names and sizes, so text files stand in for backups there, while copying
 * needs a true SQLite database.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { backupDb, listIsoBackups, prepareBackupDiskSpace, pruneIsoBackupsToBudget } from './backups'
import { openWithPragmas } from './dbConnection'

let directory: string
let dbPath: string
const report = () => undefined
beforeEach(() => {
  directory = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-backups-'))
  dbPath = path.join(directory, 'some.db')
})
afterEach(() => fs.rmSync(directory, { recursive: true }))

// Sizes run from oldest to newest, and the last column holds the indexes that stay. With [2, 9, 5]
// and 10 bytes, 5 is kept, 9 would make 14 and goes, 2 makes 7 and stays. In the last row the
// newest stays although its 50 bytes exceed the budget.
test.each([
  [{ maxCount: 2, maxTotalBytes: 8 }, [5, 5, 5], [2]],
  [{ maxCount: 2, maxTotalBytes: 10 }, [5, 5, 5], [1, 2]],
  [{ maxCount: 0, maxTotalBytes: 0, keepNewest: false }, [5, 5], []],
  [{ maxCount: 3, maxTotalBytes: 10 }, [2, 9, 5], [0, 2]],
  [{ maxCount: 3, maxTotalBytes: 10 }, [5, 5, 50], [2]],
])('backups outside the budget %o go, sizes %o', (budget, sizes, kept) => {
  const files = sizes.map((size, day) => {
    const file = `${dbPath}.bak.2026-01-0${day + 1}T00-00-00-000Z`
    fs.writeFileSync(file, 'x'.repeat(size))
    return file
  })
  pruneIsoBackupsToBudget(dbPath, budget, report)
  expect(listIsoBackups(dbPath)).toEqual(kept.map((index) => files[index]))
})

test('a backup holds what is only in the log so far, is private, and a failed one leaves nothing', async () => {
  const connection = openWithPragmas(dbPath)
  connection.exec('CREATE TABLE t (x); INSERT INTO t VALUES (1)')
  // The connection is still open, so the row may not have reached the main file yet.
  const backup = await backupDb(connection, dbPath, report)
  const copy = openWithPragmas(backup ?? '')
  expect(copy.prepare('SELECT x FROM t').pluck().all()).toEqual([1])
  copy.close()
  if (process.platform !== 'win32') expect(fs.statSync(backup ?? '').mode & 0o777).toBe(0o600)
  connection.close()
  // Listed after closing, because closing can remove the sidecar files and would change the list
  // by itself.
  const before = fs.readdirSync(directory)
  expect(await backupDb(connection, dbPath, report)).toBeNull()
  expect(fs.readdirSync(directory)).toEqual(before)
})

test('a disk that stays too full after old backups went is reported with its figures', () => {
  fs.writeFileSync(dbPath, 'x'.repeat(100))
  for (const day of [1, 2]) fs.writeFileSync(`${dbPath}.bak.2026-01-0${day}T00-00-00-000Z`, 'old')
  // 50 free bytes can't hold another 100, so old backups are deleted, but the newest is spared.
  expect(prepareBackupDiskSpace(dbPath, report, () => 50)).toMatchObject({ freeBytes: 50, directory })
  expect(listIsoBackups(dbPath)).toHaveLength(1)
  // Unknown free space doesn't count as a shortage.
  expect(prepareBackupDiskSpace(dbPath, report, () => null)).toBeNull()
})
