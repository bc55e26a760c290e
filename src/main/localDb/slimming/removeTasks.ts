import path from 'node:path'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { parseJson } from '@marnu/maker-shared/records'
import type { Database } from 'better-sqlite3'
import * as z from 'zod'
import { removeMessages, removeSessionContents } from '../transactions/emptiedSessions'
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

  removeMessages(connection, `(SELECT id FROM messages WHERE session_id IN ${removed})`)
  removeSessionContents(connection, removed)
  connection.exec('DROP TABLE temp.removed_tasks')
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
