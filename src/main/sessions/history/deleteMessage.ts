import type { DeleteMessageResult, MessageAddress } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { leaveRecord } from './agentRecord'
import { tellGone } from './historyMessages'
import { findMessage, findNextTurn } from './historyPlaces'
import { readConversation, readRows } from './historyRows'
import type { HistoryChange } from './types'

/** No agent can take something out of the middle of its record: it begins a new one and is told what is left. */
export async function deleteMessage(
  owner: OwnerWork,
  { sessionId, clientId }: MessageAddress,
): Promise<HistoryChange<DeleteMessageResult>> {
  const conversation = await readConversation(owner, sessionId)
  const rows = await readRows(owner, sessionId)
  const place = findMessage(rows, clientId)
  const end = rows[place]?.role === 'user' ? findNextTurn(rows, place) : place + 1
  const gone = rows.slice(place, end).map((row) => row.clientId)
  const record = await leaveRecord(owner, sessionId, conversation, rows.at(-1)?.createdAt ?? 0)
  await hideMessages(owner, sessionId, gone).catch(async (error) => {
    await record.goOnWith(conversation.sdkSessionId)
    throw error
  })
  await tellGone(owner, sessionId, clientId, gone)
  return { result: { kind: 'done', clientIds: gone }, gone }
}

async function hideMessages({ db }: OwnerWork, sessionId: string, clientIds: readonly string[]): Promise<void> {
  // What lists show of the session is worked out again when one asks for it.
  const shown = 'list_preview = NULL, list_preview_role = NULL, list_message_count = NULL'
  await repeatAfterLoss(() => db.exec(`UPDATE sessions SET ${shown} WHERE id = ?`, [sessionId]))
  await repeatAfterLoss(() =>
    db.exec(
      `UPDATE messages SET rewind_at = ?
       WHERE session_id = ? AND rewind_at IS NULL AND client_id IN (SELECT value FROM json_each(?))`,
      [Date.now(), sessionId, JSON.stringify(clientIds)],
    ),
  )
}
