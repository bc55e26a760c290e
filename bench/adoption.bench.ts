/*
 * Times the adoption of a local database of 1 GB against SQLite's own backup of the same file, and
 * watches how long the event loop is held up meanwhile. `fill` writes the source once. Each round
 * copies it, adopts it for a new owner and settles for 'local' again, so that the next round finds
 * the source where it was.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import Sqlite from 'better-sqlite3'
import { createProfileAdoption } from '../src/main/localDb/adoption'
import { openWithPragmas } from '../src/main/localDb/dbConnection'
import { runMigrationReplay } from '../src/main/localDb/migrationReplay'
import { buildWorkers, migrationsDir } from '../src/main/localDb/testing/workers'
import { median, printFigure } from './support/figure'

// What an account waits for that takes along what was made without one, against a bare copy by SQLite.

const MIB = 1024 * 1024
const SIZE = 1024 * MIB
const ROUNDS = 3

const userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-bench-'))
const workersDir = await buildWorkers('src/workers/profileAdoption.ts')
const source = path.join(userDataDir, 'marnu-local.db')
const backup = path.join(userDataDir, 'backup')
const silent = () => undefined
const log = { info: silent, warn: console.error }
const adoption = createProfileAdoption({ userDataDir, workersDir, onChanged: silent, log })

try {
  await fill()
  const times: { readonly ours: number; readonly theirs: number }[] = []
  /** The longest of each round: what others do on this computer rarely meets all of them. */
  const pauses: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const theirs = await timed(backUp)
    fs.rmSync(backup)
    // `max` is in nanoseconds: 6,000,000 becomes 6 ms, and less the period of 1 ms that leaves a
    // pause of 5 ms.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const ours = await timed(() => adopt(`global:${round}`))
    delay.disable()
    // The histogram counts the timer's own period.
    pauses.push(delay.max / 1e6 - 1)
    times.push({ ours, theirs })
    // Nobody was committed, so it is taken back.
    await adoption.settle('local')
  }
  const [ours, theirs] = [median(times.map((time) => time.ours)), median(times.map((time) => time.theirs))]
  printFigure('adopting 1 GB, ms', ours, theirs, { times: 1.3 })
  printFigure('adopting 1 GB: longest pause of the event loop, ms', median(pauses), undefined, { atMost: 20 })
} finally {
  for (const directory of [userDataDir, workersDir]) fs.rmSync(directory, { recursive: true })
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function backUp(): Promise<void> {
  const connection = new Sqlite(source)
  // The number returned is how many pages the next step may copy. With the library's default of
  // 100 the copy would go back to the event loop far more often, and the comparison would count
  // those turns too.
  await connection.backup(backup, { progress: () => 10_000 })
  connection.close()
}

async function adopt(ownerId: string): Promise<void> {
  await adoption.adoptLocalProfile(ownerId, 'adopt', new AbortController().signal)
  // An adoption that did nothing would look very fast, so the run ends if no such file is there.
  if (!fs.readdirSync(userDataDir).some((name) => name.endsWith('.adopted.json')))
    throw new Error('nothing was adopted')
}

async function fill(): Promise<void> {
  const connection = openWithPragmas(source)
  await runMigrationReplay(connection, { migrationsDir })
  const insert = connection.prepare(
    "INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, ?, ?, 'tool_result', ?, 1)",
  )
  const session = connection.prepare('INSERT INTO sessions (id, title, created_at, updated_at) VALUES (?, ?, 1, 1)')
  // One transaction saves a commit per row. Sessions go in before the messages that name them:
  // 3000 sessions, then 1024 messages of 1 MiB each, one for each of the first 1024 sessions.
  connection.transaction(() => {
    for (let index = 0; index < 3000; index++) session.run(`s${index}`, 'Fix the parser')
    for (let index = 0; index < SIZE / MIB; index++) {
      insert.run(`m${index}`, `s${index}`, `m${index}`, 'x'.repeat(MIB))
    }
  })()
  connection.close()
}
