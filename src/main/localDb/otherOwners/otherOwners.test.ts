/*
 * Asks, from the side of one owner, what the databases and drafts of the others still need. Two
 * owners, "local" and "global:A", get real databases in a temporary folder, and the search runs in
 * a worker built for the test. The single test builds up its state step by step, so the order of
 * its blocks matters.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Database } from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createOwnerFolders } from '../../accounts/ownerFolders'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { claimMarkerPath } from '../adoption/claimFile'
import { ownerDatabasePath } from '../databaseFiles'
import { openWithPragmas } from '../dbConnection'
import { runMigrationReplay } from '../migrationReplay'
import { addSession } from '../schema/testRows'
import { migrationsDir } from '../testing/workers'
import { createOtherOwners } from '.'

const workersDir = makeTestDir()
const userDataDir = makeTestDir()
const { ownerDir } = createOwnerFolders(userDataDir, () => null)
beforeAll(() => buildTestWorkers(workersDir, 'otherOwners'))
afterAll(() => {
  for (const folder of [workersDir, userDataDir]) fs.rmSync(folder, { recursive: true })
})

/**
 * Can be called again for the same owner: the replay then finds nothing pending and only the
 * change is made. The connection is closed before anyone else reads the file.
 */
async function withDatabase(owner: string, change: (connection: Database) => unknown): Promise<void> {
  const connection = openWithPragmas(ownerDatabasePath(userDataDir, owner))
  await runMigrationReplay(connection, { migrationsDir })
  change(connection)
  connection.close()
}
const othersOf = (owner: string) => createOtherOwners({ userDataDir, workersDir, activeOwner: () => owner, ownerDir })

function attach(name: string): string {
  const file = path.join(ownerDir('local'), 'chat-attachments', name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, '')
  return file
}

test('what a session and its messages need is needed until no owner has them', async () => {
  const [said, drafted, unnamed] = ['a.bin', 'b.bin', 'c.bin'].map(attach)
  await withDatabase('local', (db) => addSession(db, 's1', { working_dir: '/work' }))
  // Only the database of "local" exists so far, and the active owner's own doesn't count.
  expect(await othersOf('local').hasSession('s1')).toBe(false)
  await withDatabase('global:A', (db) => {
    addSession(db, 's1', { working_dir: '/work' })
    // The search reads only user messages whose content has a quoted "path", which this JSON
    // provides.
    const content = JSON.stringify({ text: '', files: [{ path: said }] })
    db.prepare(
      "INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES ('m', 's1', 'm', 'user', ?, 1)",
    ).run(content)
  })
  const drafts = path.join(ownerDir('global:A'), 'drafts')
  fs.mkdirSync(drafts, { recursive: true })
  // JSON inside a JSON string, so its quotes are escaped on disk. The file is found all the same,
  // because the search looks for the bare name "b.bin".
  fs.writeFileSync(path.join(drafts, 'new.json'), JSON.stringify({ text: `[{"path":"${drafted}"}]` }))
  // One second ahead, so that the three files attached above are older than the adoption and
  // remain candidates.
  const claimedAt = Date.now() + 1000
  fs.writeFileSync(claimMarkerPath(userDataDir), JSON.stringify({ ownerId: 'global:A', claimedAt }))
  const later = attach('d.bin')
  // Modified after the adoption, so it is dropped before any database is searched.
  fs.utimesSync(later, new Date(claimedAt + 1000), new Date(claimedAt + 1000))

  const others = othersOf('local')
  expect(await others.listSessions()).toEqual([{ id: 's1', status: 'active', workingDir: '/work' }])
  // The last path has no file and therefore no modification time; it is dropped, too, without an
  // error.
  const files = [said, drafted, unnamed, later, '/not/there.bin'] as string[]
  expect([...(await others.findAttachments(files))]).toEqual([said, drafted])

  // The same object is asked again, so its remembered session list has to give way to the changed
  // database.
  await withDatabase('global:A', (db) => db.exec("UPDATE sessions SET status = 'deleted'"))
  expect(await others.hasSession('s1')).toBe(false)
  // A message of a deleted session no longer holds its file, but the draft belongs to no session
  // and still does.
  expect([...(await others.findAttachments(files))]).toEqual([drafted])
  expect(await othersOf('global:A').hasSession('s1')).toBe(true)
})
