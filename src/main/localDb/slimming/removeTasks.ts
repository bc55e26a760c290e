import path from 'node:path'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { parseJson } from '@marnu/maker-shared/records'
import type { Database } from 'better-sqlite3'
import * as z from 'zod'
import { hasTable } from '../dbConnection'
import { oldTaskCondition } from './oldTasks'
import type { DbSlimmingRequest } from './slimmingRecords'

/** Where the new database names what its owners still have to let go of. It goes and comes with the database. */
export const LET_GO_KEY = 'slimming.let-go'

const letGoRecord = z.object({
  /** Tasks that were not deleted before. */
  taskIds: z.array(z.string()),
  /** Copies of attached files that no message names any more. */
  attachments: z.array(z.string()),
})
export type LetGo = z.infer<typeof letGoRecord>

export const readLetGo = (text: unknown): LetGo =>
  letGoRecord.safeParse(typeof text === 'string' ? parseJson(text) : null).data ?? { taskIds: [], attachments: [] }

/** Tables of which every row belongs to the task in this column. */
const OWNED_ROWS = {
  subagent_run_aliases: 'session_id',
  subagent_runs: 'session_id',
  agent_input_queue_snapshots: 'session_id',
  session_task_tags: 'session_id',
  session_pr_refs: 'session_id',
  session_goals: 'session_id',
  ghost_cards: 'session_id',
  shared_task_events: 'session_id',
  im_bindings: 'target_session_id',
} as const

/**
 * Removes all that the tasks hold. Of each its row stays, as of every deleted task: costs, schedules and forks name it,
 * and by it the worktree that it has left is let go in its time.
 */
export function removeTasks(connection: Database, request: DbSlimmingRequest): void {
  const { taskIds: shown, usedBefore, activeTaskCount } = request
  const isOld = oldTaskCondition({ usedBefore, withActive: Boolean(activeTaskCount) })
  connection.exec('CREATE TEMP TABLE removed_tasks (id TEXT PRIMARY KEY NOT NULL, status TEXT NOT NULL)')
  connection
    .prepare(
      `INSERT INTO temp.removed_tasks
       SELECT id, status FROM sessions WHERE id IN (SELECT value FROM json_each(?)) AND ${isOld.sql}`,
    )
    .run(JSON.stringify(shown), ...isOld.params)
  const removed = '(SELECT id FROM temp.removed_tasks)'
  const taskIds = connection
    .prepare("SELECT id FROM temp.removed_tasks WHERE status <> 'deleted'")
    .pluck()
    .all() as string[]
  const attachments = attachmentsOf(connection, `session_id IN ${removed}`)

  removeVectors(connection, `(SELECT id FROM messages WHERE session_id IN ${removed})`)
  connection.exec(`
    DELETE FROM media_refs WHERE (ref_kind = 'message' AND ref_id IN (SELECT id FROM messages WHERE session_id IN ${removed}))
      OR (ref_kind = 'session-attachment' AND ref_id IN ${removed});
    DELETE FROM messages WHERE session_id IN ${removed};
  `)
  for (const [table, column] of Object.entries(OWNED_ROWS)) {
    if (hasTable(connection, table)) connection.exec(`DELETE FROM ${table} WHERE ${column} IN ${removed}`)
  }
  connection.exec(`
    UPDATE sessions SET status = 'deleted', title = '', summary = NULL, list_preview = NULL, list_preview_role = NULL,
      list_message_count = 0, codex_plan_json = NULL, pinned_at = NULL
    WHERE id IN ${removed};
    DROP TABLE temp.removed_tasks;
  `)
  const used = new Set(attachmentsOf(connection, 'TRUE').map((file) => path.basename(file)))
  const unused = attachments.filter((file) => !used.has(path.basename(file)))
  // The last run's may not all have been let go of yet.
  const left = readLetGo(connection.prepare('SELECT value FROM migration_meta WHERE key = ?').pluck().get(LET_GO_KEY))
  const letGo: LetGo = {
    taskIds: [...left.taskIds, ...taskIds],
    attachments: [...left.attachments, ...unused],
  }
  connection
    .prepare('INSERT OR REPLACE INTO migration_meta (key, value) VALUES (?, ?)')
    .run(LET_GO_KEY, JSON.stringify(letGo))
}

/** The files that these messages, and inputs that wait, have attached. */
function attachmentsOf(connection: Database, condition: string): string[] {
  const contents = connection
    .prepare<[], string>(
      `SELECT content FROM messages WHERE role = 'user' AND content LIKE '%"path"%' AND ${condition}
       UNION ALL SELECT input.value ->> 'persistedContent' FROM agent_input_queue_snapshots,
         json_each(CASE WHEN json_valid(payload) THEN payload ELSE '[]' END) AS input
       WHERE input.value ->> 'persistedContent' IS NOT NULL AND ${condition}`,
    )
    .pluck()
    .iterate()
  const files: string[] = []
  for (const content of contents) {
    for (const { path: file } of readPersistedUserContent(content)?.files ?? []) files.push(file)
  }
  return files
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
