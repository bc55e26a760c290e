import type { Database } from 'better-sqlite3'

// Rows for tests, with only what a test cares about named.

export function addSession(connection: Database, id: string, columns: Readonly<Record<string, unknown>> = {}): void {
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
