import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'

/** A row of the conversation, without what it says. */
export interface HistoryRow {
  readonly clientId: string
  readonly role: string
  readonly createdAt: number
  readonly agentMeta: JsonRecord
  /** The user made the agent forget everything here. */
  readonly isClear: boolean
  /** The end of the app cut the turn before off. */
  readonly isAppExit: boolean
}

/** What the user sees of the session, the oldest first. */
export async function readRows({ db }: OwnerWork, sessionId: string): Promise<readonly HistoryRow[]> {
  const rows = await db.query<
    Pick<HistoryRow, 'clientId' | 'role' | 'createdAt'> & { agentMeta: string | null; line: string | null }
  >(
    `SELECT client_id AS clientId, role, messages.created_at AS createdAt, agent_meta AS agentMeta,
       iif(role IN ('compact_boundary', 'error'), content, NULL) AS line
     FROM messages JOIN sessions ON sessions.id = session_id
     WHERE session_id = ? AND rewind_at IS NULL AND messages.created_at > coalesce(cleared_at, -1)
     ORDER BY messages.created_at, messages.rowid`,
    [sessionId],
  )
  return rows.map(({ line, agentMeta, ...row }) => {
    const { trigger, reason } = parseJsonRecord(line) ?? {}
    return {
      ...row,
      agentMeta: parseJsonRecord(agentMeta) ?? {},
      isClear: trigger === 'clear',
      isAppExit: reason === 'app-exit',
    }
  })
}

/** What the agent has a record of. */
export const isSpoken = ({ role }: HistoryRow) => ['user', 'assistant', 'tool_use', 'tool_result'].includes(role)

/** What of the session says how its agent goes on. */
export interface StoredConversation {
  readonly agentKind: StoredAgentKind
  readonly workingDir: string
  readonly model: string
  readonly providerId: string | null
  /** The agent's own id of the conversation. */
  readonly sdkSessionId: string | null
  readonly clearedAt: number | null
}

export async function readConversation({ db }: OwnerWork, sessionId: string): Promise<StoredConversation> {
  const row = await db.queryOne<StoredConversation>(
    `SELECT agent_kind AS agentKind, coalesce(working_dir, '') AS workingDir, coalesce(model, '') AS model,
       provider_id AS providerId, sdk_session_id AS sdkSessionId, cleared_at AS clearedAt
     FROM sessions WHERE id = ? AND status <> 'deleted'`,
    [sessionId],
  )
  return row ?? throwIpcError('NOT_FOUND', `session ${sessionId} does not exist`)
}

export const kindOf = ({ agentKind }: StoredConversation) => fromStoredAgentKind(agentKind)
