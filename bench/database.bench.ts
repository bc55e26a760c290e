/*
 * Compares the database client, which works through a worker, with a bare connection to the same
 * file, for an import, a page of messages and two kinds of search. Before that it watches the
 * event loop while the database starts, once new and once with a million messages. The order
 * matters: the first start creates the tables that `fillMessages` writes to, and the measurements
 * need the second start and the full tables. `compare` times both ways in turns and gives each its
 * own input.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { Database } from 'better-sqlite3'
import type { OwnerWork } from '../src/main/foundation/ownerWork'
import { openWithPragmas } from '../src/main/localDb/dbConnection'
import { createLocalDb } from '../src/main/localDb/index'
import { rebuildFts } from '../src/main/localDb/search'
import { buildWorkers, migrationsDir } from '../src/main/localDb/testing/workers'
import { runNamedTransaction } from '../src/main/localDb/transactions'
import { searchConversations } from '../src/main/sessions/requests/searchConversations'
import { median, printFigure } from './support/figure'

// What the way through the worker costs against the same work on a bare connection.

const LONG_SESSION_MESSAGES = 100_000
const ALL_MESSAGES = 1_000_000
const SHORT_SESSIONS = 5000
/** Each is spoken of in as many messages as a word that somebody remembers. */
const TOPICS = 101

const userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-bench-'))
const workersDir = await buildWorkers()
const silent = () => undefined
const logger = { debug: silent, info: silent, warn: silent, error: console.error, fatal: silent }
const localDb = createLocalDb({ userDataDir, migrationsDir, workersDir, text: (key) => key, logger })
const dbPath = path.join(userDataDir, 'marnu-local.db')

try {
  // First a new database in a process that has run nothing yet, then a large one.
  const newDatabase = await measurePause(ensureReady)
  // Closed before the filling, so that `fillMessages` has the file to itself and the next
  // `ensureReady` is a start again.
  await localDb.close()
  fillMessages()
  const largeDatabase = await measurePause(ensureReady)
  // The worse of the two starts is the one that counts.
  const longest = Math.max(newDatabase, largeDatabase)
  printFigure('database start: longest pause of the event loop, ms', longest, undefined, { atMost: 10 })
  const bare = openWithPragmas(dbPath)
  await measureTransaction(bare)
  await measureNewestPage(bare)
  await measureSearch(bare)
  await measureConversationSearch(bare)
  bare.close()
} finally {
  await localDb.dispose()
  for (const directory of [userDataDir, workersDir]) fs.rmSync(directory, { recursive: true })
}

async function ensureReady() {
  const result = await localDb.ensureReady('local')
  // A failed start comes back as a value. Thrown here, it ends the run instead of leaving a time
  // for a database that never opened.
  if (!result.ready) throw new Error(result.error.message)
}

/** One long session and many short ones, in Chinese and English, each message with a few words of its own. */
function fillMessages() {
  const connection = openWithPragmas(dbPath)
  const insert = connection.prepare(
    "INSERT INTO messages (id, session_id, client_id, role, content, agent_kind, created_at) VALUES (?, ?, ?, ?, ?, 'cc', ?)",
  )
  const addSession = connection.prepare(
    "INSERT INTO sessions (id, title, list_preview, list_message_count, created_at, updated_at) VALUES (?, ?, '', 1, 1, 1)",
  )
  // A temporary trigger belongs to one connection, so the drop ends with this one. `rebuildFts`
  // fills the index in one go below, in the same transaction as the rows.
  connection.exec('DROP TRIGGER temp.messages_fts_insert_cjk')
  connection.transaction(() => {
    for (let index = 0; index < SHORT_SESSIONS; index++) addSession.run(`session ${index}`, `Fix parser ${index}`)
    addSession.run('long', 'The long one')
    for (let index = 0; index < ALL_MESSAGES; index++) {
      // The first 100,000 messages go to the long session. The other 900,000 are spread evenly
      // over 5000 sessions, 180 for each.
      const session = index < LONG_SESSION_MESSAGES ? 'long' : `session ${index % SHORT_SESSIONS}`
      // Odd messages are English and even ones Chinese. As 9973 is odd, each number falls in both
      // languages, in about 50 messages of each.
      const text = index % 2 ? `please fix parser number${index % 9973} today` : `请修复第${index % 9973}个解析器的问题`
      // A million messages over 101 topics makes about 9,900 for each topic, in both languages.
      const topic = `topic${index % TOPICS}`
      // Goes in fours, so that both roles have both languages: 0 and 1 are the user's, 2 and 3 the
      // assistant's.
      const role = index % 4 < 2 ? 'user' : 'assistant'
      insert.run(`m${index}`, session, `c${index}`, role, JSON.stringify(`${text} ${topic}`), index)
    }
    rebuildFts(connection)
  })()
  connection.close()
}

async function measurePause(task: () => Promise<void>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await task()
  delay.disable()
  // The histogram counts the timer's own period.
  return delay.max / 1e6 - 1
}

async function measureTransaction(bare: Database) {
  // A function, so that every call makes new ids. Both ways write into the same database, where a
  // second import of the same ids would meet the rows of the first.
  const args = () => ({
    sessionId: randomUUID(),
    clientIdPrefix: 'bench:',
    messages: Array.from({ length: 100 }, (_, index) => ({
      id: randomUUID(),
      clientId: `bench:${index}`,
      role: index % 2 ? 'assistant' : 'user',
      content: JSON.stringify(`Message ${index} of an import. ${'Some words that an agent might say. '.repeat(8)}`),
      toolUseId: null,
      agentMeta: null,
      agentKind: 'cc',
      createdAt: Date.now() + index * 3_600_000,
    })),
  })
  const client = localDb.getDbClient()
  const { ours, theirs } = await compare(
    200,
    args,
    (given) => client.tx('message.import', given),
    (given) => runNamedTransaction(bare, 'message.import', given),
  )
  printFigure('transaction of 100 messages, ms', ours, theirs, { speedAtLeast: 0.7 })
}

async function measureNewestPage(bare: Database) {
  const sql = "SELECT * FROM messages WHERE session_id = 'long' ORDER BY created_at DESC LIMIT 50"
  // Prepared once outside the rounds, so the bare way pays only for running it.
  const statement = bare.prepare(sql)
  const client = localDb.getDbClient()
  const { ours, theirs } = await compare(
    1000,
    () => undefined,
    () => client.query(sql),
    () => statement.all(),
  )
  printFigure('newest page of a session with 100,000 messages, ms', ours, theirs, { above: 1 })
}

async function measureSearch(bare: Database) {
  const sql = `SELECT message_id, session_id FROM messages_fts WHERE messages_fts MATCH ? ORDER BY rank LIMIT 20`
  const statement = bare.prepare(sql)
  const client = localDb.getDbClient()
  // The Chinese search is a phrase in quotes: its three parts have to stand next to each other, as
  // they do in the text without spaces.
  const words = { English: (index: number) => `number${index}`, Chinese: (index: number) => `"第 ${index} 个"` }
  for (const [language, word] of Object.entries(words)) {
    // Counts on through both inputs of a round: 1 for the client and 2 for the bare connection,
    // then 3 and 4. In 300 rounds no word comes twice, so neither way finds the other's pages
    // already read.
    let next = 1
    const { ours, theirs } = await compare(
      300,
      () => word(next++),
      (text) => client.query(sql, [text]),
      (text) => statement.all(text),
    )
    printFigure(`search in 1,000,000 messages, ${language}, ms`, ours, theirs, { above: 1 })
  }
}

/** All that the user waits for: titles, messages, their order and passages. The bare query only ranks the messages. */
async function measureConversationSearch(bare: Database) {
  const statement = bare.prepare(
    'SELECT message_id, session_id FROM messages_fts WHERE messages_fts MATCH ? ORDER BY rank LIMIT 200',
  )
  const owner: OwnerWork = { db: localDb.getDbClient(), isCurrent: () => true, push: silent }
  // Fifty rounds take two topics each, topic0 to topic99, so none is searched for twice.
  let next = 0
  const { ours, theirs } = await compare(
    50,
    () => `topic${next++ % TOPICS}`,
    (query) => searchConversations(owner, { query, includeArchived: true }),
    (query) => statement.all(query),
  )
  printFigure('search of sessions with 1,000,000 messages, ms', ours, theirs, { times: 1.3 })
}

/** The medians of two ways, taken in turns so that both see the same machine. */
async function compare<T>(
  rounds: number,
  prepare: () => T,
  ourWay: (given: T) => Promise<unknown>,
  bareWay: (given: T) => unknown,
) {
  const ours: number[] = []
  const theirs: number[] = []
  for (let round = 0; round < rounds; round++) {
    // Both inputs are made before the clock starts, so making them is in neither time.
    const [first, second] = [prepare(), prepare()]
    const started = performance.now()
    await ourWay(first)
    // One reading ends the first time and begins the second. The bare way isn't awaited, as
    // better-sqlite3 has finished its work when the call returns.
    const between = performance.now()
    bareWay(second)
    ours.push(between - started)
    theirs.push(performance.now() - between)
  }
  return { ours: median(ours), theirs: median(theirs) }
}
