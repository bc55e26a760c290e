import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { OwnerWork } from '../../foundation/ownerWork'
import { IS_LISTED } from '../../sessions'

/** What a plug-in hears of a session, before anything that happened in it. */
export interface WatchedSession {
  readonly agentKind: string
  readonly workdir: string
}

/**
 * Plug-ins see the sessions that the user finds in the lists. Those that work for another agent are its affair, until the
 * user opens one. Null: it isn't theirs to see, or gone.
 */
export async function findWatchedSession(
  { db }: OwnerWork,
  sessionId: string,
  { isOpened = false } = {},
): Promise<WatchedSession | null> {
  const row = await db.queryOne<{ readonly agentKind: StoredAgentKind; readonly workdir: string | null }>(
    `SELECT agent_kind AS agentKind, working_dir AS workdir FROM sessions
     WHERE id = ? AND status <> 'deleted' AND ${IS_LISTED} ${isOpened ? '' : "AND orca_role IS NOT 'worker'"}`,
    [sessionId],
  )
  return row ? { agentKind: fromStoredAgentKind(row.agentKind), workdir: row.workdir ?? '' } : null
}
