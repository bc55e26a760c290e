/*
 * Picks the user's messages out of history rows, loads what they say, and tells the windows which
 * messages have left. History rows carry ids and metadata but no text, so the text is read from
 * the database by client id when it is needed.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { OwnerWork } from '../../foundation/ownerWork'
import { selectMessages } from '../rows/messageQueries'
import { selectSession } from '../rows/sessionQueries'
import { toSessionMessage } from '../rows/storedMessage'
import type { HistoryRow } from './historyRows'

export const userMessages = (rows: readonly HistoryRow[]): readonly string[] =>
  rows.filter(({ role }) => role === 'user').map(({ clientId }) => clientId)

/** What the user wrote in these rows, without what the app said in their name. */
export async function readUserMessages(
  { db }: OwnerWork,
  sessionId: string,
  rows: readonly HistoryRow[],
): Promise<readonly SessionMessage[]> {
  const own = rows.filter(({ agentMeta }) => agentMeta.autoResume !== true)
  return (await selectMessages(db, sessionId, userMessages(own))).map(toSessionMessage)
}

/** Tells the windows that messages have left the conversation. */
export async function tellGone(
  owner: OwnerWork,
  sessionId: string,
  clientId: string,
  clientIds: readonly string[],
): Promise<void> {
  const { localDb } = sessionChannels
  owner.push(localDb.messages.onDeleted, { sessionId, clientId, clientIds })
  // Read anew so that the patch holds the preview, count and record as they are after the change,
  // which the caller must have stored by now. Without a session only the deletion is pushed.
  const session = await selectSession(owner.db, sessionId)
  if (!session) return
  const { sdkSessionId, preview, messageCount, updatedAt } = session
  owner.push(localDb.sessionsPush.onPatched, { sessionId, patch: { sdkSessionId, preview, messageCount, updatedAt } })
}
