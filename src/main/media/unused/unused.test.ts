/*
 * Tests the upkeep of the media store against real files, real SQLite databases and the real
 * search thread, all in a temporary folder that is new for each test. Files are stored through the
 * real store and then dated back, because age decides whether they may go. The tests cover what
 * counts as a name for a file, how long a sum is remembered, a database that can't be read, and a
 * race between storing and removing.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { blobUrl, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import Sqlite from 'better-sqlite3'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { buildWorkers } from '../../localDb/testing/workers'
import { UNUSED_AGE_MS } from '../limits'
import { createMediaFiles } from '../mediaStore'
import { createMediaUpkeep } from '.'

let root: string
let workersDir: string
beforeAll(async () => {
  // The search runs as a thread of its own and needs a built script, which one build provides for
  // all tests.
  workersDir = await buildWorkers('src/workers/unnamedMedia.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true, force: true }))
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-unused-'))
})
afterEach(() => fs.rmSync(root, { recursive: true, force: true }))

async function start() {
  const files = createMediaFiles(root)
  const upkeep = createMediaUpkeep({
    files,
    userDataDir: root,
    workersDir,
    router: { serve: () => () => {} },
    log: { info: vi.fn() },
    settlingMs: 0,
  })
  // Different content gives different files, while the same content is stored in the same place
  // again. `utimesSync` takes seconds, hence the division by 1000. An old file lies one second
  // beyond the limit, a young one is dated now.
  const keep = async (content: string, isOld = true) => {
    const { path: file, url } = await files.keep(Buffer.from(`GIF89a${content}`), 'image/gif')
    const storedAt = (Date.now() - (isOld ? UNUSED_AGE_MS + 1000 : 0)) / 1000
    fs.utimesSync(file, storedAt, storedAt)
    return { file, url }
  }
  return { files, upkeep, keep }
}

/** A database as an owner's, with the whole schema. */
async function createDatabase(name: string) {
  const { connection, close } = await createTestDatabase()
  // Copies the schema into a file under `root`, so the first database can be closed at once.
  connection.prepare('VACUUM INTO ?').run(path.join(root, name))
  close()
  const database = new Sqlite(path.join(root, name))
  database.pragma('journal_mode = WAL')
  const addSession = database.prepare(
    "INSERT INTO sessions (id, title, status, created_at, updated_at) VALUES (?, '', ?, 0, 0)",
  )
  const addMessage = database.prepare(
    "INSERT INTO messages (id, session_id, client_id, role, content, created_at, rewind_at) VALUES (?, ?, ?, 'user', ?, 0, ?)",
  )
  return {
    database,
    addSession: (id: string, status = 'active') => addSession.run(id, status),
    addMessage(sessionId: string, content: string, rewindAt: number | null = null) {
      const id = crypto.randomUUID()
      addMessage.run(id, sessionId, id, content, rewindAt)
    },
  }
}

test('only what nothing names any more goes, and only when it is old', async () => {
  const { upkeep, keep } = await start()
  const own = await createDatabase('marnu-local.db')
  const other = await createDatabase('marnu-somebody.db')
  // The name pattern for backups allows no further dot after `.bak.`, so `05.678Z` has to become
  // `05-678Z`, or the search would pass over this file.
  const backup = await createDatabase(`marnu-local.db.bak.${new Date().toISOString().replace(/[:.]/g, '-')}`)
  for (const { addSession } of [own, other, backup]) addSession('s')
  own.addSession('gone', 'deleted')
  const named = {
    said: await keep('said'),
    rewound: await keep('rewound'),
    waiting: await keep('waiting'),
    drafted: await keep('drafted'),
    others: await keep('others'),
    backedUp: await keep('backed up'),
    slimmed: await keep('slimmed'),
    young: await keep('young', false),
  }
  own.addMessage('s', JSON.stringify({ images: [{ url: named.said.url }] }))
  // A rewound message still counts as naming its file.
  own.addMessage('s', JSON.stringify({ images: [{ url: named.rewound.url }] }), 1)
  const queue = JSON.stringify([{ persistedContent: JSON.stringify({ images: [{ url: named.waiting.url }] }) }])
  own.database.prepare("INSERT INTO agent_input_queue_snapshots (session_id, payload) VALUES ('s', ?)").run(queue)
  // In lower case an encoded slash is `%2f`, and its `2f` would run together with a hash right
  // behind it into 66 hex digits. The search tries every stretch of 64 and so finds the hash at
  // the end.
  other.addMessage('s', `see ${encodeURIComponent(named.others.url).toLowerCase()}`)
  backup.addMessage('s', named.backedUp.url)
  // Moves everything from the log into the database file, so that the backup is a single file
  // before the folder is listed below.
  backup.database.pragma('wal_checkpoint(TRUNCATE)')
  backup.database.close()
  fs.mkdirSync(path.join(root, 'elsewhere'))
  // The search looks for databases directly in `root` only, so this one is found through the index
  // written below and in no other way.
  const elsewhere = await createDatabase('elsewhere/marnu-local.db.slimming-backup')
  elsewhere.addSession('s')
  elsewhere.addMessage('s', named.slimmed.url)
  elsewhere.database.close()
  const index = { owners: { local: { currentPath: elsewhere.database.name, stalePaths: [] } } }
  fs.writeFileSync(path.join(root, 'database-slimming-backups.json'), JSON.stringify(index))
  const drafts = path.join(root, 'owners/local/drafts')
  fs.mkdirSync(drafts, { recursive: true })
  // A draft names the file by its path instead of its address. Either contains the store's folder,
  // which is what the search looks for before it reads the hashes.
  fs.writeFileSync(path.join(drafts, 'a.json'), JSON.stringify({ text: JSON.stringify({ path: named.drafted.file }) }))

  const unused = [await keep('nobody’s'), await keep('of a deleted session')]
  // The message names the second file, but its session has the status `deleted`, so the file goes
  // all the same.
  own.addMessage('gone', unused[1]?.url ?? '')
  // Plug-ins keep many files, of which none counts.
  const library = path.join(root, 'owners/local/libraries/notes')
  fs.mkdirSync(library, { recursive: true })
  // This names both unused files in a `.json` below `owners`. It would keep them if the search
  // didn't skip `libraries` directly under an owner.
  fs.writeFileSync(path.join(library, 'meta.json'), JSON.stringify(unused))
  const before = fs.readdirSync(root)
  expect(await upkeep.freeUnused()).toEqual({ count: 2, bytes: expect.any(Number) })
  expect(unused.map(({ file }) => fs.existsSync(file))).toEqual([false, false])
  for (const [name, { file }] of Object.entries(named)) expect(fs.existsSync(file), name).toBe(true)
  // A look into a backup leaves nothing beside it.
  expect(fs.readdirSync(root).filter((name) => name.includes('.bak.'))).toEqual(
    before.filter((name) => name.includes('.bak.')),
  )
  own.database.close()
  other.database.close()
})

test('the databases are read once for all visits of the storage page, until something is deleted', async () => {
  const { upkeep, keep } = await start()
  const { database, addSession } = await createDatabase('marnu-local.db')
  await keep('a')
  const count = async () => (await upkeep.readUnused()).count
  expect(await count()).toBe(1)
  await keep('b')
  // Still 1 although two files are unused by now: the sum is remembered and storing a file doesn't
  // end it.
  expect(await count()).toBe(1)
  upkeep.forgetUnused()
  expect(await count()).toBe(2)
  addSession('s')
  await keep('c')
  // The new name alone makes the remembered sum outdated. SQLite reads an empty file as a database
  // without tables, so the search succeeds and this backup names nothing.
  fs.writeFileSync(path.join(root, 'marnu-local.db.bak.2026'), '')
  expect(await count()).toBe(3)
  database.close()
})

test('nothing goes while a database can not be read', async () => {
  const { upkeep, keep } = await start()
  const { file } = await keep('a')
  // These bytes are no SQLite database, so reading them throws. The error passes through the
  // thread and rejects `freeUnused` in its first search, before any removal.
  fs.writeFileSync(path.join(root, 'marnu-local.db'), 'damaged'.repeat(1000))
  await expect(upkeep.freeUnused()).rejects.toThrow()
  expect(fs.existsSync(file)).toBe(true)
})

test('a file that is stored again while it is removed stays', async () => {
  const { files, keep } = await start()
  const { url, file } = await keep('a')
  const blob = parseBlobUrl(url) ?? expect.unreachable(blobUrl({ hash: '', ext: '' }))
  const storedBefore = Date.now() - UNUSED_AGE_MS
  // Both start without waiting for each other, so either may win. For that reason `isRemoved`
  // isn't checked but only shown if the test fails.
  const [, isRemoved] = await Promise.all([keep('a', false), files.remove(blob, storedBefore)])
  // Either it went first and came back, or it was young by then.
  expect(fs.existsSync(file), `removed: ${isRemoved}`).toBe(true)
})
