import type { Database } from 'better-sqlite3'
import { asRecord, expectId } from './transactionArguments'

export interface StoredTurnEnd {
  readonly kind: 'done' | 'cancelled' | 'error'
  /** The error that the transcript shows, as JSON. */
  readonly error: string | null
  /** The user has said nothing since. */
  readonly isLast: boolean
}

interface InputOfTurn {
  readonly sessionId: string
  readonly clientId: string
}

/** How the turn of a user's message has ended; null when nobody has said or done anything about it. */
export function readTurnEnd(connection: Database, args: InputOfTurn): StoredTurnEnd | null {
  const given = asRecord(args, 'message.readTurnEnd args')
  return findTurnEnd(connection, {
    sessionId: expectId(given.sessionId, 'sessionId'),
    clientId: expectId(given.clientId, 'clientId'),
  })
}

/**
 * The turn lasts until the user begins with something new: its continuations, and what has joined it, belong to it. Its end
 * stands with the answer, or with the message itself; a failure has a line of its own.
 */
export function findTurnEnd(connection: Database, input: InputOfTurn): StoredTurnEnd | null {
  const turn = connection.prepare(TURN).get(input) as TurnPlace | undefined
  if (!turn) return null
  const isLast = turn.nextAt === null
  const place = { ...input, ...turn }
  const mark = connection.prepare(`${SAID} AND (role = 'error' OR ${meta('turnCompleted')} IS NOT NULL) ${LATEST}`)
  const end = mark.get(place) as { role: string; content: string; completed: 0 | 1; stopped: 0 | 1 } | undefined
  if (!end) {
    // It was cut off in the middle.
    const hasBegun = connection.prepare(`${SAID} AND role <> 'user' ${LATEST}`).get(place) !== undefined
    return hasBegun ? { kind: 'error', error: null, isLast } : null
  }
  if (end.role === 'error') return { kind: 'error', error: end.content, isLast }
  return { kind: end.stopped ? 'cancelled' : end.completed ? 'done' : 'error', error: null, isLast }
}

interface TurnPlace {
  readonly at: number
  readonly row: number
  readonly nextAt: number | null
}

const meta = (name: string) => `iif(json_valid(agent_meta), agent_meta ->> '${name}', NULL)`

const TURN = `SELECT input.created_at AS at, input.rowid AS row, (
    SELECT min(created_at) FROM messages WHERE session_id = @sessionId AND role = 'user' AND rewind_at IS NULL
      AND (created_at, rowid) > (input.created_at, input.rowid)
      AND ${meta('autoResume')} IS NOT 1 AND ${meta('delivery')} IS NOT 'steer'
  ) AS nextAt
  FROM messages AS input
  WHERE session_id = @sessionId AND client_id = @clientId AND role = 'user' AND rewind_at IS NULL`

const SAID = `SELECT role, iif(role = 'error', content, '') AS content,
    ${meta('turnCompleted')} IS 1 AS completed, ${meta('turnStopped')} IS 1 AS stopped
  FROM messages WHERE session_id = @sessionId AND rewind_at IS NULL AND (created_at, rowid) >= (@at, @row)
    AND created_at < coalesce(@nextAt, created_at + 1)`

const LATEST = 'ORDER BY created_at DESC, rowid DESC LIMIT 1'
