/*
 * Changes stored messages in named transactions. The functions here check their arguments first
 * and then write, so a malformed call reaches no row. Hiding a message means giving it a time in
 * rewind_at; the row itself stays, and a row without that time counts as visible. When a visible
 * message changes or goes, the session's stored list values are set to null in the same
 * transaction, so no list keeps a preview or count from before. A call that matches nothing
 * answers with zero changes or no ids instead of throwing.
 */
import { isPreviewRole } from '@marnu/maker-shared/messageRoles'
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import { importMessages } from './importMessages'
import { forgetListPreview, forgetListProjection } from './listProjection'
import type { NamedTransactions } from './namedTransaction'
import { type RewindRow, selectRewindMessageIds } from './rewindSelection'
import { asRecord, expectEnum, expectId, expectString, expectTimestamp, nullableString } from './transactionArguments'

export const MESSAGE_TRANSACTIONS = {
  'message.updateContent': updateContent,
  'message.rewindUserAfterClear': rewindUserAfterClear,
  'message.leaseMutate': mutateLease,
  'message.rewind': rewindMessages,
  'message.import': importMessages,
} satisfies NamedTransactions

interface Changes {
  readonly changes: number
}

interface MessagePlace {
  readonly sessionId: string
  readonly clientId: string
}

function updateContent(connection: Database, args: MessagePlace & { readonly content: string }): Changes {
  const given = asRecord(args, 'message.updateContent args')
  const sessionId = expectString(given.sessionId, 'sessionId')
  const clientId = expectString(given.clientId, 'clientId')
  const content = expectString(given.content, 'content')
  return atomically(connection, () => {
    const { changes } = connection
      .prepare('UPDATE messages SET content = ? WHERE session_id = ? AND client_id = ?')
      .run(content, sessionId, clientId)
    // The update touched content alone, so role and rewind_at read the same after it. Without such
    // a row this is undefined, and changes is 0.
    const row = connection
      .prepare('SELECT role, rewind_at AS rewindAt FROM messages WHERE session_id = ? AND client_id = ?')
      .get(sessionId, clientId) as { role: string; rewindAt: number | null } | undefined
    // An edit to a hidden row, or to one whose role gives no preview, cannot alter what lists
    // show. The message count stays, since an edit adds and removes nothing.
    if (row && row.rewindAt === null && isPreviewRole(row.role)) forgetListPreview(connection, sessionId)
    return { changes }
  })
}

/** Hides an input that was accepted while its session was being cleared. */
function rewindUserAfterClear(connection: Database, args: MessagePlace & { readonly rewoundAt: number }): Changes {
  const given = asRecord(args, 'message.rewindUserAfterClear args')
  const sessionId = expectString(given.sessionId, 'sessionId')
  const clientId = expectString(given.clientId, 'clientId')
  const rewoundAt = expectTimestamp(given.rewoundAt, 'rewoundAt')
  return atomically(connection, () => {
    // The test for NULL keeps the time of the first rewind: a second call matches no row, answers
    // 0 and leaves the list values alone.
    const { changes } = connection
      .prepare(
        `UPDATE messages SET rewind_at = ?
         WHERE session_id = ? AND client_id = ? AND role = 'user' AND rewind_at IS NULL`,
      )
      .run(rewoundAt, sessionId, clientId)
    if (changes) forgetListProjection(connection, sessionId)
    return { changes }
  })
}

interface Lease extends MessagePlace {
  readonly op: 'insert'
  readonly id: string
  readonly content: string
  readonly agentMeta: string | null
  readonly createdAt: number
}

/** A lease is a message row that no history shows: the unique client id lets exactly one holder insert it. */
function mutateLease(connection: Database, args: Lease): Changes {
  const given = asRecord(args, 'message.leaseMutate args')
  expectEnum(given.op, ['insert'], 'op')
  const lease = {
    sessionId: expectId(given.sessionId, 'sessionId'),
    clientId: expectId(given.clientId, 'clientId'),
    id: expectId(given.id, 'id'),
    content: expectString(given.content, 'content'),
    agentMeta: nullableString(given.agentMeta, 'agentMeta'),
    createdAt: expectTimestamp(given.createdAt, 'createdAt'),
  }
  // With rewind_at filled from the start, queries for visible rows pass the lease by. Of two calls
  // with the same session and client id, the first answers 1 and the second 0, which is how a
  // caller learns that the lease is taken.
  const { changes } = connection
    .prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, agent_meta, created_at, rewind_at)
       VALUES (@id, @sessionId, @clientId, 'lease', @content, @agentMeta, @createdAt, @createdAt)
       ON CONFLICT (session_id, client_id) DO NOTHING`,
    )
    .run(lease)
  return { changes }
}

interface Rewind {
  readonly sessionId: string
  readonly targetClientId: string
  readonly targetMessageUuid?: string | null
  readonly preserveMessageUuid?: string | null
  readonly rewoundAt: number
}

/** Hides a message and what followed from it. Answers the client ids of the hidden rows; none when it was gone already. */
function rewindMessages(connection: Database, args: Rewind): { readonly clientIds: readonly string[] } {
  const given = asRecord(args, 'message.rewind args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const targetClientId = expectId(given.targetClientId, 'targetClientId')
  const targetMessageUuid = nullableString(given.targetMessageUuid, 'targetMessageUuid')
  const preserveMessageUuid = nullableString(given.preserveMessageUuid, 'preserveMessageUuid')
  const rewoundAt = expectTimestamp(given.rewoundAt, 'rewoundAt')
  // A session that was never cleared has NULL in cleared_at, and comparing with NULL would drop
  // every row. The -1 in its place lets even a message of time 0 through.
  return atomically(connection, () => {
    // The row number stands for the id: of two rows of the same time it tells the later one.
    const rows = connection
      .prepare(
        `SELECT messages.rowid AS id, client_id, messages.created_at, agent_meta
         FROM messages JOIN sessions ON sessions.id = session_id
         WHERE session_id = ? AND rewind_at IS NULL AND messages.created_at > coalesce(cleared_at, -1)
         ORDER BY messages.created_at, messages.rowid`,
      )
      .all(sessionId) as RewindRow<number>[]
    const target = rows.find((row) => row.client_id === targetClientId)
    // The target was hidden before, is no newer than the last clearing, or is unknown. Nothing is
    // written then.
    if (!target) return { clientIds: [] }
    // The row number settles equal times: with the target at time 5 and row number 12, row 11 of
    // time 5 is not later, but row 13 is.
    const chosen = new Set(
      selectRewindMessageIds(rows, {
        targetClientId,
        targetMessageUuid,
        preserveMessageUuid,
        targetCreatedAt: target.created_at,
        targetMessageId: target.id,
      }),
    )
    const hide = connection.prepare('UPDATE messages SET rewind_at = ? WHERE rowid = ?')
    for (const id of chosen) hide.run(rewoundAt, id)
    forgetListProjection(connection, sessionId)
    // Filtering the rows answers the ids in order of time. The set holds them in order of
    // selection, where a later pass may add an early row last.
    return { clientIds: rows.filter((row) => chosen.has(row.id)).map((row) => row.client_id) }
  })
}
