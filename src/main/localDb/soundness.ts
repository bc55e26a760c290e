import type { Database } from 'better-sqlite3'

/** The tables that hold data of their own, neither search indexes nor what lies behind them. */
export function ordinaryTables(connection: Database): string[] {
  return connection
    .prepare(
      "SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite~_%' ESCAPE '~'",
    )
    .pluck()
    .all() as string[]
}

/**
 * Reads every ordinary table to its end. Fails with a damage code when one can't be. The search index is left out:
 * checking it takes twenty times as long, and it can be built anew.
 */
export function assertTablesSound(connection: Database): void {
  for (const table of ordinaryTables(connection)) {
    const answer = connection.prepare(`PRAGMA quick_check("${table}")`).pluck().get()
    if (answer !== 'ok') throw damage(`${table}: ${answer}`)
  }
}

export function damage(message: string): Error {
  return Object.assign(new Error(message), { code: 'SQLITE_CORRUPT' })
}
