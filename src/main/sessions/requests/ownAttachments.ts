import path from 'node:path'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { type DbClient, runAsBackgroundDbWork } from '../../localDb'
import { SCANNED_MESSAGES } from '../limits'

/** Removes the attached files of a deleted session that no message of another one names, and none that waits. */
export type RemoveAttachmentsOf = (db: DbClient, sessionId: string) => Promise<void>

/** `remove` takes copies of attachments away; other files it leaves alone. */
export function createAttachmentRemoval(remove: (paths: readonly string[]) => Promise<unknown>): RemoveAttachmentsOf {
  const findUsedNames = createSharedSearch()
  return (db, sessionId) =>
    runAsBackgroundDbWork(async () => {
      const own = await db.query<{ content: string }>(
        `SELECT content FROM messages WHERE session_id = ? AND role = 'user' AND content LIKE '%"path"%'
         UNION ALL SELECT input.value ->> 'persistedContent' FROM agent_input_queue_snapshots,
           json_each(CASE WHEN json_valid(payload) THEN payload ELSE '[]' END) AS input
         WHERE session_id = ?`,
        [sessionId, sessionId],
      )
      const files = own.flatMap(({ content }) => readPersistedUserContent(content)?.files ?? [])
      if (!files.length) return
      const used = await findUsedNames(db, files.map(fileName))
      await remove(files.filter((file) => !used.has(fileName(file))).map((file) => file.path))
    })
}

interface Search {
  readonly db: DbClient
  readonly names: Set<string>
  readonly used: Promise<ReadonlySet<string>>
}

/** Who deletes hundreds of sessions waits for two searches: that of the first, and one for all that came meanwhile. */
function createSharedSearch() {
  const inOrder = createWorkQueue()
  let next: Search | undefined
  return (db: DbClient, names: readonly string[]): Promise<ReadonlySet<string>> => {
    if (next?.db !== db) {
      const wanted = new Set<string>()
      const used = inOrder(() => {
        if (next?.names === wanted) next = undefined
        return findUsedNames(db, wanted)
      })
      next = { db, names: wanted, used }
    }
    for (const name of names) next.names.add(name)
    return next.used
  }
}

/** Looks through the messages of all sessions, a stretch at a time, so that nobody has to wait for the whole of it. */
async function findUsedNames(db: DbClient, names: ReadonlySet<string>): Promise<ReadonlySet<string>> {
  const used = new Set<string>()
  const note = async (texts: string, params: readonly unknown[] = []) => {
    const left = JSON.stringify([...names].filter((name) => !used.has(name)))
    const sql = `WITH texts AS MATERIALIZED (${texts})
      SELECT value AS name FROM json_each(?) WHERE EXISTS (SELECT 1 FROM texts WHERE instr(text, value))`
    for (const { name } of await db.query<{ name: string }>(sql, [...params, left])) used.add(name)
  }
  await note(`SELECT payload AS text FROM agent_input_queue_snapshots
    WHERE session_id NOT IN (SELECT id FROM sessions WHERE status = 'deleted')`)
  const last = await db.queryOne<{ rowid: number | null }>('SELECT max(rowid) AS rowid FROM messages')
  for (let from = 0; from <= (last?.rowid ?? 0) && used.size < names.size; from += SCANNED_MESSAGES) {
    await note(
      `SELECT content AS text FROM messages JOIN sessions ON sessions.id = session_id
       WHERE messages.rowid BETWEEN ? AND ? AND role = 'user' AND status <> 'deleted' AND content LIKE '%"path"%'`,
      [from, from + SCANNED_MESSAGES - 1],
    )
  }
  return used
}

/** It has an id of its own. The whole path may be written in more than one way. */
const fileName = (file: { readonly path: string }) => path.basename(file.path)
