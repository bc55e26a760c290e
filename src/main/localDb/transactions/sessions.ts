/*
 * Changes a session together with the message that marks the change in its history. The functions
 * here check their arguments outside the transaction and compare with the stored state inside it,
 * so nothing can slip in between the comparison and the writes. Setting sdk_session_id to null is
 * how a session lets go of the agent's conversation. A row that is not there, or a state other
 * than the caller expected, ends in a CodedError whose code tells the two cases apart.
 */
import { type AgentKind, parseAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import { forkSession } from './forkSession'
import type { NamedTransactions } from './namedTransaction'
import { takeSharedSessions } from './sharedSessions'
import {
  type Args,
  asRecord,
  expectId,
  expectString,
  expectTimestamp,
  nullableString,
  refuse,
} from './transactionArguments'
import { CodedError } from './transactionErrors'

export const SESSION_TRANSACTIONS = {
  'session.agentSwitchFallback': agentSwitchFallback,
  'session.fork': forkSession,
  'context.rebuild': rebuildContext,
  'session.takeShared': takeSharedSessions,
} satisfies NamedTransactions

interface SwitchFallback {
  readonly sessionId: string
  readonly boundaryClientId: string
  readonly boundaryContent: string
  readonly updatedAt: number
}

/** Leaves the agent's own conversation, and has the next agent get the hand-over text of the switch again. */
function agentSwitchFallback(connection: Database, args: SwitchFallback): void {
  const given = asRecord(args, 'session.agentSwitchFallback args')
  const sessionId = expectString(given.sessionId, 'sessionId')
  const boundaryClientId = expectString(given.boundaryClientId, 'boundaryClientId')
  const boundaryContent = expectString(given.boundaryContent, 'boundaryContent')
  const updatedAt = expectTimestamp(given.updatedAt, 'updatedAt')
  atomically(connection, () => {
    const session = connection
      .prepare('UPDATE sessions SET sdk_session_id = NULL, updated_at = ? WHERE id = ?')
      .run(updatedAt, sessionId)
    // An UPDATE without a match is no error to SQLite, so the number of changes has to tell that
    // the session is missing.
    if (session.changes !== 1) throw new CodedError('NOT_FOUND', `Session 不存在: ${sessionId}`)
    const boundary = connection
      .prepare(
        `UPDATE messages SET content = ?
         WHERE session_id = ? AND client_id = ? AND role = 'agent_switch' AND rewind_at IS NULL`,
      )
      .run(boundaryContent, sessionId, boundaryClientId)
    // A boundary that was rewound, or a message of another role, does not match either. The throw
    // must come from inside the atomic block, because the session has lost its conversation id by
    // now and may not keep that change alone.
    if (boundary.changes !== 1) {
      throw new CodedError('NOT_FOUND', `Agent switch boundary 不存在: ${boundaryClientId}`)
    }
  })
}

interface ContextRebuild {
  readonly sessionId: string
  readonly markerId: string
  readonly markerClientId: string
  readonly markerContent: string
  readonly markerCreatedAt: number
  readonly updatedAt: number
  readonly expectedClearedAt?: number | null
  /**
   * A field left out keeps its column, while null in model or providerId empties it.
   */
  readonly replacementRoute?: {
    readonly expectedSdkSessionId: string | null
    readonly agentKind?: AgentKind
    readonly model?: string | null
    readonly providerId?: string | null
    readonly effort?: string
  }
}

/** Marks where the conversation went on in a fresh one of the agent's, and moves the session to another route if asked. */
function rebuildContext(connection: Database, args: ContextRebuild): void {
  const given = asRecord(args, 'context.rebuild args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const marker = {
    id: expectId(given.markerId, 'markerId'),
    sessionId,
    clientId: expectId(given.markerClientId, 'markerClientId'),
    content: expectString(given.markerContent, 'markerContent'),
    createdAt: expectTimestamp(given.markerCreatedAt, 'markerCreatedAt'),
  }
  const updatedAt = expectTimestamp(given.updatedAt, 'updatedAt')
  // Left out and null mean the same: the caller saw a session that was never cleared.
  const expectedClearedAt = given.expectedClearedAt ?? null
  if (expectedClearedAt !== null) expectTimestamp(expectedClearedAt, 'expectedClearedAt')
  const route = given.replacementRoute ? readRoute(asRecord(given.replacementRoute, 'replacementRoute')) : null
  atomically(connection, () => {
    const session = connection
      .prepare('SELECT cleared_at AS clearedAt, sdk_session_id AS sdkSessionId FROM sessions WHERE id = ?')
      .get(sessionId) as { clearedAt: number | null; sdkSessionId: string | null } | undefined
    if (!session) throw new CodedError('NOT_FOUND', `Session 不存在: ${sessionId}`)
    // If the caller read null and the session was cleared at 500 since, the rebuild is refused; if
    // it read 500 and 500 still stands, it goes on.
    if (session.clearedAt !== expectedClearedAt) {
      throw new CodedError('PRECONDITION_FAILED', 'the conversation was cleared meanwhile')
    }
    // Only a change of route lets go of the conversation id, so only then must it still be the one
    // that the caller knew. Null matches null.
    if (route && session.sdkSessionId !== route.expectedSdkSessionId) {
      throw new CodedError('PRECONDITION_FAILED', 'the agent conversation was replaced meanwhile')
    }
    // The marker copies agent_kind from the session row, so it has to be written before
    // applyRoute: afterwards it would carry the kind of the new agent.
    connection
      .prepare(
        `INSERT INTO messages (id, session_id, client_id, role, content, agent_kind, created_at)
         SELECT @id, @sessionId, @clientId, 'context_rebuild', @content, agent_kind, @createdAt
         FROM sessions WHERE id = @sessionId`,
      )
      .run(marker)
    connection.prepare('UPDATE sessions SET updated_at = ? WHERE id = ?').run(updatedAt, sessionId)
    if (route) applyRoute(connection, sessionId, route)
  })
}

interface ReplacementRoute {
  readonly expectedSdkSessionId: string | null
  /** Only the columns that the caller names change. */
  readonly columns: Readonly<Record<string, string | null>>
}

/**
 * Collects the columns to change under their database names. applyRoute puts these names into the
 * SQL text, so they must be the fixed words below and never keys that the caller sent. Values go
 * in as bound parameters.
 */
function readRoute(route: Args): ReplacementRoute {
  const columns: Record<string, string | null> = {}
  if (route.agentKind !== undefined) {
    const kind = parseAgentKind(route.agentKind) ?? refuse('replacementRoute.agentKind must be an agent kind')
    columns.agent_kind = toStoredAgentKind(kind)
  }
  if (route.model !== undefined) columns.model = nullableString(route.model, 'replacementRoute.model')
  if (route.providerId !== undefined) {
    columns.provider_id = nullableString(route.providerId, 'replacementRoute.providerId')
  }
  if (route.effort !== undefined) columns.effort = expectString(route.effort, 'replacementRoute.effort')
  return {
    expectedSdkSessionId: nullableString(route.expectedSdkSessionId, 'replacementRoute.expectedSdkSessionId'),
    columns,
  }
}

function applyRoute(connection: Database, sessionId: string, route: ReplacementRoute): void {
  const names = Object.keys(route.columns)
  const assignments = ['sdk_session_id = NULL', ...names.map((name) => `${name} = @${name}`)]
  connection
    .prepare(`UPDATE sessions SET ${assignments.join(', ')} WHERE id = @sessionId`)
    .run({ ...route.columns, sessionId })
}
