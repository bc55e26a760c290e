import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type DbClient, idsOf } from '../../localDb'
import { keyOf } from './conversations'

export interface StoredSession {
  readonly id: string
  readonly updatedAt: number
}

export interface StoredSessions {
  /** What was imported, by the keys of the conversations. */
  readonly imported: ReadonlyMap<string, StoredSession>
  /** The agents' ids of the conversations that sessions go on with. */
  readonly agentSessionIds: ReadonlySet<string>
}

const KEY = /^(?:claude|codex|pi)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/

export async function readStoredSessions(db: DbClient): Promise<StoredSessions> {
  const rows = await db.query<StoredSession & { readonly agentSessionId: string | null }>(
    `SELECT id, sdk_session_id AS agentSessionId, updated_at AS updatedAt FROM sessions
     WHERE status <> 'deleted' AND (sdk_session_id IS NOT NULL OR ${idsOf('id', ID_STARTS)})`,
  )
  const imported = rows.flatMap((row) => {
    const [key] = KEY.exec(row.id) ?? []
    return key ? [[key, row] as const] : []
  })
  return {
    imported: new Map(imported),
    agentSessionIds: new Set(rows.flatMap(({ agentSessionId }) => agentSessionId ?? [])),
  }
}

/** Of the ids of imported sessions. */
export const ID_STARTS = AGENT_KINDS.map((agent) => keyOf(agent, ''))
