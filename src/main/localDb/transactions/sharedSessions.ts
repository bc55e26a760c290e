/*
 * Stores a group of sessions and, if they form a team, the team and its workers, in one
 * transaction. The order of the sessions carries meaning: the first one leads the team and also
 * tells whether this write was done before. Each session is inserted by insertSessionRow and then
 * given the columns which that function does not know.
 */
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import { insertSessionRow } from './sessionRow'
import {
  type Args,
  asRecord,
  expectArray,
  expectBoolean,
  expectId,
  expectString,
  expectTimestamp,
  nullableString,
} from './transactionArguments'

interface SharedSessions {
  /** The columns of each, the lead of a team first. */
  readonly sessions: readonly (Args & { readonly sdkSessionId: string | null })[]
  readonly team: {
    readonly id: string
    readonly workers: readonly {
      readonly id: string
      readonly sessionId: string
      readonly label: string
      readonly role: string
      readonly focused: boolean
    }[]
  } | null
  readonly now: number
  /** No list shows them until they are revealed. */
  readonly isHidden?: boolean
}

/** Has sessions appear whose messages are stored already: all of them, with their team, or none. */
export function takeSharedSessions(connection: Database, args: SharedSessions): void {
  const given = asRecord(args, 'session.takeShared args')
  const now = expectTimestamp(given.now, 'now')
  const sessions = expectArray(given.sessions, 'sessions').map((item, index) => asRecord(item, `sessions.${index}`))
  const team = given.team === null ? null : asRecord(given.team, 'team')
  // Only the shape of the workers is checked here. Their fields are checked while they are
  // inserted, so a bad one throws after sessions were written, which the atomic block has to
  // cover.
  const workers = team ? expectArray(team.workers, 'team.workers').map((item) => asRecord(item, 'worker')) : []
  // Looking for the first session is enough to know a repeated call, since the sessions are only
  // ever written together.
  atomically(connection, () => {
    // This very write, whose answer was lost with the database worker.
    if (connection.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessions[0]?.id)) return
    for (const [index, session] of sessions.entries()) {
      insertSessionRow(connection, session)
      // Null without a team. In a team of three sessions, index 0 gives 'lead', and 1 and 2 give
      // 'worker'.
      const orcaRole = team && (index ? 'worker' : 'lead')
      connection
        .prepare('UPDATE sessions SET sdk_session_id = ?, orca_role = ?, user_send_at = ?, hidden_at = ? WHERE id = ?')
        .run(
          nullableString(session.sdkSessionId, 'sdkSessionId'),
          orcaRole,
          now,
          given.isHidden === true ? now : null,
          session.id,
        )
    }
    if (!team) return
    const teamId = expectId(team.id, 'team.id')
    connection
      .prepare(
        "INSERT INTO orca_teams (id, lead_session_id, status, created_at, updated_at) VALUES (?, ?, 'active', ?, ?)",
      )
      .run(teamId, sessions[0]?.id, now, now)
    const insertWorker = connection.prepare(
      `INSERT INTO orca_workers (id, team_id, session_id, status, label, role, focused, created_at, updated_at)
       VALUES (?, ?, ?, 'idle', ?, ?, ?, ?, ?)`,
    )
    // With now at 1000, the first two workers get created_at 1000 and 1001, and both get
    // updated_at 1000.
    for (const [index, { id, sessionId, label, role, focused }] of workers.entries()) {
      insertWorker.run(
        expectId(id, 'worker.id'),
        teamId,
        expectId(sessionId, 'worker.sessionId'),
        expectString(label, 'worker.label'),
        expectString(role, 'worker.role'),
        expectBoolean(focused, 'worker.focused') ? 1 : 0,
        // They stand in this order.
        now + index,
        now,
      )
    }
  })
}
