/*
 * Puts whole slimming runs to work on a real SQLite database and checks what is left in its tables
 * and on disk. Before each test a fresh folder gets a database with four tasks of 300 messages
 * each. `order` writes the scheduled state, then `start` lets a forked helper do the work as a
 * start of the app would, or `runHere` does it in this process. `readDatabase` checks the tables
 * and reduces them to counts that can be compared. The folder and the database path are shared
 * module variables, which the helpers read when they are called.
 */
import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { SlimmingPhase } from '@marnu/maker-shared/channels'
import Sqlite from 'better-sqlite3'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { startHelper } from '../../../shell/helpers'
import type { Shell } from '../../../shell/types'
import { openWithPragmas } from '../dbConnection'
import { runMigrationReplay } from '../migrationReplay'
import { acquireSchemaMigrationReaderLease, releaseSchemaLease } from '../schemaLease'
import { ensureCjkFtsTempTriggersInstalled } from '../search'
import { assertTablesSound } from '../soundness'
import { buildWorkers, migrationsDir } from '../testing/workers'
import { loadSqliteVec } from '../vectorExtension'
import { resolveSqliteVecPath } from '../vectorExtensionPath'
import { assertSlimmingDiskSpace } from './diskSpace'
import { LET_GO_KEY } from './removeTasks'
import { runSlimming } from './runSlimming'
import { readSlimmingOutcome, runScheduledSlimming } from './scheduledRun'
import { maintenancePaths } from './slimmingPaths'
import { type DbSlimmingRequest, readSlimmingState, writeSlimmingState } from './slimmingRecords'

const DAY_MS = 24 * 60 * 60_000
/**
 * Taken once, so that the ages of the tasks and the `usedBefore` of an order are measured from the
 * same moment.
 */
const now = Date.now()
const logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

let workersDir: string
let userDataDir: string
let databasePath: string
beforeAll(async () => {
  // The helper is a process of its own and needs a built script, which `start` passes on as a
  // folder. One build serves all tests.
  workersDir = await buildWorkers('src/workers/dbSlimmingMaintenanceProcess.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true }))
beforeEach(async () => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-slimming-'))
  databasePath = path.join(userDataDir, 'marnu-local.db')
  await fillDatabase()
})
afterEach(() => fs.rmSync(userDataDir, { recursive: true }))

/** Name, status and the days since it was used last. */
const TASKS = [
  ['kept', 'active', 400],
  ['recent', 'archived', 2],
  ['forgotten', 'archived', 400],
  ['trashed', 'deleted', 1],
] as const

async function fillDatabase() {
  const connection = openWithPragmas(databasePath)
  await runMigrationReplay(connection, { migrationsDir })
  // SQLite drops temporary triggers with their connection, so they have to be on this one before
  // the messages are inserted.
  ensureCjkFtsTempTriggersInstalled(connection)
  const session = connection.prepare(
    'INSERT INTO sessions (id, title, status, created_at, updated_at) VALUES (?, ?, ?, 0, ?)',
  )
  const message = connection.prepare(
    "INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, ?, ?, 'user', ?, 0)",
  )
  connection.transaction(() => {
    for (const [name, status, days] of TASKS) {
      session.run(name, `title of ${name}`, status, now - days * DAY_MS)
      for (let index = 0; index < 300; index++) {
        const id = `${name}-${index}`
        // Just the first message of a task names files: one of its own and one that all four tasks
        // share. The shared one must outlive the tasks that go, as others still name it.
        const files = index ? [] : [{ path: `/files/${name}.bin` }, { path: '/files/shared.bin' }]
        // A UUID has 36 characters, so each text is about 3,600 long and the 1,200 messages take
        // over 4 MB. That makes the shrinking measurable, and the task's name in the text makes it
        // findable by search.
        message.run(id, name, id, JSON.stringify({ text: `${name} said ${randomUUID().repeat(100)}`, files }))
      }
    }
  })()
  connection.close()
}

/**
 * By default all four tasks are listed, so the run itself must spare `kept`, which is active, and
 * `recent`, used 2 days ago and so after the limit of 180. The 600 messages are those of
 * `forgotten` and `trashed`.
 */
async function order(more: Partial<DbSlimmingRequest> = {}): Promise<DbSlimmingRequest> {
  const request: DbSlimmingRequest = {
    id: randomUUID(),
    ownerId: 'local',
    databasePath,
    userDataDir,
    archiveAgeMonths: 6,
    taskIds: TASKS.map(([name]) => name),
    usedBefore: now - 180 * DAY_MS,
    deletedTaskCount: 1,
    archivedTaskCount: 1,
    messageCount: 600,
    beforeBytes: fs.statSync(databasePath).size,
    reclaimableBytes: 0,
    backupEnabled: false,
    ...more,
  }
  await writeSlimmingState({ phase: 'scheduled', request })
  return request
}

/** A start of the app. With `killAt` its helper is killed some time after it has told of this phase. */
async function start(killAt?: { readonly phase: SlimmingPhase; readonly afterMs?: number }) {
  // `runScheduledSlimming` does not tell which process it has started, so the wrapped
  // `startHelper` notes it. A second attempt overwrites the pid, and is therefore killed at the
  // same phase too.
  let pid: number | undefined
  const helpers: Pick<Shell, 'startHelper'> = {
    startHelper(script, options) {
      const helper = startHelper(workersDir, script, options)
      pid = helper.pid
      return helper
    },
  }
  const run = runScheduledSlimming({
    shell: helpers,
    databasePath,
    logger,
    cancel: new AbortController().signal,
    onProgress({ phase }) {
      if (phase !== killAt?.phase || pid === undefined) return
      // Kept apart from `pid`, since a second helper may have replaced that by the time the delay
      // is over.
      const killed = pid
      // The helper may have ended by then, and `process.kill` throws for a process that is gone.
      // That is no failure of the test.
      void delay(killAt.afterMs ?? 0)
        .then(() => process.kill(killed, 'SIGKILL'))
        .catch(() => {})
    },
  })
  await run
  return readSlimmingOutcome(databasePath)
}

function readDatabase(file = databasePath) {
  const connection = openWithPragmas(file, { fileMustExist: true })
  try {
    // Comes first, so that a damaged file fails here and not as a puzzling difference in the
    // counts.
    assertTablesSound(connection)
    // A task without messages has no group, so it is absent from the result instead of being there
    // with 0.
    const messages = connection.prepare('SELECT session_id, count(*) FROM messages GROUP BY 1').raw().all()
    // Asks the full-text index and not the messages, to show that the index has lost the removed
    // texts as well.
    const found = (word: string) =>
      connection.prepare('SELECT count(*) FROM messages_fts WHERE messages_fts MATCH ?').pluck().get(word)
    const statuses = connection.prepare('SELECT id, status FROM sessions').raw().all()
    const letGo = connection.prepare('SELECT value FROM migration_meta WHERE key = ?').pluck().get(LET_GO_KEY)
    return {
      messages: Object.fromEntries(messages as [string, number][]),
      statuses: Object.fromEntries(statuses as [string, string][]),
      found: { forgotten: found('forgotten'), kept: found('kept') },
      letGo: letGo && JSON.parse(letGo as string),
    }
  } finally {
    connection.close()
  }
}

const WHOLE = { kept: 300, recent: 300, forgotten: 300, trashed: 300 }
/**
 * A finished backup, `marnu-local.db.slimming-backup`, does not match and may stay.
 */
const remains = () =>
  fs.readdirSync(userDataDir).filter((name) => /slimming-.*(copy|work|rollback|candidate)/.test(name))

/** A connection that knows the vectors of messages. */
function openVectors() {
  // A `vec0` table can be used only on a connection that has the extension loaded.
  const connection = openWithPragmas(databasePath)
  expect(loadSqliteVec(connection, resolveSqliteVecPath())).toMatchObject({ loaded: true })
  return connection
}

test('the vectors of messages go with them, and what the last run has left is not forgotten', async () => {
  const connection = openVectors()
  // The rowid of a vector is the id of its job: 1 belongs to a message of `forgotten`, 2 to one of
  // `kept`. The entry in `migration_meta` plays what an earlier run has let go of, which the new
  // run must add to and not replace.
  connection.exec(`
    CREATE VIRTUAL TABLE vectors USING vec0(embedding float[2]);
    INSERT INTO embedding_jobs (id, source, source_id, model_id, vec_table, scheduled_at)
      VALUES (1, 'chat', 'forgotten-0', 'm', 'vectors', 0), (2, 'chat', 'kept-0', 'm', 'vectors', 0);
    INSERT INTO vectors (rowid, embedding) VALUES (1, '[1, 0]'), (2, '[0, 1]');
    INSERT INTO migration_meta VALUES ('${LET_GO_KEY}', '{"taskIds":["earlier"],"attachments":[]}');
  `)
  connection.close()
  await order()
  await start()
  const after = openVectors()
  expect(after.prepare('SELECT rowid FROM vectors').pluck().all()).toEqual([2])
  expect(after.prepare('SELECT id FROM embedding_jobs').pluck().all()).toEqual([2])
  after.close()
  expect(readDatabase().letGo.taskIds).toEqual(['earlier', 'forgotten'])
})

test('old archived tasks and the remains of deleted ones go, and the file shrinks', async () => {
  const { beforeBytes } = await order()
  expect(await start()).toMatchObject({ status: 'completed', taskCount: 2, backupPath: null })
  // The session rows stay when their messages go; `forgotten` merely becomes deleted. `trashed`
  // was deleted before, so its id is not let go of again, though its file is. `/files/shared.bin`
  // is missing from the list because `kept` and `recent` still name it.
  expect(readDatabase()).toEqual({
    messages: { kept: 300, recent: 300 },
    statuses: { kept: 'active', recent: 'archived', forgotten: 'deleted', trashed: 'deleted' },
    found: { forgotten: 0, kept: 300 },
    letGo: { taskIds: ['forgotten'], attachments: ['/files/forgotten.bin', '/files/trashed.bin'] },
  })
  // Half of the messages are gone, so about half the size is expected. The limit of 0.7 leaves
  // room for what does not shrink with them.
  expect(fs.statSync(databasePath).size).toBeLessThan(0.7 * beforeBytes)
  expect(remains()).toEqual([])
})

test.each([
  ['beside the database', undefined],
  ['in another folder', 'elsewhere'],
])('the backup %s holds everything, and replaces the one before', async (_, folder) => {
  const backupDirectory = folder && path.join(userDataDir, folder)
  if (backupDirectory) fs.mkdirSync(backupDirectory)
  const backupPath = path.join(backupDirectory ?? userDataDir, 'marnu-local.db.slimming-backup')
  const earlier = path.join(userDataDir, 'earlier.slimming-backup')
  // One old backup lies where the new one will go, the other under a different name that only the
  // JSON record knows. Both have to give way.
  for (const file of [backupPath, earlier]) fs.writeFileSync(file, 'an earlier one')
  fs.writeFileSync(
    path.join(userDataDir, 'database-slimming-backups.json'),
    JSON.stringify({ owners: { local: { currentPath: earlier, stalePaths: [] } } }),
  )
  await order({ backupEnabled: true, ...(backupDirectory && { backupDirectory }) })
  expect(await start()).toMatchObject({ status: 'completed', backupPath })
  expect(readDatabase(backupPath).messages).toEqual(WHOLE)
  expect(readDatabase().messages).toEqual({ kept: 300, recent: 300 })
  expect(fs.existsSync(earlier)).toBe(false)
  expect(remains()).toEqual([])
})

// `finalizing` comes three times with different delays, so that the kill can hit different moments
// of the last phase.
test.each<[SlimmingPhase, number]>([
  ['preparing', 0],
  ['backing-up', 0],
  ['copying', 0],
  ['cleaning', 0],
  ['compacting', 0],
  ['verifying', 0],
  ['finalizing', 0],
  ['finalizing', 1],
  ['finalizing', 6],
])('killed while %s (after %i ms), it is finished or undone', async (phase, afterMs) => {
  const backupDirectory = path.join(userDataDir, 'elsewhere')
  fs.mkdirSync(backupDirectory)
  await order({ backupEnabled: true, backupDirectory })
  const outcome = await start({ phase, afterMs })
  // Timing decides which of the two ends is reached, so both are accepted. What is not accepted is
  // a report that disagrees with the database.
  const isDone = outcome?.status === 'completed'
  if (!isDone) expect(outcome).toEqual({ status: 'failed', reason: 'interrupted' })
  expect(readDatabase().messages).toEqual(isDone ? { kept: 300, recent: 300 } : WHOLE)
  expect(remains()).toEqual([])
})

test('a run that was cut off in the middle of the swap', async () => {
  const request = await order({ backupEnabled: true })
  const { work, rollback, backupFinal = '' } = maintenancePaths(request)
  // Before it: half of the old database was put aside.
  fs.writeFileSync(work, 'the new one')
  // The work copy still exists, which says that the swap has not happened. So the database must be
  // kept and this incomplete rollback must not be put in its place.
  fs.writeFileSync(rollback, 'half of the old')
  await writeSlimmingState({ phase: 'replacing', request })
  expect(await start()).toEqual({ status: 'failed', reason: 'interrupted' })
  expect(readDatabase().messages).toEqual(WHOLE)
  // After it: the old one waits for its name.
  fs.copyFileSync(databasePath, rollback)
  // The first start has left a finished state, which a start does not touch, so the phase is
  // written anew. With the work copy gone, the swap now counts as done and the rollback becomes
  // the backup.
  await writeSlimmingState({ phase: 'replacing', request })
  expect(await start()).toMatchObject({ status: 'completed', backupPath: backupFinal })
  expect(readDatabase(backupFinal).messages).toEqual(WHOLE)
  expect(remains()).toEqual([])
})

test('what was used since the scan stays', async () => {
  await order({ taskIds: ['forgotten', 'trashed'] })
  const connection = new Sqlite(databasePath)
  // Only the status changes; the last use stays 400 days ago. The run must look at the tasks as
  // they are now and not rely on the ids it was given.
  connection.prepare("UPDATE sessions SET status = 'active' WHERE id = 'forgotten'").run()
  connection.close()
  await start()
  expect(readDatabase().messages).toEqual({ kept: 300, recent: 300, forgotten: 300 })
})

test('a damaged database is left to the repair', async () => {
  await order()
  const file = fs.openSync(databasePath, 'r+')
  // Overwrites the bytes from 400,000 to 600,000. The header at the start of the file stays as it
  // was, so the damage lies within the content.
  fs.writeSync(file, Buffer.alloc(200_000, 7), 0, 200_000, 400_000)
  fs.closeSync(file)
  // Read after the damage, so that the comparison below shows the run has left even a broken file
  // byte for byte alone.
  const damaged = fs.readFileSync(databasePath)
  expect(await start()).toEqual({ status: 'failed', reason: 'integrity-check-failed' })
  expect(fs.readFileSync(databasePath).equals(damaged)).toBe(true)
  expect(fs.existsSync(`${databasePath}.suspect`)).toBe(true)
})

/** In this process, so that a test can come between the steps. */
async function runHere(onPhase: (phase: SlimmingPhase) => void = () => {}) {
  const state = readSlimmingState(databasePath)
  if (!state) throw new Error('nothing was ordered')
  // Nothing here asks for a commit: `beforeReplacement` resolves at once. With `inUseWaitMs` at 0
  // a test with a busy database does not have to wait.
  const { status, ...result } = await runSlimming(state, {
    log: () => undefined,
    loadVectorExtension: () => false,
    onProgress: ({ phase }) => onPhase(phase),
    beforeReplacement: async () => undefined,
    inUseWaitMs: 0,
  })
  // Once `status` is split off, TypeScript no longer links it to `reason`, hence the second check
  // with `in`.
  return status === 'failed' && 'reason' in result ? result.reason : status
}

test('a database that another app uses is left alone', async () => {
  await order()
  // Held during the run, as another app with the database open would hold it, and released before
  // the database is read.
  const lease = await acquireSchemaMigrationReaderLease(databasePath)
  expect(await runHere()).toBe('database-in-use')
  if (lease.acquired) releaseSchemaLease(lease.lease)
  expect(readDatabase().messages).toEqual(WHOLE)
})

test.each<SlimmingPhase>(['copying', 'compacting'])('a disk that is full while %s costs nothing', async (when) => {
  const disk = path.join(userDataDir, 'disk')
  fs.mkdirSync(disk)
  // A small file system in memory can be filled without harm to the real disk.
  const mounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=160m', 'none', disk])
  if (mounted.status !== 0) return // only root may mount
  try {
    fs.copyFileSync(databasePath, path.join(disk, 'some.db'))
    // `order`, `runHere` and `readDatabase` all follow this variable; `beforeEach` sets it anew
    // for the next test.
    databasePath = path.join(disk, 'some.db')
    await order()
    const filler = path.join(disk, 'filler')
    const reason = await runHere((phase) => {
      // Writes until no space is left. `spawnSync` blocks, so the disk is full before the callback
      // returns to the run.
      if (phase === when) spawnSync('sh', ['-c', `cat /dev/zero > ${filler}`])
    })
    expect(reason).toBe('insufficient-space')
    fs.rmSync(filler)
    expect(readDatabase().messages).toEqual(WHOLE)
    expect(fs.readdirSync(disk).filter((name) => /copy|work|rollback/.test(name))).toEqual([])
  } finally {
    // A lazy unmount detaches the disk even while something is still open on it, so that
    // `afterEach` can remove the folder.
    spawnSync('umount', ['--lazy', disk])
  }
})

test('nothing is begun that would not fit', async () => {
  const backupDirectory = path.join(userDataDir, 'a file')
  fs.writeFileSync(backupDirectory, '')
  const request = await order({ backupEnabled: true, backupDirectory })
  // The free space is passed in, so no disk has to be full. `null` stands for an amount that is
  // not known and must not by itself stop a run.
  const check = (free: number | null, more = {}) =>
    assertSlimmingDiskSpace(maintenancePaths({ ...request, ...more }), request, () => free)
  expect(() => check(null)).toThrow('backup destination is not a directory')
  // Nothing can lie below a plain file, so this folder cannot be reached at all, unlike the one
  // above, which exists but is no directory.
  expect(() => check(null, { backupDirectory: `${backupDirectory}/x` })).toThrow('backup destination is unavailable')
  expect(() => check(null, { backupEnabled: false })).not.toThrow()
  expect(() => check(1000, { backupEnabled: false })).toThrow(/^database volume needs \d+ bytes but only 1000/)
})

test('when the new database turns out bad, the old one is back', async () => {
  const request = await order()
  // There is no work copy, so the swap counts as done, yet what lies under the database's name is
  // unreadable. The rollback is the only whole copy and has to return.
  fs.copyFileSync(databasePath, maintenancePaths(request).rollback)
  fs.writeFileSync(databasePath, 'no database at all')
  await writeSlimmingState({ phase: 'replacing', request })
  expect(await runHere()).not.toBe('completed')
  expect(readDatabase().messages).toEqual(WHOLE)
  expect(remains()).toEqual([])
})
