/*
 * Checks how the size of the database is measured and how the settings of its warning change,
 * using real files in a temporary directory. Each test gets a new directory and builds its own
 * warning object over it, so files left by one are not seen by the next.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createDatabaseSizeWarning, normalizeDatabaseSizeWarningSettings } from './sizeWarning'

const silent = () => undefined
const logger = { debug: silent, info: silent, warn: silent, error: silent, fatal: silent }
let userDataDir: string
beforeEach(() => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-size-'))
})
afterEach(() => fs.rmSync(userDataDir, { recursive: true }))

test('the size counts the database with its log; a directory or nothing at all is no size', async () => {
  const dbPath = path.join(userDataDir, 'some.db')
  const sizeWarning = createDatabaseSizeWarning({ userDataDir, getDbPath: () => dbPath, logger })
  fs.mkdirSync(`${dbPath}-shm`)
  // Without a database file the answer is null rather than 0, even though something exists at the
  // -shm path.
  expect(await sizeWarning.measure()).toEqual({ databaseBytes: null })
  fs.writeFileSync(dbPath, 'x'.repeat(10))
  fs.writeFileSync(`${dbPath}-wal`, 'x'.repeat(5))
  await sizeWarning.checkAtStartup()
  // 10 bytes of database and 5 of log; the -shm directory is still there and adds nothing.
  expect(sizeWarning.getStatus()).toMatchObject({ databaseBytes: 15, isCustomized: false })
})

test('a patch is taken whole or not at all', () => {
  const sizeWarning = createDatabaseSizeWarning({ userDataDir, getDbPath: () => null, logger })
  for (const [patch, text] of [
    [null, 'payload required'],
    [{}, 'at least one setting'],
    [{ thresholdGiB: 0.5 }, 'between 1 and 1024'],
    [{ thresholdGiB: 1025, disabled: true }, 'between 1 and 1024'],
    [{ thresholdGiB: 2, disabled: 'yes' }, 'disabled must be a boolean'],
  ] as const) {
    expect(() => sizeWarning.setSettings(patch)).toThrow(text)
  }
  // Two of the patches held a valid setting beside a bad one, and that half must not have been
  // stored either.
  expect(sizeWarning.getStatus().isCustomized).toBe(false)
  expect(sizeWarning.setSettings({ thresholdGiB: 2.5 })).toMatchObject({ thresholdGiB: 2.5, isCustomized: true })
  expect(sizeWarning.resetSettings()).toMatchObject({ isCustomized: false })
  // Unlike `setSettings`, this does not throw: 2048 gives way to the default, and the valid
  // `disabled` stays.
  expect(normalizeDatabaseSizeWarningSettings({ thresholdGiB: 2048, disabled: true })).toMatchObject({
    thresholdGiB: sizeWarning.getStatus().defaultThresholdGiB,
    disabled: true,
  })
})
