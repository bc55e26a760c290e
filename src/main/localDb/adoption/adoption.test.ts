/*
 * Runs adoptions on real SQLite files and folders in a temporary directory. Every test starts from
 * a local profile with a session, unfinished work, a key and files; `adopt` and `settle` act on
 * it, and `inventory` reads from disk what an owner has afterwards. For crashes, `dieAfter` lets a
 * given number of file changes through and fails the rest, and the loops around it raise that
 * number until the work gets through undisturbed.
 */
import fs from 'node:fs'
import path from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createOwnerBelongings } from '../../accounts/ownerBelongings'
import { createOwnerFolders } from '../../accounts/ownerFolders'
import { makeTestDir } from '../../foundation/testProcesses'
import { ownerDatabasePath } from '../databaseFiles'
import { openWithPragmas } from '../dbConnection'
import { runMigrationReplay } from '../migrationReplay'
import { migrationsDir } from '../testing/workers'
import { adoptLocalProfile, settleAdoption } from './adoptProfile'
import { claimMarkerPath, isAdoptionOpen, readClaim } from './claimFile'

/**
 * The two ids differ in case alone, so the first test also shows that what one has is not found
 * under the other.
 */
const ACCOUNT = 'global:Person'
const OTHER = 'global:person'
let userDataDir: string

beforeEach(async () => {
  userDataDir = makeTestDir()
  const connection = openWithPragmas(databaseOf('local'))
  await runMigrationReplay(connection, { migrationsDir })
  // The turn counts as cut off because it started at 5 and has no end, which is read as 0. Of the
  // schedules only `once` is to be paused in the local profile, as `daily` recurs.
  connection.exec(`
    INSERT INTO sessions (id, title, sdk_session_id, active_turn_started_at, created_at, updated_at)
      VALUES ('s1', 'Fix the parser', 'agent-1', 5, 1, 1);
    INSERT INTO agent_input_queue_snapshots VALUES ('s1', '[]');
    INSERT INTO session_goals (session_id, objective, status, agent_kind, started_at, updated_at)
      VALUES ('s1', 'All tests pass', 'active', 'claude-code', 1, 1);
    INSERT INTO schedules (id, name, cron_expr, timezone, recurring, next_fire_at, created_at, updated_at)
      VALUES ('once', 'Publish', '', 'UTC', 0, 5, 1, 1), ('daily', 'Look', '', 'UTC', 1, 5, 1, 1);
    INSERT INTO orca_workers (id, team_id, session_id, status, created_at, updated_at)
      VALUES ('w1', 't1', 's1', 'running', 1, 1);
  `)
  connection.close()
  for (const [file, text] of Object.entries(OWNED)) {
    fs.mkdirSync(path.dirname(path.join(userDataDir, file)), { recursive: true })
    fs.writeFileSync(path.join(userDataDir, file), text)
  }
})
afterEach(() => fs.rmSync(userDataDir, { recursive: true }))

/**
 * Not all of this is to be copied: `ALL` below expects one secret and one file, so the account's
 * own session and the chat attachment stay behind.
 */
const OWNED = {
  'safe-storage/owner_local_api_key.enc': 'cipher',
  'safe-storage/auth_session.enc': 'the account itself',
  'owners/local/drafts/new.json': '{}',
  'owners/local/chat-attachments/a.bin': 'a picture',
}
const databaseOf = (owner: string) => ownerDatabasePath(userDataDir, owner)
/**
 * Made anew for each call, so `settle` can know of an earlier `adopt` only by what is on disk, as
 * after a restart.
 */
const belongings = () => createOwnerBelongings(userDataDir)
const adopt = (owner: string) => adoptLocalProfile(userDataDir, owner, belongings())
const settle = (owner: string | null) => settleAdoption(userDataDir, owner, belongings())

/** What an owner has, by what the next start would read. */
function inventory(owner: string) {
  const { dataOwnerStorageKey, ownerDir } = createOwnerFolders(userDataDir, () => null)
  const key = dataOwnerStorageKey(owner)
  const secrets = fs.readdirSync(path.join(userDataDir, 'safe-storage')).filter((name) => name.includes(`_${key}_`))
  const folder = ownerDir(owner)
  const files = fs.existsSync(folder) ? fs.readdirSync(folder, { recursive: true, withFileTypes: true }) : []
  return {
    sessions: read(owner, 'SELECT title FROM sessions'),
    secrets: secrets.length,
    files: files.filter((entry) => entry.isFile()).map(({ name }) => name),
  }
}
function read(owner: string, sql: string): unknown {
  // Null tells a missing database from one without rows.
  if (!fs.existsSync(databaseOf(owner))) return null
  const connection = new Sqlite(databaseOf(owner), { fileMustExist: true })
  try {
    expect(connection.pragma('integrity_check', { simple: true })).toBe('ok')
    return connection.prepare(sql).pluck().all()
  } finally {
    connection.close()
  }
}
const ALL = { sessions: ['Fix the parser'], secrets: 1, files: ['new.json'] }
const NOTHING = { sessions: null, secrets: 0, files: [] }

test('an account gets the sessions, keys and files, and no other one can have them any more', async () => {
  expect(await adopt(ACCOUNT)).toBe('adopted')
  expect(isAdoptionOpen(userDataDir, ACCOUNT)).toBe(true)
  expect(await settle(ACCOUNT)).toBe('finalized')
  expect(isAdoptionOpen(userDataDir, ACCOUNT)).toBe(false)
  expect(inventory(ACCOUNT)).toEqual(ALL)
  expect(fs.statSync(databaseOf(ACCOUNT)).mode & 0o777).toBe(0o600)
  expect(read('local', 'SELECT title FROM sessions')).toEqual(['Fix the parser'])
  // What was still to be done is done once.
  expect(read(ACCOUNT, 'SELECT session_id FROM agent_input_queue_snapshots')).toEqual(['s1'])
  expect(read('local', 'SELECT session_id FROM agent_input_queue_snapshots')).toEqual([])
  expect(read('local', 'SELECT active_turn_started_at FROM sessions')).toEqual([null])
  const open = `SELECT status FROM session_goals UNION ALL SELECT status FROM orca_workers
    UNION ALL SELECT status FROM schedules WHERE id = 'once' UNION ALL SELECT status FROM schedules WHERE id = 'daily'`
  expect([read(ACCOUNT, open), read('local', open)]).toEqual([
    ['active', 'running', 'active', 'active'],
    ['paused', 'idle', 'paused', 'active'],
  ])

  // The local database is still there, but the claim on it is final, so another account gets
  // nothing.
  expect(await adopt(OTHER)).toBe('nothing')
  expect(inventory(OTHER)).toEqual(NOTHING)
})

test('nothing that an account has already is replaced', async () => {
  // This is no database at all: that the file exists is enough to leave it alone.
  fs.writeFileSync(databaseOf(ACCOUNT), 'its own')
  expect(await adopt(ACCOUNT)).toBe('existing')
  expect(fs.readFileSync(databaseOf(ACCOUNT), 'utf8')).toBe('its own')
})

/**
 * Only changes made through these functions are counted; what SQLite writes natively is not.
 */
const CHANGES = ['writeSync', 'writeFileSync', 'renameSync', 'linkSync', 'rmSync', 'copyFileSync', 'mkdirSync'] as const

/** From one moment on nothing reaches the disk any more, also no clean-up. False once the work ends before that. */
async function dieAfter(changes: number, work: () => Promise<unknown>): Promise<boolean> {
  const real = CHANGES.map((name) => [name, fs[name] as (...args: unknown[]) => unknown] as const)
  let left = changes
  for (const [name, change] of real) {
    const counted = (...args: unknown[]) => {
      // With `changes` at 2, two calls get through and the third throws, as does each one after
      // it. `left` is then below 0, which is how the end of the function knows that something was
      // cut off.
      if (left-- <= 0) throw new Error('killed')
      return change(...args)
    }
    // Modules that import the default of `node:fs` share this one object, so the code under test
    // meets the replacement too.
    Object.assign(fs, { [name]: counted })
  }
  await work().catch(() => {})
  // The real functions must be back before the caller settles or looks at the disk.
  for (const [name, change] of real) Object.assign(fs, { [name]: change })
  return left < 0
}

test('killed at any moment of an adoption that nobody has committed, nothing is left of it', async () => {
  for (let changes = 0; await dieAfter(changes, () => adopt(ACCOUNT)); changes++) {
    // Settling for another owner than the claim's takes the attempt back, so the next round starts
    // afresh. The last round, which nothing interrupts, skips this and leaves the adopted account
    // for the check after the loop.
    await settle('local')
    expect(inventory(ACCOUNT), `after ${changes} changes`).toEqual(NOTHING)
    expect(readClaim(claimMarkerPath(userDataDir))).toBeNull()
  }
  expect(inventory(ACCOUNT)).toEqual(ALL)
  // And killed while that is taken back.
  for (let changes = 0; await dieAfter(changes, () => settle('local')); changes++) {
    expect(read('local', 'SELECT title FROM sessions')).toEqual(['Fix the parser'])
  }
  expect(inventory(ACCOUNT)).toEqual(NOTHING)
  expect(inventory('local').secrets).toBe(1)
})

test('killed at any moment after the account was committed, its data is whole with the next start', async () => {
  await adopt(ACCOUNT)
  for (let changes = 0; await dieAfter(changes, () => settle(ACCOUNT)); changes++) {
    expect(inventory(ACCOUNT), `after ${changes} changes`).toEqual(ALL)
  }
  // Without a token the claim is final, so settling for the local owner below must not undo it.
  expect(readClaim(claimMarkerPath(userDataDir))).toEqual({ ownerId: ACCOUNT, claimedAt: expect.any(Number) })
  await settle('local')
  expect(inventory(ACCOUNT)).toEqual(ALL)
})
