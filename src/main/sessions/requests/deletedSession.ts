import { rmdir } from 'node:fs/promises'
import path from 'node:path'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Logger } from '../../foundation/types'
import { type DbClient, runAsBackgroundDbWork } from '../../localDb'
import { SCANNED_MESSAGES } from '../limits'

export interface LeftoverDeps {
  readonly logger: Logger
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
  const isOwnFolder = workspaceKind === 'dialogue' && path.dirname(day) === path.resolve(dialogueRoot())
  // The workers of a team share the folder of their lead.
  const others = "SELECT 1 FROM sessions WHERE working_dir = ? AND id <> ? AND status <> 'deleted' LIMIT 1"
  if (isOwnFolder && !(await db.queryOne(others, [workingDir, id]))) {
    // Folders that hold something refuse to go.
    await rmdir(workingDir)
      .then(() => rmdir(day))
      .catch(() => {})
  }
  await removeAttachments?.(await runAsBackgroundDbWork(() => findOwnAttachments(db, id)))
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
  const isUsed = await findUsedNames(db, sessionId, new Set(paths.map(fileName)))
  return paths.filter((file) => !isUsed.has(fileName(file)))
}

/** Looks through the messages of all sessions, a stretch at a time, so that nobody has to wait for the whole of it. */
async function findUsedNames(db: DbClient, sessionId: string, names: ReadonlySet<string>): Promise<Set<string>> {
  const used = new Set<string>()
  const note = async (texts: string, params: readonly unknown[]) => {
    const left = JSON.stringify([...names].filter((name) => !used.has(name)))
    const sql = `WITH texts AS MATERIALIZED (${texts})
      SELECT value AS name FROM json_each(?) WHERE EXISTS (SELECT 1 FROM texts WHERE instr(text, value))`
    for (const { name } of await db.query<{ name: string }>(sql, [...params, left])) used.add(name)
  }
  await note('SELECT payload AS text FROM agent_input_queue_snapshots WHERE session_id <> ?', [sessionId])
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
const fileName = (file: string) => path.basename(file)
