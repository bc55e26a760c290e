/*
 * Builds an in-memory SQLite database for tests and fills it with rows. The schema comes from
 * running the SQL files of the migrations folder in order, after which the search functions are
 * registered on the same connection. The row helpers merge their defaults with the caller's
 * columns and share one insert.
 */
import fs from 'node:fs'
import Sqlite, { type Database } from 'better-sqlite3'
import { registerSqlFunctions } from '../search'

const migrations = new URL('../migrations/', import.meta.url)

/** A new owner's database in memory, for tests. */
export function createTestDatabase(): Database {
  const connection = new Sqlite(':memory:')
  // SQLite keeps this setting per connection; with it on, deletes cascade and dangling references
  // fail.
  connection.pragma('foreign_keys = ON')
  const files = fs.readdirSync(migrations).filter((name) => name.endsWith('.sql'))
  // The sort compares names as text, so numbers in them need leading zeros: "10.sql" would run
  // before "2.sql".
  for (const file of files.sort()) connection.exec(fs.readFileSync(new URL(file, migrations), 'utf8'))
  registerSqlFunctions(connection)
  return connection
}

export function addSession(connection: Database, id: string, columns: Readonly<Record<string, unknown>> = {}): void {
  // The caller's columns are spread last, so they win over the defaults.
  insert(connection, 'sessions', { id, title: id, created_at: 1, updated_at: 1, ...columns })
}

/** Adds a visible user message; its client id is its id unless given. */
export function addMessage(
  connection: Database,
  sessionId: string,
  id: string,
  columns: Readonly<Record<string, unknown>> = {},
): void {
  const defaults = { client_id: id, role: 'user', content: id, created_at: 1 }
  insert(connection, 'messages', { id, session_id: sessionId, ...defaults, ...columns })
}

function insert(connection: Database, table: string, row: Readonly<Record<string, unknown>>): void {
  const names = Object.keys(row)
  connection
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`)
    .run(row)
}
