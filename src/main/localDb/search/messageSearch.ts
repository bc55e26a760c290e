import { buildMatchExpression } from './matchExpression'
import { IS_SPOKEN } from './spokenMessages'

export interface MessageSearchRequest {
  readonly query: string
  /** Takes the last word as it stands. Otherwise it may be the beginning of one, which costs more the more common it is. */
  readonly isFinished?: boolean
  /** The matches that are ranked: the newest ones. A common word has far too many to rank them all. */
  readonly poolLimit: number
  readonly sessionIds?: readonly string[]
  readonly excludedSessionIds?: readonly string[]
  readonly sessionStatuses?: readonly string[]
  /** One that holds of the rows of `sessions`, without parameters. */
  readonly sessionCondition?: string
  readonly workingDirs?: readonly string[]
  /** As stored: "cc", "codex" or "pi". */
  readonly agentKind?: string
  readonly roles?: readonly string[]
  readonly fromMs?: number
  readonly toMs?: number
  /** Leaves out sessions in which nothing has happened since. */
  readonly activeSinceMs?: number
  /** Leaves out what was cleared from its session. */
  readonly excludeCleared?: boolean
}

export interface MessageSearchHit {
  readonly rowid: number
  readonly id: string
  readonly sessionId: string
  readonly clientId: string
  readonly role: string
  readonly content: string
  readonly createdAt: number
  /** Higher is better. */
  readonly score: number
}

export interface Statement {
  readonly sql: string
  readonly params: readonly unknown[]
}

/** The statement that answers `MessageSearchHit`s, best first; null when the query holds nothing to search for. */
export function messageSearchStatement(request: MessageSearchRequest): Statement | null {
  const match = buildMatchExpression(request.query, request.isFinished)
  if (!match) return null
  const index = new Conditions(['messages_fts MATCH ?'], [match])
  const sessions = sessionConditions(request)
  // What the index itself can tell comes first: it spares the look-up of the message.
  index.add('messages_fts.session_id IN (SELECT value FROM json_each(?))', request.sessionIds)
  index.add('messages_fts.session_id NOT IN (SELECT value FROM json_each(?))', request.excludedSessionIds)
  index.add('messages_fts.role IN (SELECT value FROM json_each(?))', request.roles)
  if (sessions.sql) {
    index.sql.push(sessions.sql)
    index.params.push(...sessions.params)
  }
  index.sql.push(IS_SPOKEN)
  index.add('messages.created_at >= ?', request.fromMs)
  index.add('messages.created_at <= ?', request.toMs)
  if (request.excludeCleared) index.sql.push('messages.created_at > coalesce(sessions.cleared_at, -1)')
  // CROSS JOIN keeps the order of the loops: newest match first, and done once the pool is full.
  return {
    sql: `
      SELECT messages.rowid AS rowid, id, session_id AS sessionId, client_id AS clientId, role, content,
        created_at AS createdAt, score
      FROM (
        SELECT messages.rowid AS message_rowid, -bm25(messages_fts) AS score
        FROM messages_fts
          CROSS JOIN sessions ON sessions.id = messages_fts.session_id
          CROSS JOIN messages ON messages.id = messages_fts.message_id
        WHERE ${index}
        ORDER BY messages_fts.rowid DESC LIMIT ?
      ) JOIN messages ON messages.rowid = message_rowid
      ORDER BY score DESC, created_at DESC`,
    params: [...index.params, request.poolLimit],
  }
}

type SessionScope = Pick<
  MessageSearchRequest,
  'sessionStatuses' | 'sessionCondition' | 'workingDirs' | 'agentKind' | 'activeSinceMs'
>

/** What holds of the rows of `sessions` that a search looks at. */
export function sessionConditions(scope: SessionScope): Statement {
  const conditions = new Conditions()
  conditions.add('sessions.status IN (SELECT value FROM json_each(?))', scope.sessionStatuses)
  conditions.add('sessions.working_dir IN (SELECT value FROM json_each(?))', scope.workingDirs)
  conditions.add('sessions.agent_kind = ?', scope.agentKind)
  conditions.add('max(sessions.updated_at, coalesce(sessions.user_send_at, 0)) >= ?', scope.activeSinceMs)
  if (scope.sessionCondition) conditions.sql.push(scope.sessionCondition)
  return { sql: `${conditions}`, params: conditions.params }
}

class Conditions {
  constructor(
    readonly sql: string[] = [],
    readonly params: unknown[] = [],
  ) {}

  /** Skips what the request leaves open. A list goes in as one JSON parameter. */
  add(condition: string, value: unknown): void {
    if (value === undefined) return
    this.sql.push(condition)
    this.params.push(Array.isArray(value) ? JSON.stringify(value) : value)
  }

  toString(): string {
    return this.sql.join(' AND ')
  }
}
