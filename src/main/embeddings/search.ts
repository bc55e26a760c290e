import { type DbClient, type MessageSearchRequest, sessionConditions } from '../localDb'
import { LEAST_LIKENESS, NEAREST, VEC_TABLE } from './limits'

/** A message that says something like it. */
export interface LikeHit {
  readonly id: string
  readonly sessionId: string
  readonly clientId: string
  readonly role: string
  readonly createdAt: number
  /** From 0 to 1. */
  readonly likeness: number
}

/** The most alike first, one of each session. */
export async function findLikeMessages(
  db: DbClient,
  vector: Float32Array,
  scope: Pick<
    MessageSearchRequest,
    'sessionStatuses' | 'sessionCondition' | 'workingDirs' | 'agentKind' | 'activeSinceMs'
  >,
  limit: number,
): Promise<readonly LikeHit[]> {
  const sessions = sessionConditions(scope)
  // Of vectors of length 1, the distance tells the angle.
  return db.query<LikeHit>(
    // Only of what is searched: the nearest of all could all lie elsewhere.
    `WITH searched AS MATERIALIZED (
       SELECT job.id FROM sessions JOIN messages ON session_id = sessions.id
         JOIN embedding_jobs AS job ON job.source = 'chat' AND job.source_id = messages.id
       WHERE rewind_at IS NULL AND messages.created_at > coalesce(sessions.cleared_at, -1) AND ${sessions.sql}
     ), near AS MATERIALIZED (
       SELECT rowid AS job_id, vec_distance_cosine(embedding, ?) AS distance FROM ${VEC_TABLE}
       WHERE embedding MATCH ? AND k = ${NEAREST} AND rowid IN (SELECT id FROM searched)
     )
     SELECT messages.id, session_id AS sessionId, client_id AS clientId, role, messages.created_at AS createdAt,
       max(1 - distance) AS likeness
     FROM near JOIN embedding_jobs AS job ON job.id = job_id
       JOIN messages ON messages.id = job.source_id
     WHERE distance <= ${1 - LEAST_LIKENESS}
     GROUP BY session_id ORDER BY likeness DESC LIMIT ${limit}`,
    [...sessions.params, vector, vector],
  )
}
