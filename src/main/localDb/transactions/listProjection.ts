import type { Database } from 'better-sqlite3'

/** Has the session's preview for lists worked out again. */
export function forgetListPreview(connection: Database, sessionId: string): void {
  connection.prepare('UPDATE sessions SET list_preview = NULL, list_preview_role = NULL WHERE id = ?').run(sessionId)
}

/** The same when messages came or went, which changes their number too. */
export function forgetListProjection(connection: Database, sessionId: string): void {
  forgetListPreview(connection, sessionId)
  connection.prepare('UPDATE sessions SET list_message_count = NULL WHERE id = ?').run(sessionId)
}
