import { MAX_CUT_RESULT_CHARS } from '@marnu/maker-shared/sessionRecords'
import type { DbClient } from '../../localDb'
import type { StoredMessageRow } from './storedMessage'

/** Which stretch of a conversation: its newest messages, its first, or those on one side of a message, or on both. */
export interface MessagePageRequest {
  readonly limit: number
  readonly at?: { readonly side: 'before' | 'after' | 'around'; readonly clientId: string }
  readonly fromStart?: boolean
  /** Long results of tools come with their beginning only. */
  readonly cutsResults?: boolean
  /** Of what the messages say. Beyond that the page is shorter. */
  readonly maxBytes?: number
  /** The call whose subagent has said them; without it those of the agent itself. */
  readonly parentToolUseId?: string | undefined
}

export interface StoredMessagePage {
  /** Oldest first. */
  readonly rows: readonly StoredMessageRow[]
  /** There are older ones. */
  readonly hasMore: boolean
  readonly hasNewer: boolean
}

/**
 * Reads a stretch of the index, whatever the length of the conversation. Null when the session or the message does not
 * exist.
 */
export async function selectMessagePage(
  db: DbClient,
  sessionId: string,
  { limit, at, fromStart = false, cutsResults = false, maxBytes, parentToolUseId }: MessagePageRequest,
): Promise<StoredMessagePage | null> {
  const session = await db.queryOne<{ clearedAt: number | null }>(
    "SELECT cleared_at AS clearedAt FROM sessions WHERE id = ? AND status <> 'deleted'",
    [sessionId],
  )
  if (!session) return null
  const anchor = at && (await findAnchor(db, sessionId, at.clientId))
  if (at && !anchor) return null
  const read = (comparison: string, order: 'ASC' | 'DESC', count: number) =>
    db.query<StoredMessageRow>(
      `SELECT ${messageColumns(cutsResults)} FROM messages
       WHERE session_id = ? AND created_at > ? ${anchor ? `AND (created_at, messages.rowid) ${comparison} (?, ?)` : ''}
         AND ${VISIBLE} AND ${parentToolUseId ? `${PARENT} = ?` : IS_OWN}
       ORDER BY created_at ${order}, messages.rowid ${order} LIMIT ?`,
      [
        sessionId,
        session.clearedAt ?? -1,
        ...(anchor ? [anchor.createdAt, anchor.rowid] : []),
        ...(parentToolUseId ? [parentToolUseId] : []),
        count + 1,
      ],
    )
  const side = at?.side ?? (fromStart ? 'after' : 'before')
  const newerLimit = side === 'after' ? limit : Math.floor(limit / 2)
  const olderLimit = side === 'around' ? limit - newerLimit : limit
  // The message itself comes with the older ones.
  const older = side === 'after' ? [] : await read(side === 'around' ? '<=' : '<', 'DESC', olderLimit)
  const newer = side === 'before' ? [] : await read('>', 'ASC', newerLimit)
  const [shownOlder, shownNewer] = [nearest(older, olderLimit, maxBytes), nearest(newer, newerLimit, maxBytes)]
  return {
    rows: [...shownOlder.toReversed(), ...shownNewer],
    hasMore: side === 'after' ? at !== undefined : older.length > shownOlder.length,
    hasNewer: side === 'before' ? at !== undefined : newer.length > shownNewer.length,
  }
}

/** At least one, however long it is: else nobody could read on. */
function nearest(
  rows: readonly StoredMessageRow[],
  limit: number,
  maxBytes = Number.POSITIVE_INFINITY,
): readonly StoredMessageRow[] {
  let bytes = 0
  const end = rows.findIndex(({ content }, index) => {
    bytes += Buffer.byteLength(content)
    return index === limit || (index > 0 && bytes > maxBytes)
  })
  return end < 0 ? rows : rows.slice(0, end)
}

/** The messages with these client ids that are still part of the conversation, whole, oldest first. */
export function selectMessages(
  db: DbClient,
  sessionId: string,
  clientIds: readonly string[],
): Promise<readonly StoredMessageRow[]> {
  return db.query(
    `SELECT ${messageColumns(false)} FROM messages
     WHERE session_id = ? AND client_id IN (SELECT value FROM json_each(?)) AND ${VISIBLE}
       AND created_at > (SELECT coalesce(cleared_at, -1) FROM sessions WHERE sessions.id = session_id AND status <> 'deleted')
     ORDER BY created_at, messages.rowid`,
    [sessionId, JSON.stringify(clientIds)],
  )
}

export const VISIBLE = "rewind_at IS NULL AND role <> 'context_rebuild'"

// What `parentToolUseIdOf` says of a message.
export const PARENT = `iif(json_valid(agent_meta),
  coalesce(agent_meta ->> 'parentToolUseId', agent_meta ->> 'parentUuid', ''), '')`
export const IS_OWN = `(${PARENT} = '' OR ${PARENT} GLOB '????????-????-????-????-????????????')`

function messageColumns(cutsResults: boolean): string {
  const isCut = `role = 'tool_result' AND length(content) > ${MAX_CUT_RESULT_CHARS}`
  const content = cutsResults
    ? `iif(${isCut}, substr(content, 1, ${MAX_CUT_RESULT_CHARS}), content) AS content,
       iif(${isCut}, length(content), NULL) AS fullLength`
    : 'content, NULL AS fullLength'
  return `id, client_id AS clientId, role, ${content}, tool_use_id AS toolUseId, agent_meta AS agentMeta,
    created_at AS createdAt`
}

function findAnchor(db: DbClient, sessionId: string, clientId: string) {
  return db.queryOne<{ createdAt: number; rowid: number }>(
    'SELECT created_at AS createdAt, rowid FROM messages WHERE session_id = ? AND client_id = ?',
    [sessionId, clientId],
  )
}
