/*
 * Copies the start of one session's conversation into a new session. The arguments are checked
 * first; then one transaction finds the last message, inserts the session row and copies the
 * messages one by one. Each copy passes through `sanitizeForkedMessageContent` and
 * `remapCopiedAgentMeta`, which adjust what it says about the agent's conversation. If any step
 * throws, neither the session nor a part of its messages remains.
 */
import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import { remapCopiedAgentMeta, sanitizeForkedMessageContent } from './forkedRows'
import { insertSessionRow } from './sessionRow'
import {
  type Args,
  asRecord,
  expectArray,
  expectBoolean,
  expectId,
  expectString,
  normalizeStringMap,
  nullableString,
} from './transactionArguments'
import { CodedError } from './transactionErrors'

interface SourceRow {
  readonly client_id: string
  readonly role: string
  readonly content: string
  readonly tool_use_id: string | null
  readonly agent_meta: string | null
  readonly agent_kind: string | null
  readonly created_at: number
}

/**
 * Pairs or an object; `normalizeStringMap` takes both forms.
 */
type Texts = Readonly<Record<string, string>> | readonly (readonly [string, string])[]

interface Fork {
  /** The columns of the new one. */
  readonly session: Args
  readonly sourceSessionId: string
  readonly lastClientId: string
  readonly sdkSessionId: string | null
  readonly uuidMap?: Texts
  readonly legacyTranscriptParentUuids?: readonly string[]
  readonly keptParentUuids?: readonly string[]
  readonly agentSessionMap?: Texts
  readonly detachAgentSwitchSessions?: boolean
  readonly resetHandoffBoundaryClientId?: string | null
}

/**
 * Makes a session that begins with the visible messages of another one, up to and including a given message. Copies keep
 * their client ids and times; what they say about the agent's conversation follows the maps of the caller.
 */
export function forkSession(connection: Database, args: Fork): { readonly copiedMessages: number } {
  const given = asRecord(args, 'session.fork args')
  const session = asRecord(given.session, 'session')
  const sourceSessionId = expectId(given.sourceSessionId, 'sourceSessionId')
  const lastClientId = expectId(given.lastClientId, 'lastClientId')
  const sdkSessionId = nullableString(given.sdkSessionId, 'sdkSessionId')
  // A missing map or list counts as empty. With an empty `uuids`, the copies lose the agent's
  // message ids, since an id without an image is dropped.
  const ids = {
    uuids: normalizeStringMap(given.uuidMap ?? {}, 'uuidMap'),
    legacyTranscriptParents: readSet(given.legacyTranscriptParentUuids, 'legacyTranscriptParentUuids'),
    keptParents: readSet(given.keptParentUuids, 'keptParentUuids'),
    agentSessions: normalizeStringMap(given.agentSessionMap ?? {}, 'agentSessionMap'),
  }
  const options = {
    detachAgentSwitchSessions: expectBoolean(given.detachAgentSwitchSessions ?? false, 'detachAgentSwitchSessions'),
    resetHandoffBoundaryClientId: nullableString(given.resetHandoffBoundaryClientId, 'resetHandoffBoundaryClientId'),
  }
  return atomically(connection, () => {
    // Looked up before anything is written. It also gives both ends of the range to copy.
    const last = findVisible(connection, sourceSessionId, lastClientId)
    if (!last) throw new CodedError('NOT_FOUND', `Message 不存在: ${lastClientId}`)
    insertSessionRow(connection, session)
    // Needs the row inserted just above. `forked_at_message_id` holds the row id of the parent's
    // message, not its client id, which both sessions share.
    connection
      .prepare('UPDATE sessions SET sdk_session_id = ?, forked_at_message_id = ? WHERE id = ?')
      .run(sdkSessionId, last.id, session.id)

    // Row numbers first: the copies go into the same table, and all contents at once could fill the memory.
    const rowids = connection
      .prepare(
        `SELECT rowid FROM messages
         WHERE session_id = ? AND rewind_at IS NULL AND created_at > ? AND (created_at, rowid) <= (?, ?)
         ORDER BY created_at, rowid`,
      )
      .pluck()
      .all(sourceSessionId, last.clearedAt, last.createdAt, last.rowid)
    // Run once per row number, so only one message's content is held at a time. The transaction
    // keeps the listed rows from changing in between.
    const read = connection.prepare(
      'SELECT client_id, role, content, tool_use_id, agent_meta, agent_kind, created_at FROM messages WHERE rowid = ?',
    )
    // Only `id` is made anew; `client_id` may repeat because it is looked up together with the
    // session.
    const insert = connection.prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_meta, agent_kind, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    for (const rowid of rowids) {
      const row = read.get(rowid) as SourceRow
      insert.run(
        randomUUID(),
        session.id,
        row.client_id,
        row.role,
        sanitizeForkedMessageContent(row, options),
        row.tool_use_id,
        remapCopiedAgentMeta(row.agent_meta, ids),
        row.agent_kind,
        row.created_at,
      )
    }
    // The chosen last message is counted too.
    return { copiedMessages: rowids.length }
  })
}

/**
 * `createdAt` and `rowid` together form the upper end, since messages can share a time. Of two
 * messages at time 500 with row numbers 7 and 9, a fork at 7 leaves out 9. `clearedAt` is the
 * lower end and is itself excluded.
 */
interface LastMessage {
  readonly id: string
  readonly rowid: number
  readonly createdAt: number
  readonly clearedAt: number
}

/**
 * Visible means not rewound and newer than the last clearing. A session that was never cleared
 * counts as cleared at -1, so even a message at time 0 passes.
 */
function findVisible(connection: Database, sessionId: string, clientId: string): LastMessage | undefined {
  return connection
    .prepare(
      `SELECT messages.id, messages.rowid, messages.created_at AS createdAt, coalesce(cleared_at, -1) AS clearedAt
       FROM messages JOIN sessions ON sessions.id = session_id
       WHERE session_id = ? AND client_id = ? AND rewind_at IS NULL AND messages.created_at > coalesce(cleared_at, -1)`,
    )
    .get(sessionId, clientId) as LastMessage | undefined
}

/**
 * Absent or null gives an empty set, and duplicates collapse. An error names the item by its
 * place, such as `keptParentUuids.2`.
 */
function readSet(value: unknown, path: string): ReadonlySet<string> {
  return new Set(expectArray(value ?? [], path).map((item, index) => expectString(item, `${path}.${index}`)))
}
