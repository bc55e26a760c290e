/*
 * Counts, inside the database, how often a text occurs in the visible messages of one
 * conversation, and returns the ids and counts of those that contain it. The conversation is
 * either the session's own or that of one parent tool use.
 */
import type { FoundMessage } from '@marnu/maker-shared/channels'
import { SEARCHED_MESSAGE_ROLES } from '@marnu/maker-shared/messageRoles'
import { requireObject, requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import { IS_SPOKEN } from '../../localDb'
import { IS_OWN, PARENT, VISIBLE } from '../rows/messageQueries'

const MAX_QUERY_CHARS = 256
const MAX_MESSAGES = 10_000

/** Every message of a conversation that says the text, whether a page has loaded it or not. The newest, if there are too many. */
export async function findInConversation(
  owner: OwnerWork,
  sessionId: string,
  value: unknown,
): Promise<readonly FoundMessage[]> {
  const request = requireObject(value, 'request')
  const query = requireString(request.query, 'query').slice(0, MAX_QUERY_CHARS)
  // Null selects the session's own messages. The extra placeholder and its parameter depend on the
  // same test and must stay in step.
  const parent =
    request.parentToolUseId === undefined ? null : requireString(request.parentToolUseId, 'parentToolUseId')
  // Blanks alone find nothing; otherwise the text is searched with its blanks kept.
  if (!query.trim()) return []
  const found = await owner.db.query<FoundMessage>(
    `WITH said AS MATERIALIZED (
       SELECT client_id AS clientId, count_matches(role, content, ?) AS count, created_at, rowid AS place
       FROM messages
       WHERE session_id = ? AND role IN (SELECT value FROM json_each(?)) AND ${VISIBLE}
         AND ${IS_SPOKEN}
         AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
         AND ${parent === null ? IS_OWN : `${PARENT} = ?`}
     )
     SELECT clientId, count FROM said WHERE count > 0 ORDER BY created_at DESC, place DESC LIMIT ?`,
    [query, sessionId, JSON.stringify(SEARCHED_MESSAGE_ROLES), ...(parent === null ? [] : [parent]), MAX_MESSAGES],
  )
  // Sorted newest first so that LIMIT drops the oldest; callers get them oldest first.
  return found.toReversed()
}
