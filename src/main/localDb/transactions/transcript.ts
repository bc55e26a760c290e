import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { type Args, asRecord, expectId, expectString, expectTimestamp, nullableString } from './transactionArguments'
import { CodedError } from './transactionErrors'
import { findTurnEnd, readTurnEnd } from './turnEnds'

/** How a conversation and its turns are written down while they happen. */
export const TRANSCRIPT_TRANSACTIONS = {
  'message.store': storeMessage,
  'message.storeUserInput': storeUserInput,
  'message.readTurnEnd': readTurnEnd,
  'session.reportInterrupted': reportInterrupted,
} satisfies NamedTransactions

interface Preview {
  readonly text: string
  readonly role: string
}

interface MessageToStore {
  readonly id: string
  readonly sessionId: string
  readonly clientId: string
  readonly role: string
  readonly content: string
  readonly createdAt: number
  readonly toolUseId?: string | null
  readonly agentMeta?: string | null
  readonly preview?: Preview | null
}

/**
 * Writes a message, or what it has become since. Metadata is merged into what is there. A message that was withdrawn
 * stays so, and one of a session that no longer exists is not written: both answer null.
 */
function storeMessage(
  connection: Database,
  args: MessageToStore,
): { readonly id: string; readonly agentMeta: string | null } | null {
  const given = asRecord(args, 'message.store args')
  const message = readMessage(given)
  const preview = readPreview(given.preview)
  return atomically(connection, () => {
    const known = findMessage(connection, message.sessionId, message.clientId)
    const stored = known ? updateMessage(connection, message) : insertMessage(connection, message)
    if (!stored) return null
    if (!known) countOneMore(connection, message.sessionId, message.role)
    if (preview) setPreview(connection, message.sessionId, preview)
    return stored
  })
}

interface StoredRow {
  readonly id: string
  readonly agentMeta: string | null
}

type Message = ReturnType<typeof readMessage>

// The index of the conversation search hangs on these writes by triggers, and an "ON CONFLICT … DO UPDATE" would override
// how they treat their own conflicts. So a row is looked up first, and then inserted or updated.

function insertMessage(connection: Database, message: Message): StoredRow | undefined {
  return connection
    .prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_meta, agent_kind, created_at)
       SELECT @id, id, @clientId, @role, @content, @toolUseId, @agentMeta, agent_kind, @createdAt
       FROM sessions WHERE id = @sessionId
       RETURNING id, agent_meta AS agentMeta`,
    )
    .get(message) as StoredRow | undefined
}

function updateMessage(connection: Database, message: Message): StoredRow | undefined {
  return connection
    .prepare(
      `UPDATE messages SET
         content = @content,
         agent_meta = CASE
           WHEN @agentMeta IS NULL THEN agent_meta
           WHEN json_valid(agent_meta) THEN json_patch(agent_meta, @agentMeta)
           ELSE @agentMeta END
       WHERE session_id = @sessionId AND client_id = @clientId AND role = @role AND rewind_at IS NULL
       RETURNING id, agent_meta AS agentMeta`,
    )
    .get(message) as StoredRow | undefined
}

type StoredInput =
  | { readonly state: 'withdrawn' }
  | { readonly state: 'ended' }
  | {
      readonly state: 'written' | 'exists'
      readonly id: string
      readonly createdAt: number
      /** The title, when this input gave the session its first one. */
      readonly title?: string | null
    }

interface InputToStore extends MessageToStore {
  readonly title: string | null
  /** It comes out of no stored queue, and this is its first try. */
  readonly isNew?: boolean
}

/** Writes what the user said and, in the same step, that its turn has begun. */
function storeUserInput(connection: Database, args: InputToStore): StoredInput {
  const given = asRecord(args, 'message.storeUserInput args')
  const message = readMessage(given)
  const preview = readPreview(given.preview)
  const title = nullableString(given.title, 'title')
  const { sessionId, clientId } = message
  return atomically(connection, () => {
    const session = connection
      .prepare(
        `SELECT title, cleared_at AS clearedAt, max(
           @now, coalesce(last_turn_ended_at, 0) + 1,
           coalesce((SELECT max(created_at) FROM messages WHERE session_id = @sessionId), 0)
         ) AS at
         FROM sessions WHERE id = @sessionId AND status <> 'deleted'`,
      )
      .get({ sessionId, now: message.createdAt }) as { title: string; clearedAt: number | null; at: number } | undefined
    if (!session) throw new CodedError('NOT_FOUND', `Session ${sessionId} not found`)
    const { at } = session
    const startTurn = connection.prepare('UPDATE sessions SET active_turn_started_at = ? WHERE id = ?')
    const known = findMessage(connection, sessionId, clientId)
    if (known && (known.role !== 'user' || isCleared(known, session.clearedAt))) return { state: 'withdrawn' }
    if (known && known.rewindAt === null) {
      // This very write, whose answer was lost with the database worker.
      if (known.id === message.id) {
        const { id, createdAt } = known
        return { state: 'written', id, createdAt, title: session.title === title ? title : null }
      }
      // Its sender did not know that it had come here before the app ended.
      if (given.isNew === true && findTurnEnd(connection, { sessionId, clientId })) return { state: 'ended' }
      startTurn.run(at, sessionId)
      return { state: 'exists', id: known.id, createdAt: at }
    }
    if (known) {
      // An input that was taken back and is sent again takes its old row.
      connection
        .prepare('UPDATE messages SET content = ?, created_at = ?, rewind_at = NULL WHERE id = ?')
        .run(message.content, at, known.id)
    } else insertMessage(connection, { ...message, createdAt: at })
    startTurn.run(at, sessionId)
    const isFirstTitle = title !== null && session.title === ''
    connection
      .prepare(
        // Who writes in an archived session works with it again.
        `UPDATE sessions SET title = ?, status = 'active', user_send_at = ?, updated_at = max(updated_at, ?) WHERE id = ?`,
      )
      .run(isFirstTitle ? title : session.title, at, at, sessionId)
    countOneMore(connection, sessionId, 'user')
    if (preview) setPreview(connection, sessionId, preview)
    return { state: 'written', id: known?.id ?? message.id, createdAt: at, title: isFirstTitle ? title : null }
  })
}

interface TurnsToReport {
  readonly startedBefore: number
  readonly content: string
  /** A session on a host, whose turn goes on without the app; missing: all those of this computer. */
  readonly sessionId?: string | undefined
}

/**
 * Ends the turns that an earlier run of the app left open, each with a line in its transcript. The line's client id
 * belongs to the turn, so no turn is reported twice.
 */
function reportInterrupted(connection: Database, args: TurnsToReport) {
  const given = asRecord(args, 'session.reportInterrupted args')
  const startedBefore = expectTimestamp(given.startedBefore, 'startedBefore')
  const content = expectString(given.content, 'content')
  const only = given.sessionId === undefined ? null : expectString(given.sessionId, 'sessionId')
  return atomically(connection, () => {
    const open = connection
      .prepare(
        `SELECT id AS sessionId, active_turn_started_at AS startedAt, max(
           active_turn_started_at, coalesce((SELECT max(created_at) FROM messages WHERE session_id = sessions.id), 0)
         ) AS at
         FROM sessions
         WHERE active_turn_started_at > coalesce(last_turn_ended_at, 0) AND active_turn_started_at < ?
           AND iif(? IS NULL, remote_host_id IS NULL, id = ?)`,
      )
      .all(startedBefore, only, only) as { sessionId: string; startedAt: number; at: number }[]
    const addLine = connection.prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, agent_kind, created_at)
       SELECT lower(hex(randomblob(16))), id, @clientId, 'error', @content, agent_kind, @at
       FROM sessions WHERE id = @sessionId AND status <> 'deleted' AND @startedAt > coalesce(cleared_at, -1)
         AND NOT EXISTS (SELECT 1 FROM messages WHERE session_id = @sessionId AND client_id = @clientId)`,
    )
    // Nobody waits for these answers any more.
    const closeQuestions = connection.prepare(
      `UPDATE messages SET content = json_set(content, '$.status', 'dismissed')
       WHERE session_id = ? AND role IN ('ask_user', 'plan_review')
         AND json_valid(content) AND json_extract(content, '$.status') = 'pending'`,
    )
    const end = connection.prepare("UPDATE sessions SET last_turn_ended_at = ?, unseen_end = 'error' WHERE id = ?")
    for (const { sessionId, startedAt, at } of open) {
      addLine.run({ sessionId, clientId: `interrupted-${startedAt}`, startedAt, at, content })
      closeQuestions.run(sessionId)
      end.run(at, sessionId)
    }
    return open
  })
}

interface KnownMessage {
  readonly id: string
  readonly role: string
  readonly rewindAt: number | null
  readonly createdAt: number
}

function findMessage(connection: Database, sessionId: string, clientId: string): KnownMessage | undefined {
  return connection
    .prepare(
      `SELECT id, role, rewind_at AS rewindAt, created_at AS createdAt
       FROM messages WHERE session_id = ? AND client_id = ?`,
    )
    .get(sessionId, clientId) as KnownMessage | undefined
}

function isCleared(message: KnownMessage, clearedAt: number | null): boolean {
  return message.rewindAt !== null && clearedAt !== null && message.createdAt <= clearedAt
}

function countOneMore(connection: Database, sessionId: string, role: string): void {
  if (role !== 'user' && role !== 'assistant') return
  // A count that is not known stays unknown: null plus one is null.
  connection.prepare('UPDATE sessions SET list_message_count = list_message_count + 1 WHERE id = ?').run(sessionId)
}

function setPreview(connection: Database, sessionId: string, { text, role }: Preview): void {
  connection
    .prepare('UPDATE sessions SET list_preview = ?, list_preview_role = ? WHERE id = ?')
    .run(text, role, sessionId)
}

function readMessage(given: Args) {
  return {
    id: expectId(given.id, 'id'),
    sessionId: expectId(given.sessionId, 'sessionId'),
    clientId: expectId(given.clientId, 'clientId'),
    role: expectId(given.role, 'role'),
    content: expectString(given.content, 'content'),
    toolUseId: nullableString(given.toolUseId, 'toolUseId'),
    agentMeta: nullableString(given.agentMeta, 'agentMeta'),
    createdAt: expectTimestamp(given.createdAt, 'createdAt'),
  }
}

function readPreview(value: unknown): Preview | null {
  if (value === null || value === undefined) return null
  const given = asRecord(value, 'preview')
  return { text: expectString(given.text, 'preview.text'), role: expectId(given.role, 'preview.role') }
}
