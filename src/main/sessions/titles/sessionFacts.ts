/*
 * Reads from one session row what titles and guesses need to know, and gathers the agent kind,
 * provider and model into the `SessionModel` that model requests take.
 */
import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { DbClient } from '../../localDb'
import type { SessionModel } from '../../providers'

export interface SessionFacts {
  readonly title: string
  readonly source: string
  readonly workingDir: string | null
  readonly remoteHostId: string | null
  readonly turnStartedAt: number | null
  readonly turnEndedAt: number | null
  readonly model: SessionModel
}

/**
 * The row as the query returns it, still flat. Its names have to match the aliases in the SQL,
 * which the compiler can't check.
 */
type Columns = Omit<SessionFacts, 'model'> & {
  readonly agentKind: StoredAgentKind
  readonly providerId: string | null
  readonly modelId: string | null
}

/** Nothing for a session that was deleted. */
export async function readSessionFacts(db: DbClient, sessionId: string): Promise<SessionFacts | undefined> {
  const row = await db.queryOne<Columns>(
    `SELECT title, source, working_dir AS workingDir, remote_host_id AS remoteHostId,
       active_turn_started_at AS turnStartedAt, last_turn_ended_at AS turnEndedAt,
       agent_kind AS agentKind, provider_id AS providerId, model AS modelId
     FROM sessions WHERE id = ? AND status <> 'deleted'`,
    [sessionId],
  )
  if (!row) return undefined
  // What isn't taken out here goes into the facts unchanged; a missing model becomes an empty
  // string.
  const { agentKind, providerId, modelId, ...facts } = row
  return { ...facts, model: { agentKind: fromStoredAgentKind(agentKind), providerId, model: modelId ?? '' } }
}
