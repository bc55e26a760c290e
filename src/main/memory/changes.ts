/*
 * Keeps each memory change as a message in the conversation it came from, so that it can be found
 * and taken back later. storeChange puts the change and the file contents together into the
 * message's metadata, then tells the windows of the message with the change alone. findChange
 * looks the row up by session and client id and gives back the same shape, so a caller can alter
 * its result and hand it to storeChange again.
 */
import { randomUUID } from 'node:crypto'
import { MEMORY_CHANGE_ROLE, type MemoryChange, readMemoryChange, sessionChannels } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../foundation/ownerWork'
import { repeatAfterLoss } from '../localDb'
import type { FileChange } from './storage'

// What an agent does to the memory stands in its conversation, with all that is needed to take it back.

export interface ToldChange {
  readonly sessionId: string
  readonly clientId: string
  readonly createdAt: number
  readonly change: MemoryChange
  /** Only the host reads them. */
  readonly files: readonly FileChange[]
}

/** Also for one that is told already and has changed. */
export async function storeChange(owner: OwnerWork, { sessionId, change, files, ...told }: ToldChange): Promise<void> {
  const { clientId, createdAt } = told
  // Made outside the repeated call, so that each attempt sends the same id.
  const id = randomUUID()
  const message = { clientId, role: MEMORY_CHANGE_ROLE, content: '' }
  const agentMeta = JSON.stringify({ memoryChange: change, memoryFiles: files })
  const stored = await repeatAfterLoss(() =>
    owner.db.tx('message.store', { ...message, id, sessionId, createdAt, agentMeta }),
  )
  if (!stored) return
  const at = new Date(createdAt).toISOString()
  owner.push(sessionChannels.localDb.messages.onCreated, {
    sessionId,
    message: { ...message, id: stored.id, createdAt: at, agentMeta: { memoryChange: change } },
  })
}

export async function findChange(
  { db }: OwnerWork,
  sessionId: string,
  clientId: string,
): Promise<ToldChange | undefined> {
  const row = await db.queryOne<{ agentMeta: string | null; createdAt: number }>(
    `SELECT agent_meta AS agentMeta, created_at AS createdAt FROM messages
     WHERE session_id = ? AND client_id = ? AND role = ? AND rewind_at IS NULL`,
    [sessionId, clientId, MEMORY_CHANGE_ROLE],
  )
  // A missing row or unreadable metadata ends as an empty record, which the check below turns into
  // undefined.
  const { memoryChange, memoryFiles } = parseJsonRecord(row?.agentMeta) ?? {}
  const change = readMemoryChange(memoryChange)
  if (!row || !change || !Array.isArray(memoryFiles)) return undefined
  // All or nothing: if two of three entries have the right shape, the answer is undefined, because
  // taking back a part would leave the notes half changed.
  const files = memoryFiles.filter(isFileChange)
  return files.length === memoryFiles.length
    ? { sessionId, clientId, createdAt: row.createdAt, change, files }
    : undefined
}

const isTextOrNull = (value: unknown) => value === null || typeof value === 'string'

const isFileChange = (value: unknown): value is FileChange =>
  isRecord(value) && typeof value.filename === 'string' && isTextOrNull(value.before) && isTextOrNull(value.after)
