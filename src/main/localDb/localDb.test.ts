/*
 * Tests the local database from the outside, with real worker builds, real files and, where a
 * crash or a second process matters, separate host processes. Most tests follow one path:
 * writeAliases runs a full start, write and stop, then a migration is added or bytes are
 * overwritten, and a new start has to cope with it. Rows of project_aliases serve as the evidence
 * of what was kept or lost. Each test has its own user data directory and its own copy of the
 * migrations, while the built workers are shared.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createLocalDb, type LocalDb, type LocalDbOptions } from './index'
import { startHost } from './testing/hostProcess'
import { buildWorkers, migrationsDir as shippedMigrations } from './testing/workers'

let workersDir: string
let userDataDir: string
let migrationsDir: string
let dbPath: string
/**
 * Holds what openLocalDb has made, so that a test that fails midway still has its databases
 * disposed of before the directory goes. Some are disposed of twice, as writeAliases does it as
 * well.
 */
let open: LocalDb[] = []

beforeAll(async () => {
  workersDir = await buildWorkers('src/main/localDb/testing/testHost.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true }))
beforeEach(() => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-db-'))
  dbPath = path.join(userDataDir, 'marnu-local.db')
  migrationsDir = path.join(userDataDir, 'migrations')
  // A copy, since addMigration writes into this directory and must not touch the shipped
  // migrations.
  fs.cpSync(shippedMigrations, migrationsDir, { recursive: true })
})
afterEach(async () => {
  await Promise.all(open.map((localDb) => localDb.dispose()))
  open = []
  fs.rmSync(userDataDir, { recursive: true })
})

function openLocalDb(options: Partial<LocalDbOptions> = {}): LocalDb {
  const silent = () => undefined
  const logger = { debug: silent, info: silent, warn: silent, error: silent, fatal: silent }
  // Puts the values into the text, so that a test can look for a file name in a message.
  const text = (key: string, values = {}) => `${key} ${JSON.stringify(values)}`
  const localDb = createLocalDb({ userDataDir, migrationsDir, workersDir, text, logger, ...options })
  open.push(localDb)
  return localDb
}

const INSERT = 'INSERT INTO project_aliases (project_key, alias, updated_at) VALUES (?, ?, 1)'

/**
 * Every call is a start of its own: migrations added before it are run by it, even when no names
 * are given.
 */
async function writeAliases(...names: string[]) {
  const localDb = openLocalDb()
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  // The long alias gives the rows weight: 50 of them take over 100,000 bytes, so damage to a share
  // of the file hits rows.
  for (const name of names) await localDb.getDbClient().exec(INSERT, [name, 'x'.repeat(2000)])
  await localDb.dispose()
}

async function readAliases(localDb: LocalDb) {
  const rows = await localDb.getDbClient().query<{ name: string }>('SELECT project_key AS name FROM project_aliases')
  return rows.map((row) => row.name)
}

/**
 * Leaves out the log and shared-memory files of SQLite, so that one backup counts as one.
 */
const filesBeside = (part: string) =>
  fs.readdirSync(userDataDir).filter((name) => name.includes(part) && !/-(wal|shm)$/.test(name))
const addMigration = (name: string, content: string) => fs.writeFileSync(path.join(migrationsDir, name), content)

test('a process killed in the middle of its writes loses none that were acknowledged', async () => {
  const acknowledged: unknown[] = []
  const host = startHost({ userDataDir, migrationsDir, workersDir, steps: ['start', 'write'] }, (answer) => {
    if ('written' in answer) acknowledged.push(`row ${answer.written}`)
    // SIGKILL can't be caught, so neither the host nor its worker gets to close the database.
    if (acknowledged.length === 4000) host.child.kill('SIGKILL')
  })
  expect(await host.answers).not.toContainEqual({ finished: true })
  // A clean close of the last connection would have removed the log.
  expect(fs.statSync(`${dbPath}-wal`).size).toBeGreaterThan(0)

  const localDb = openLocalDb()
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  const stored = new Set(await readAliases(localDb))
  // Checked in one direction only: a row may be stored although the kill came before its
  // acknowledgement.
  expect(acknowledged.filter((name) => !stored.has(name as string))).toEqual([])
  expect(await localDb.getDbClient().queryOne('PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' })
})

test('a worker that ends as it begins keeps nobody waiting, and leaves the database free', async () => {
  // The shared build must stay whole for the other tests, so a copy is broken.
  const broken = path.join(userDataDir, 'workers')
  fs.cpSync(workersDir, broken, { recursive: true })
  fs.writeFileSync(path.join(broken, 'database.js'), 'process.exit(3)')
  expect(await openLocalDb({ workersDir: broken }).ensureReady('local')).toMatchObject({ ready: false })
  // Uses the same database with the intact worker, and would fail if the one that died still held
  // it.
  await writeAliases('a')
})

test('a migration that fails half-way leaves the old database with all rows, and a backup', async () => {
  await writeAliases('a', 'b')
  addMigration('0101_first.sql', "DELETE FROM project_aliases WHERE project_key = 'a';")
  // Fails at its second statement, when the rows are already deleted.
  addMigration('0102_second.sql', 'DELETE FROM project_aliases; INSERT INTO nowhere VALUES (1);')
  const localDb = openLocalDb()
  expect(await localDb.ensureReady('local')).toMatchObject({ ready: false, error: { code: 'MIGRATION_FAILED' } })
  expect(localDb.tryGetDbClient()).toBeNull()
  // 'a' must be there as well, although 0101 by itself succeeds: a failure undoes the pending
  // migrations together.
  for (const name of ['marnu-local.db', ...filesBeside('.bak.')]) {
    const file = new Sqlite(path.join(userDataDir, name), { readonly: true })
    expect(file.prepare('SELECT project_key FROM project_aliases').pluck().all()).toEqual(['a', 'b'])
    file.close()
  }
  expect(filesBeside('.bak.')).toHaveLength(1)

  // Replaces the broken file under the same name. The retry now runs both migrations, and 0101
  // deletes 'a'.
  addMigration('0102_second.sql', 'CREATE TABLE somewhere (id TEXT);')
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  expect(await readAliases(localDb)).toEqual(['b'])
})

test('a table that a migration rebuilds keeps the rows of its child tables', async () => {
  addMigration(
    '0101_parent.sql',
    `CREATE TABLE parent (id INTEGER PRIMARY KEY);
     CREATE TABLE child (parent_id INTEGER REFERENCES parent (id) ON DELETE CASCADE);
     INSERT INTO parent VALUES (1); INSERT INTO child VALUES (1);`,
  )
  await writeAliases()
  // With foreign keys enforced, DROP TABLE first deletes the rows of the parent, and the cascade
  // would empty `child`.
  addMigration(
    '0102_rebuild.sql',
    `CREATE TABLE next (id INTEGER PRIMARY KEY, name TEXT); INSERT INTO next (id) SELECT id FROM parent;
     DROP TABLE parent; ALTER TABLE next RENAME TO parent;`,
  )
  const localDb = openLocalDb()
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  expect(await localDb.getDbClient().query('SELECT * FROM child')).toEqual([{ parent_id: 1 }])
  await localDb.dispose()

  // The other side of that: the child row now points to nothing, and the start has to report this
  // instead of accepting it.
  addMigration('0103_orphan.sql', 'DELETE FROM parent;')
  expect(await openLocalDb().ensureReady('local')).toMatchObject({ error: { code: 'MIGRATION_FAILED' } })
})

test('of two processes that open an old database at the same moment one migrates and both work', async () => {
  await writeAliases('a')
  // Counts to two million so that the migration lasts long enough for both processes to meet in
  // it.
  const slow =
    'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000000) SELECT count(*) FROM n'
  // Has no IF NOT EXISTS, so a second run of it would fail.
  addMigration('0101_once.sql', `CREATE TABLE once (id INTEGER); INSERT INTO once ${slow};`)
  const steps = ['start', 'count']
  const hosts = [1, 2].map(() => startHost({ userDataDir, migrationsDir, workersDir, steps }))
  // Both hosts are already running; only their answers are awaited in turn.
  for (const host of hosts) expect(await host.answers).toEqual([{ ready: true }, { rows: 1 }])
  expect(filesBeside('.bak.')).toHaveLength(1)
})

test('an owner who is no longer wanted leaves nothing behind, and a second instance joins the running one', async () => {
  await writeAliases('a')
  const localDb = openLocalDb()
  // Both calls are made before either can finish, so the later owner supersedes the earlier one.
  const [stale, ready] = await Promise.all([localDb.ensureReady('someone'), localDb.ensureReady('local')])
  expect(stale).toMatchObject({ error: { code: 'STALE_OWNER' } })
  expect(ready).toEqual({ ready: true })
  const snapshot = localDb.getCurrentDbClientSnapshot()
  expect(snapshot?.userId).toBe('local')
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  // Compares identity: asking again for the current owner must not replace the client.
  expect(localDb.getCurrentDbClientSnapshot()).toBe(snapshot)

  const second = openLocalDb()
  expect(await second.ensureReady('local')).toEqual({ ready: true })
  await second.getDbClient().exec(INSERT, ['b', 'from the second'])
  expect(await readAliases(localDb)).toEqual(['a', 'b'])

  // Not awaited on purpose. The writes are still under way when close is called, and each must be
  // fulfilled, though new callers are turned away at once.
  const lastWords = Array.from({ length: 500 }, (_, index) => localDb.getDbClient().exec(INSERT, [`last ${index}`, '']))
  const closing = localDb.close()
  expect(() => localDb.getDbClient()).toThrow('not ready')
  await closing
  await Promise.all(lastWords)
  expect(await localDb.ensureReady('other')).toEqual({ ready: true })
  // Another owner has a database of his own, so none of the rows above appear.
  expect(await readAliases(localDb)).toEqual([])
})

/** Runs a host with the user data on a disk of its own, which only that process sees, and brings the database back. */
async function runOnDisk(mountOptions: string, afterCopy: string, steps: readonly string[]) {
  const disk = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-disk-'))
  // The write-ahead log belongs to the database: a full disk can leave rows in it alone.
  const returnedDir = fs.mkdtempSync(path.join(userDataDir, 'returned-'))
  // In the script `$0` is the mount point and `$1` the user data. After the shift, `$@` is the
  // command of the host. The last step copies the files out before the mount vanishes with the
  // process.
  const script = `mount -t tmpfs -o ${mountOptions} none "$0" && cp "$1"/*.db "$0" && ${afterCopy} && shift && "$@" &&
    cp -r "$0"/. "${returnedDir}"`
  // Mounting needs root: others get it through `-r`, which maps them to root in a user namespace
  // of their own.
  const wrap = ['unshare', process.getuid?.() === 0 ? '-m' : '-rm', 'sh', '-c', script, disk, userDataDir]
  const answers = await startHost({ userDataDir: disk, migrationsDir, workersDir, steps }, undefined, wrap).answers
  // Succeeds only on an empty directory, which it is out here, because the mount was visible to
  // that process alone.
  fs.rmdirSync(disk)
  const returned = new Sqlite(path.join(returnedDir, 'marnu-local.db'))
  const rows = returned.prepare('SELECT count(*) FROM project_aliases').pluck().get()
  returned.close()
  return { answers, rows }
}

/**
 * Tries the same kind of mount once, so that systems that forbid it skip the test instead of
 * failing it.
 */
const canMount = spawnSync('unshare', [process.getuid?.() === 0 ? '-m' : '-rm', 'mount', '-t', 'tmpfs', 'none', '/mnt'])

test.skipIf(canMount.status !== 0)('a full or read-only disk costs no row, and the message names it', async () => {
  await writeAliases('a')
  const full = await runOnDisk('size=4m', 'true', ['start', 'write', 'count'])
  const written = full.answers.filter((answer) => 'written' in answer).length
  expect(written).toBeGreaterThan(100)
  expect(full.answers).toContainEqual({ failed: 'SQLITE_FULL' })
  // The one more is 'a' from before. With 150 acknowledged writes there must be 151 rows, so the
  // refused write left none.
  expect(full.answers.at(-1)).toEqual({ rows: written + 1 })

  addMigration('0101_more.sql', 'CREATE TABLE more (id TEXT);')
  // The same size was enough for a start without a pending migration. It is far below
  // BACKUP_DISK_MARGIN_BYTES, which is 64 MiB.
  const noRoom = await runOnDisk('size=4m', 'true', ['start'])
  expect(noRoom.answers).toMatchObject([{ ready: false, error: { code: 'DISK_FULL' } }])
  expect(noRoom.rows).toBe(1)
  // Made read-only after the copy, since the database has to get there first.
  const readOnly = await runOnDisk('size=4m', 'mount -o remount,ro "$0"', ['start'])
  expect(readOnly.answers).toMatchObject([{ ready: false, error: { code: 'DIRECTORY_NOT_WRITABLE' } }])
})

/** Overwrites a part of a file, given in shares of its length. */
function damage(file: string, from: number, to: number) {
  const bytes = fs.readFileSync(file)
  // The length stays the same. Of 100,000 bytes, the shares 0.89 and 0.91 overwrite those from
  // 89,000 up to, but not including, 91,000.
  bytes.fill(0xa5, Math.floor(bytes.length * from), Math.floor(bytes.length * to))
  fs.writeFileSync(file, bytes)
}

test('a damaged database is replaced by its backup and everything that can still be read', async () => {
  const old = Array.from({ length: 50 }, (_, index) => `old ${index}`)
  const recent = Array.from({ length: 50 }, (_, index) => `recent ${index}`)
  await writeAliases(...old)
  // Makes the next start migrate and so take a backup, which holds the old rows only. The recent
  // ones exist in the damaged file alone.
  addMigration('0101_more.sql', 'CREATE TABLE more (id TEXT);')
  await writeAliases(...recent)
  damage(dbPath, 0.89, 0.91)

  // The damage shows when the rows are read, and is mended before the answer.
  const reopened = vi.fn()
  const localDb = openLocalDb({ onReopened: reopened })
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
  // readAliases would not do here: the damage has to be met in the table itself.
  await readAliasContents(localDb)
  const result = reopened.mock.calls[0]?.[0]
  expect(result).toMatchObject({ ready: true, notice: { code: 'RESTORED_FROM_BACKUP' } })
  const names = await readAliases(localDb)
  expect(names).toEqual(expect.arrayContaining(old))
  // More than the 50 of the backup: over 30 recent rows must have been read out of the damaged
  // file.
  expect(names.length).toBeGreaterThan(80)
  const [aside = ''] = filesBeside('.corrupt-')
  expect(JSON.stringify(result)).toContain(aside)
})

test('a damaged search index keeps no message from being stored and found', async () => {
  const localDb = openLocalDb()
  await localDb.ensureReady('local')
  const insert = `INSERT INTO messages (id, session_id, client_id, role, content, created_at)
    VALUES (?, 's', ?, 'user', '"hello"', 1)`
  await localDb.getDbClient().exec(insert, ['m1', 'c1'])
  await localDb.close()
  const file = new Sqlite(dbPath)
  // Lifts the protection that keeps SQLite's internal tables, such as those of a search index,
  // from being written directly.
  file.unsafeMode()
  // Spoils every block of the index, while the rows of `messages` stay whole.
  file.exec("PRAGMA writable_schema = ON; UPDATE messages_fts_data SET block = x'ffffffffffffff'")
  file.close()

  await localDb.ensureReady('local')
  const client = localDb.getDbClient()
  await client.exec(insert, ['m2', 'c2'])
  const found = await client.query("SELECT message_id AS id FROM messages_fts WHERE messages_fts MATCH 'hello'")
  // m1 was indexed before the damage, so finding it shows that the index was built again from the
  // messages.
  expect(found).toEqual([{ id: 'm1' }, { id: 'm2' }])
})

/**
 * NOT INDEXED keeps SQLite from answering out of an index, so the pages of the table are really
 * read.
 */
const readAliasContents = (localDb: LocalDb) =>
  localDb.getDbClient().query('SELECT alias FROM project_aliases NOT INDEXED')

test.each(['first', 'later'])(
  'a database without a backup keeps every row when the %s page of its schema is lost',
  async (page) => {
    const names = Array.from({ length: 50 }, (_, index) => `row ${index}`)
    await writeAliases(...names)
    const size = 4096
    const bytes = fs.readFileSync(dbPath)
    // Finds schema text behind the first page and goes back to the start of its page: text at byte
    // 10,000 gives page 2, which begins at 8192.
    const at = page === 'first' ? 0 : Math.floor(bytes.indexOf('CREATE TABLE', size) / size) * size
    bytes.fill(0xa5, at, at + size)
    fs.writeFileSync(dbPath, bytes)
    const localDb = openLocalDb()
    expect(await localDb.ensureReady('local')).toMatchObject({ ready: true })
    // Sorted on both sides, as rescued rows need not come back in their old order.
    expect((await readAliases(localDb)).toSorted()).toEqual(names.toSorted())
  },
)

test('with its beginning lost a database comes back from the newest backup that is sound', async () => {
  await writeAliases('first')
  addMigration('0101_one.sql', 'CREATE TABLE one (id TEXT);')
  await writeAliases('second')
  addMigration('0102_two.sql', 'CREATE TABLE two (id TEXT);')
  await writeAliases('third')
  // The time in the names sorts them by age. The older holds 'first', the newer 'first' and
  // 'second'.
  const [older = '', newer = ''] = filesBeside('.bak.').sort()
  damage(dbPath, 0, 0.5)
  // The beginning stays intact, so a look at the header alone would take this backup for sound.
  damage(path.join(userDataDir, newer), 0.2, 1)
  const localDb = openLocalDb()
  expect(await localDb.ensureReady('local')).toMatchObject({ ready: true, notice: { code: 'RESTORED_FROM_BACKUP' } })
  expect(await readAliases(localDb)).toEqual(['first'])
  await localDb.dispose()

  damage(dbPath, 0, 1)
  damage(path.join(userDataDir, older), 0, 1)
  const damaged = fs.readFileSync(dbPath)
  // With no sound copy left the start must fail and leave the file as it is, byte for byte,
  // instead of putting an empty database in its place.
  expect(await openLocalDb().ensureReady('local')).toMatchObject({ error: { code: 'DATABASE_DAMAGED' } })
  expect(fs.readFileSync(dbPath).equals(damaged)).toBe(true)
})
