/*
 * Keeps a queue of embedding jobs in `embedding_jobs` and the vectors made from them. `enqueue`
 * adds jobs, `commit` stores finished vectors and marks their jobs done, and `recordFailures`
 * postpones a job or gives it up. The id of a job is also the row number of its vector, which ties
 * the two tables together. Items are partly checked inside the transaction, so one bad item undoes
 * the whole batch.
 */
import type { Database, Statement } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { type Args, asRecord, expectArray, expectString, expectTimestamp, refuse } from './transactionArguments'

/**
 * Counts the failure being recorded: the sixth one ends the job.
 */
const MAX_ATTEMPTS = 6
const MINUTE_MS = 60_000
/**
 * Picked by the number of failures so far. The last entry repeats, so the waits are 1, 5, 30, 240
 * and 240 minutes before the sixth failure.
 */
const RETRY_BACKOFF_MS = [MINUTE_MS, 5 * MINUTE_MS, 30 * MINUTE_MS, 4 * 60 * MINUTE_MS]
const MAX_ERROR_CHARS = 2000

export const EMBEDDING_TRANSACTIONS = {
  'embedding.enqueue': enqueue,
  'embedding.commit': commit,
  'embedding.recordFailures': recordFailures,
} satisfies NamedTransactions

interface NewJobs {
  readonly source: string
  readonly items: readonly { readonly sourceId: string; readonly modelId: string; readonly vecTable: string }[]
  readonly now: number
}

/** One that is known already is skipped. */
function enqueue(connection: Database, args: NewJobs): void {
  const given = asRecord(args, 'embedding.enqueue args')
  const source = expectString(given.source, 'source')
  const now = expectTimestamp(given.now, 'now')
  const items = expectRecords(given.items, 'items')
  // A row that exists keeps its status, its attempts and its schedule; queueing it again doesn't
  // start it over.
  const insert = connection.prepare(
    `INSERT OR IGNORE INTO embedding_jobs (source, source_id, model_id, vec_table, scheduled_at) VALUES (?, ?, ?, ?, ?)`,
  )
  atomically(connection, () => {
    for (const { sourceId, modelId, vecTable } of items) insert.run(source, sourceId, modelId, vecTable, now)
  })
}

interface Vectors {
  readonly items: readonly {
    readonly rowid: number
    readonly embedding: Float32Array | undefined
    readonly vecTable: string
  }[]
}

/** A job that is gone only loses its old vector. */
function commit(connection: Database, args: Vectors): void {
  const items = expectRecords(asRecord(args, 'embedding.commit args').items, 'items')
  const finish = connection.prepare("UPDATE embedding_jobs SET status = 'done', last_error = NULL WHERE id = ?")
  // A table name can't be bound as a parameter, so each table needs its own pair of statements.
  // They are prepared once per batch.
  const tables = new Map<string, { readonly remove: Statement; readonly insert: Statement }>()
  const statementsOf = (table: string) => {
    const known = tables.get(table) ?? {
      remove: connection.prepare(`DELETE FROM ${table} WHERE rowid = ?`),
      insert: connection.prepare(`INSERT INTO ${table} (rowid, embedding) VALUES (?, ?)`),
    }
    tables.set(table, known)
    return known
  }
  atomically(connection, () => {
    for (const { rowid, embedding, vecTable } of items) {
      if (!(embedding instanceof Float32Array)) refuse('item.embedding must be Float32Array')
      const { remove, insert } = statementsOf(assertIdentifier(vecTable))
      // The vector table takes no other numbers for rows.
      const row = BigInt(expectNumber(rowid, 'rowid'))
      // `changes` is 0 when no job has this id. The old vector goes first in either case, so
      // committing a job twice replaces its vector instead of colliding on the row number.
      const { changes } = finish.run(row)
      remove.run(row)
      if (changes === 1) insert.run(row, embedding)
    }
  })
}

interface FailedJobs {
  readonly jobs: readonly { readonly rowid: number; readonly attempts: number }[]
  readonly errMsg: string
  readonly now: number
  /** There is no use in trying again. */
  readonly terminal?: boolean
}

/** Tries again later and later, until it has failed too often. */
function recordFailures(connection: Database, args: FailedJobs): void {
  const given = asRecord(args, 'embedding.recordFailures args')
  const message = expectString(given.errMsg, 'errMsg').slice(0, MAX_ERROR_CHARS)
  const now = expectTimestamp(given.now, 'now')
  const jobs = expectRecords(given.jobs, 'jobs')
  const fail = connection.prepare(
    "UPDATE embedding_jobs SET status = 'failed', attempts = ?, last_error = ? WHERE id = ?",
  )
  // The status is left alone here; only the count, the error and the time move.
  const postpone = connection.prepare(
    'UPDATE embedding_jobs SET attempts = ?, last_error = ?, scheduled_at = ? WHERE id = ?',
  )
  atomically(connection, () => {
    for (const job of jobs) {
      const rowid = expectNumber(job.rowid, 'rowid')
      // The caller passes the count before this failure. It is written over the stored one, so
      // reporting the same failure twice doesn't count it twice.
      const attempts = expectNumber(job.attempts, 'attempts') + 1
      if (given.terminal === true || attempts >= MAX_ATTEMPTS) {
        fail.run(attempts, message, rowid)
      } else {
        // With 0 earlier attempts the count becomes 1 and index 0 gives one minute; with 4 it
        // becomes 5 and the index stops at 3, four hours. A negative count falls outside the list
        // and waits 0.
        const wait = RETRY_BACKOFF_MS[Math.min(attempts - 1, RETRY_BACKOFF_MS.length - 1)] ?? 0
        postpone.run(attempts, message, now + wait, rowid)
      }
    }
  })
}

const expectRecords = (value: unknown, name: string): readonly Args[] =>
  expectArray(value, name).map((one, index) => asRecord(one, `${name}[${index}]`))

/**
 * Refuses fractions, NaN and numbers too large to be exact, which could name the wrong row.
 */
function expectNumber(value: unknown, name: string): number {
  return typeof value === 'number' && Number.isSafeInteger(value) ? value : refuse(`${name} must be a whole number`)
}

/** It becomes a part of the statement. */
function assertIdentifier(value: unknown): string {
  return typeof value === 'string' && /^[a-z_][a-z0-9_]*$/i.test(value)
    ? value
    : refuse('vecTable must be an identifier')
}
