import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { UserWords } from '../agents/types'
import type { DbClient } from '../localDb'

interface StoredWords extends UserWords {
  readonly lastSaidAt: number
}

const MAX_MESSAGES = 40

/**
 * Only what the host stored as typed by the user counts. Nothing of it comes from files, pages, tools or the agent, whose
 * questions an answer may only repeat.
 */
export async function readUserWords(db: DbClient, sessionId: string): Promise<StoredWords> {
  const row = await db.queryOne<{ projection: string }>(
    `SELECT marnu_authority_projection_v1(
       coalesce(json_group_array(json_object(
         'sessionId', session_id, 'role', role, 'content', substr(content, 1, 4000), 'agentMeta', agent_meta,
         'createdAt', created_at)), '[]'), ?, NULL, NULL) AS projection
     FROM (SELECT * FROM (
       SELECT rowid AS place, session_id, role, content, agent_meta, created_at FROM messages
       WHERE session_id = ? AND role IN ('user', 'ask_user', 'plan_review') AND rewind_at IS NULL
       ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_MESSAGES}) ORDER BY created_at, place)`,
    [sessionId, sessionId],
  )
  const { sessionIntent, reviewUnverified, sessionAmbiguous, lastEventAt } = parseJsonRecord(row?.projection) ?? {}
  return {
    text: typeof sessionIntent === 'string' ? sessionIntent : '',
    isIncomplete: reviewUnverified !== false || sessionAmbiguous !== false,
    lastSaidAt: Number(lastEventAt) || 0,
  }
}
