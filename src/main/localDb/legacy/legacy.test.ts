/*
 * Drives the migration of an earlier product's files and databases against real directories and a
 * built worker. makeDatabase lays down databases, run starts a migration, answers its question and
 * returns the phases it reported, and read looks at what an owner's database holds afterwards. The
 * copy and the join are separate steps: run only leaves the earlier database waiting beside the
 * owner's, and join, called as at a next start, merges the two. The worker is built once, while
 * both directories are new for each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { openWithPragmas } from '../dbConnection'
import { runMigrationReplay } from '../migrationReplay'
import { addMessage, addSession } from '../schema/testRows'
import { ensureCjkFtsTempTriggersInstalled } from '../search'
import { buildWorkers, migrationsDir } from '../testing/workers'
import { createLegacyMigration } from '.'
import { createLegacyNamespaceClaim } from './namespaceClaim'

let workersDir: string
let userDataDir: string
let legacyDir: string
const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const stay = new AbortController().signal

beforeAll(async () => {
  workersDir = await buildWorkers('src/workers/legacyDatabase.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true }))
beforeEach(() => {
  ;[userDataDir, legacyDir] = [makeTestDir(), makeTestDir()]
})
afterEach(() => {
  for (const folder of [userDataDir, legacyDir]) fs.rmSync(folder, { recursive: true })
})

async function makeDatabase(folder: string, name: string, session: string): Promise<void> {
  const connection = openWithPragmas(path.join(folder, name))
  await runMigrationReplay(connection, { migrationsDir })
  // Temporary triggers belong to one connection in SQLite, so they are installed here, before the
  // message is added.
  ensureCjkFtsTempTriggersInstalled(connection)
  addSession(connection, session)
  addMessage(connection, session, `${session} says`, { content: `words of ${session}` })
  connection.close()
}

function read(file: string) {
  const connection = openWithPragmas(path.join(userDataDir, file))
  try {
    // Asks the search index and not the table, so a count of 2 after a join shows that the joined
    // message can be found too.
    const found = connection.prepare("SELECT count(*) FROM messages_fts WHERE messages_fts MATCH 'words'").pluck().get()
    return [connection.prepare('SELECT id FROM sessions ORDER BY id').pluck().all(), found]
  } finally {
    connection.close()
  }
}

function startMigration() {
  const phases: string[] = []
  const namespace = createLegacyNamespaceClaim(userDataDir)
  const migration = createLegacyMigration({
    userDataDir,
    legacyDirs: [path.join(legacyDir, 'not there'), legacyDir],
    legacyDbPrefixes: ['tovra-maker'],
    workersDir,
    migrationsDir,
    namespace,
    onChanged: ({ phase }) => void phases.push(phase),
    log: silent,
  })
  return { ...migration, phases, namespace }
}

/** As the user answers it. */
async function run(owner: string, agrees = true): Promise<readonly string[]> {
  const migration = startMigration()
  const done = migration.runForUser(owner, stay)
  // Without anything to ask about, `done` wins and the phases stay empty. Otherwise the answer has
  // to wait for the question, since `done` does not settle before it.
  await Promise.race([done, vi.waitFor(() => expect(migration.phases).toContain('confirming'))])
  if (agrees) migration.confirm()
  else migration.decline()
  await done
  // A confirm that comes too late must start nothing: after a decline the phases hold no
  // 'copying'.
  migration.confirm()
  return migration.phases
}

test('earlier sessions and files are there with the next start, beside what was made since', async () => {
  await makeDatabase(legacyDir, 'tovra-maker-anna.db', 'earlier')
  // Must not turn up in anna's sessions: a file with the user's own name is taken before others
  // are considered.
  await makeDatabase(legacyDir, 'tovra-maker-zoe.db', 'of somebody else')
  await makeDatabase(userDataDir, 'marnu-anna.db', 'new')
  const write = (folder: string, file: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, file)), { recursive: true })
    fs.writeFileSync(path.join(folder, file), text)
  }
  write(legacyDir, 'skills/mine/SKILL.md', 'a skill')
  write(legacyDir, 'settings.json', 'old settings')
  write(legacyDir, 'safe-storage/api_key.enc', 'secret')
  // Followed, this link would bring in files from outside the earlier directory.
  fs.symlinkSync('/etc', path.join(legacyDir, 'link'))
  write(userDataDir, 'settings.json', 'new')

  expect(await run('anna')).toEqual(['confirming', 'copying', 'done', 'none'])
  expect(fs.readFileSync(path.join(userDataDir, 'skills/mine/SKILL.md'), 'utf8')).toBe('a skill')
  expect(fs.readFileSync(path.join(userDataDir, 'settings.json'), 'utf8')).toBe('new')
  expect(['link', 'safe-storage'].filter((name) => fs.existsSync(path.join(userDataDir, name)))).toEqual([])
  // The owner's database is untouched so far, for the copy waits under its `.legacy` name.
  expect(read('marnu-anna.db')).toEqual([['new'], 1])

  // As if the app had died right after the copy.
  fs.rmSync(path.join(userDataDir, 'marnu-anna.db.legacy.json'))
  // Joining writes the answer file again before it renames the database, which is why the last run
  // below asks nothing.
  await startMigration().join('anna')
  expect(read('marnu-anna.db')).toEqual([['earlier', 'new'], 2])
  // Finds a database still waiting and the answer file, but not legacy-owner-claim.json, where a
  // hyphen follows "legacy".
  expect(fs.readdirSync(userDataDir).filter((name) => name.includes('legacy.') || name.endsWith('.legacy'))).toEqual([
    'marnu-anna.db.legacy.json',
  ])
  expect(await run('anna')).toEqual([])
})

test("only the first one who asks gets data that doesn't say whose it is", async () => {
  // No hyphen follows the prefix, so the name does not count as a database and nobody is asked.
  await makeDatabase(legacyDir, 'tovra-makerX.db', 'no database of the product')
  expect(await run('anna')).toEqual([])
  await makeDatabase(legacyDir, 'tovra-maker-1.db', 'somebody')
  // Declining leaves the unowned data to the next owner. Once anna has taken it, carla is not even
  // asked, while dora still gets the file that bears her name.
  expect(await run('bert', false)).toEqual(['confirming', 'none'])
  expect(await run('anna')).toEqual(['confirming', 'copying', 'done', 'none'])
  expect(await run('carla')).toEqual([])
  await makeDatabase(legacyDir, 'tovra-maker-dora.db', 'her own')
  expect(await run('dora')).toEqual(['confirming', 'copying', 'done', 'none'])
  expect(startMigration().namespace.hasLegacyOwnerNamespaceClaim('anna')).toBe(true)
})

test('a database that this version can not read changes nothing, and is asked about again', async () => {
  // The source is picked by its name alone, so the bad content shows only during the copy.
  fs.writeFileSync(path.join(legacyDir, 'tovra-maker-anna.db'), 'this is no database'.repeat(100))
  for (let time = 0; time < 2; time++) {
    expect(await run('anna')).toEqual(['confirming', 'copying', 'failed', 'none'])
  }
  // Neither a half-made copy nor an answer file may remain; an answer would keep the second round
  // from asking.
  expect(fs.readdirSync(userDataDir)).toEqual(['legacy-owner-claim.json'])
})
