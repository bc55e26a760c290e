import { rmdir } from 'node:fs/promises'
import path from 'node:path'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { DbClient } from '../../localDb'

export interface LeftoverDeps {
  readonly dialogueRoot: () => string
  /** Removes copies of attachments; other files it leaves alone. */
  readonly removeAttachments?: ((paths: readonly string[]) => Promise<unknown>) | undefined
}

/** Removes the files that only this deleted session, its stored queue included, needed. What its agent wrote stays. */
export async function removeLeftovers(
  db: DbClient,
  { id, workspaceKind, workingDir }: SessionRow,
  { dialogueRoot, removeAttachments }: LeftoverDeps,
): Promise<void> {
  const day = path.dirname(workingDir)
  if (workspaceKind === 'dialogue' && path.dirname(day) === path.resolve(dialogueRoot())) {
    // Folders that hold something refuse to go.
    await rmdir(workingDir)
      .then(() => rmdir(day))
      .catch(() => {})
  }
  await removeAttachments?.(await findOwnAttachments(db, id))
}

/** The attached files that no message of another session names, and none that waits. */
async function findOwnAttachments(db: DbClient, sessionId: string): Promise<string[]> {
  const own = await db.query<{ content: string }>(
    `SELECT content FROM messages WHERE session_id = ? AND role = 'user' AND content LIKE '%"path"%'
     UNION ALL SELECT input.value ->> 'persistedContent' FROM agent_input_queue_snapshots,
       json_each(CASE WHEN json_valid(payload) THEN payload ELSE '[]' END) AS input
     WHERE session_id = ?`,
    [sessionId, sessionId],
  )
  const paths = own.flatMap(({ content }) => readPersistedUserContent(content)?.files.map((file) => file.path) ?? [])
  if (!paths.length) return []
  // One look at all messages, however many files there are.
  const others = await db.query<{ name: string }>(
    `WITH texts AS MATERIALIZED (
       SELECT content AS text FROM messages JOIN sessions ON sessions.id = session_id
       WHERE role = 'user' AND status <> 'deleted' AND content LIKE '%"path"%'
       UNION ALL SELECT payload FROM agent_input_queue_snapshots WHERE session_id <> ?
     )
     SELECT value AS name FROM json_each(?) WHERE EXISTS (SELECT 1 FROM texts WHERE instr(text, value))`,
    [sessionId, JSON.stringify([...new Set(paths.map(fileName))])],
  )
  const used = new Set(others.map(({ name }) => name))
  return paths.filter((file) => !used.has(fileName(file)))
}

/** It has an id of its own. The whole path may be written in more than one way. */
const fileName = (file: string) => path.basename(file)
