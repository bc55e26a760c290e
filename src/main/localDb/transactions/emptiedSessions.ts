import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { Database } from 'better-sqlite3'
import { hasTable } from '../dbConnection'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { asRecord, expectId, expectTimestamp } from './transactionArguments'

// Of a deleted session its row stays, since costs, schedules and forks name it. All that was said in it goes.

export const EMPTIED_SESSION_TRANSACTIONS = {
  'session.emptyDeleted': emptyDeleted,
} satisfies NamedTransactions

/** The user's requests come in between. */
const MESSAGES_AT_ONCE = 200

/** Tables of which every row belongs to the session in this column. */
const OWNED_ROWS = {
  subagent_run_aliases: 'session_id',
  subagent_runs: 'session_id',
  agent_input_queue_snapshots: 'session_id',
  session_task_tags: 'session_id',
  session_pr_refs: 'session_id',
  session_goals: 'session_id',
  ghost_cards: 'session_id',
  im_bindings: 'target_session_id',
  im_full_access: 'session_id',
} as const

/** `ids` selects the messages. */
export function removeMessages(connection: Database, ids: string): void {
  removeVectors(connection, ids)
  connection.exec(`
    DELETE FROM media_refs WHERE ref_kind = 'message' AND ref_id IN ${ids};
    DELETE FROM messages WHERE id IN ${ids};
  `)
}

/** `ids` selects the sessions, whose messages are gone. */
export function removeSessionContents(connection: Database, ids: string): void {
  connection.exec(`DELETE FROM media_refs WHERE ref_kind = 'session-attachment' AND ref_id IN ${ids}`)
  for (const [table, column] of Object.entries(OWNED_ROWS)) {
    if (hasTable(connection, table)) connection.exec(`DELETE FROM ${table} WHERE ${column} IN ${ids}`)
  }
  connection.exec(`
    UPDATE sessions SET status = 'deleted', title = '', summary = NULL, list_preview = NULL, list_preview_role = NULL,
      list_message_count = 0, codex_plan_json = NULL, pinned_at = NULL
    WHERE id IN ${ids}
  `)
}

interface DeletedSession {
  readonly sessionId: string
  readonly clearedAt: number
  /** Its agents keep nothing of it. */
  readonly isForgotten: boolean
}

/**
 * One step on the way. True once nothing is left. When its agents have forgotten it, too, `cleared_at` says so from then on:
 * the next start looks after all others again.
 */
function emptyDeleted(connection: Database, args: DeletedSession): { readonly isEmpty: boolean } {
  const given = asRecord(args, 'session.emptyDeleted args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const clearedAt = expectTimestamp(given.clearedAt, 'clearedAt')
  const isForgotten = given.isForgotten === true
  return withoutTraces(connection, () =>
    atomically(connection, () => {
      const session = connection
        .prepare("SELECT working_dir AS folder FROM sessions WHERE id = ? AND status = 'deleted'")
        .get(sessionId) as { readonly folder: string | null } | undefined
      if (!session) return { isEmpty: true }
      connection.exec(
        'CREATE TEMP TABLE IF NOT EXISTS emptied (id TEXT PRIMARY KEY NOT NULL); DELETE FROM temp.emptied',
      )
      const { changes } = connection
        .prepare('INSERT INTO temp.emptied SELECT id FROM messages WHERE session_id = ? LIMIT ?')
        .run(sessionId, MESSAGES_AT_ONCE)
      removeMessages(connection, '(SELECT id FROM temp.emptied)')
      connection.exec('DELETE FROM temp.emptied')
      if (changes === MESSAGES_AT_ONCE) return { isEmpty: false }
      connection.prepare('INSERT INTO temp.emptied VALUES (?)').run(sessionId)
      removeSessionContents(connection, '(SELECT id FROM temp.emptied)')
      connection.exec('DELETE FROM temp.emptied')
      // By its folder the worktree that it has left is let go in its time.
      const folder = session.folder && managedWorktreePlace(session.folder) ? session.folder : null
      connection
        .prepare("UPDATE sessions SET working_dir = ?, extra_dirs = '[]', writable_dirs = NULL WHERE id = ?")
        .run(folder, sessionId)
      if (isForgotten) {
        connection
          .prepare('UPDATE sessions SET sdk_session_id = NULL, cleared_at = max(?, updated_at) WHERE id = ?')
          .run(clearedAt, sessionId)
      }
      return { isEmpty: true }
    }),
  )
}

/** SQLite only marks the place as free otherwise, and the words can still be read in the file. */
function withoutTraces<T>(connection: Database, work: () => T): T {
  const indexSetting = (isOn: 0 | 1) =>
    connection.exec(`INSERT INTO messages_fts (messages_fts, rank) VALUES ('secure-delete', ${isOn})`)
  connection.pragma('secure_delete = ON')
  indexSetting(1)
  try {
    return work()
  } finally {
    connection.pragma('secure_delete = FAST')
    indexSetting(0)
  }
}

function removeVectors(connection: Database, messageIds: string): void {
  const jobs = `embedding_jobs WHERE source = 'chat' AND source_id IN ${messageIds}`
  const tables = connection.prepare(`SELECT DISTINCT vec_table FROM ${jobs}`).pluck().all() as string[]
  for (const table of tables.filter((name) => /^\w+$/.test(name) && isReadable(connection, name))) {
    connection.exec(`DELETE FROM ${table} WHERE rowid IN (SELECT id FROM ${jobs} AND vec_table = '${table}')`)
  }
  connection.exec(`DELETE FROM ${jobs}`)
}

/** Without the extension there is no way into its tables. What stays there names no message any more. */
function isReadable(connection: Database, table: string): boolean {
  try {
    connection.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get()
    return true
  } catch {
    return false
  }
}
