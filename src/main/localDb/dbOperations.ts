import { LruMap } from '@marnu/maker-shared/boundedMap'
import type { Database, Statement } from 'better-sqlite3'
import { MAX_CACHED_STATEMENTS } from './limits'
import { runNamedTransaction } from './transactions'
import type { DbRunResult } from './types'
import { readWorktreeReferences } from './worktreeReferences'

/** What a database connection can be asked. The last two only serve to test transport and queue. */
export type DbOperation =
  | 'query'
  | 'queryOne'
  | 'exec'
  | 'rawAll'
  | 'rawGet'
  | 'run'
  | 'tx'
  | 'worktreeReferences'
  | 'closeDb'
  | 'echoTransfer'
  | 'sleep'

interface StatementArgs {
  readonly sql: string
  readonly params?: readonly unknown[]
}

type Operation = (args: unknown) => unknown

/** The operations that need nothing but the connection. */
export function createOperations(connection: Database): Readonly<Record<string, Operation>> {
  const records = createStatementCache((sql) => connection.prepare(sql))
  const lists = createStatementCache((sql) => {
    const statement = connection.prepare(sql)
    return statement.reader ? statement.raw() : statement
  })

  const all = (cache: typeof records) => (args: unknown) => {
    const { sql, params = [] } = args as StatementArgs
    const statement = cache(sql)
    if (statement.reader) return statement.all(...params)
    statement.run(...params)
    return []
  }
  const first = (cache: typeof records) => (args: unknown) => {
    const { sql, params = [] } = args as StatementArgs
    const statement = cache(sql)
    return statement.reader ? statement.get(...params) : statement.run(...params)
  }
  const run = (args: unknown): DbRunResult => {
    const { sql, params = [] } = args as StatementArgs
    const statement = records(sql)
    if (!statement.reader) return statement.run(...params)
    // A statement that answers rows has to be read to its end to take effect.
    statement.all(...params)
    return records('SELECT changes() AS changes, last_insert_rowid() AS lastInsertRowid').get() as DbRunResult
  }

  return {
    query: all(records),
    queryOne: first(records),
    exec: run,
    rawAll: all(lists),
    rawGet: first(lists),
    run,
    tx(args) {
      const { name, args: transactionArgs } = args as { name: string; args: unknown }
      return runNamedTransaction(connection, name, transactionArgs)
    },
    worktreeReferences: () => readWorktreeReferences(connection),
  }
}

/** Keeps the statements used last, so that a repeated one is not compiled again. */
function createStatementCache(prepare: (sql: string) => Statement<unknown[]>): (sql: string) => Statement<unknown[]> {
  const cache = new LruMap<string, Statement<unknown[]>>(MAX_CACHED_STATEMENTS)
  return (sql) => {
    const known = cache.get(sql)
    if (known && !known.busy) return known
    const statement = prepare(sql)
    cache.set(sql, statement)
    return statement
  }
}
