/*
 * Finds, in a single query, the listed active sessions that ended in an error. The inner select
 * picks a session's newest error that is not rewound, and NOT EXISTS drops the session if anything
 * not rewound follows it by time and then rowid.
 */
import type { ErrorTail } from '@marnu/maker-shared/channels'
import { type DbClient, runAsBackgroundDbWork } from '../../localDb'
import { IS_LISTED } from '../rows/isListed'

/** The sessions whose last message is an error that the user hasn't dismissed. */
export function listErrorTailPendingRows(db: DbClient): Promise<readonly ErrorTail[]> {
  // Content that isn't valid JSON makes the CASE yield NULL, and NULL IS NOT 1 holds, so such an
  // error counts as not dismissed.
  return runAsBackgroundDbWork(() =>
    db.query<ErrorTail>(
      `SELECT sessions.id AS sessionId, failure.client_id AS clientId
       FROM sessions JOIN messages AS failure ON failure.rowid = (
         SELECT rowid FROM messages
         WHERE session_id = sessions.id AND role = 'error' AND rewind_at IS NULL
         ORDER BY created_at DESC, rowid DESC LIMIT 1
       )
       WHERE status = 'active' AND ${IS_LISTED}
         AND failure.created_at > coalesce(cleared_at, -1)
         AND (CASE WHEN json_valid(failure.content) THEN failure.content ->> 'dismissed' END) IS NOT 1
         AND NOT EXISTS (
           SELECT 1 FROM messages AS later
           WHERE later.session_id = sessions.id AND later.rewind_at IS NULL
             AND (later.created_at, later.rowid) > (failure.created_at, failure.rowid)
         )`,
    ),
  )
}
