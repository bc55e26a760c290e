import { randomUUID } from 'node:crypto'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import type { StoredConversation } from './historyRows'
import type { RecordCopy } from './types'

/** The agent's own record, while the rows that it belongs to change. */
export interface OpenRecord {
  /** The agent goes on with this record, or with none when nothing is left of the conversation. */
  goOnWith(sdkSessionId: string | null): Promise<void>
}

/**
 * Takes the session off its agent's record. Unless it gets one again, the agent begins a new one and is told before its
 * next input what stands in the conversation until this time. So it knows what is shown, wherever a crash comes in between.
 */
export async function leaveRecord(
  { db }: OwnerWork,
  sessionId: string,
  { agentKind, sdkSessionId, model, providerId, clearedAt }: StoredConversation,
  createdAt: number,
): Promise<OpenRecord> {
  const clientId = randomUUID()
  const line = {
    reason: 'native-session-recovery',
    sourceAgentKind: agentKind,
    sourceModel: model,
    sourceProviderId: providerId,
    handoff: null,
    consumed: false,
    // No record has this name: it counts as lost, and whoever goes on with a lost one is told everything.
    resumedSdkSessionId: clientId,
  }
  await db.tx('context.rebuild', {
    sessionId,
    markerId: randomUUID(),
    markerClientId: clientId,
    markerContent: JSON.stringify(line),
    markerCreatedAt: createdAt,
    updatedAt: Date.now(),
    expectedClearedAt: clearedAt,
    replacementRoute: { expectedSdkSessionId: sdkSessionId },
  })
  return {
    async goOnWith(next) {
      await repeatAfterLoss(() => db.exec('UPDATE sessions SET sdk_session_id = ? WHERE id = ?', [next, sessionId]))
      await repeatAfterLoss(() =>
        db.exec('UPDATE messages SET rewind_at = ? WHERE session_id = ? AND client_id = ?', [
          Date.now(),
          sessionId,
          clientId,
        ]),
      )
    },
  }
}

/** Has the rows name the messages of the agent as its copied record does. */
export async function renameMessages({ db }: OwnerWork, sessionId: string, { messageIds }: RecordCopy): Promise<void> {
  if (!messageIds?.size) return
  await repeatAfterLoss(() =>
    db.exec(
      `UPDATE messages SET agent_meta = json_set(agent_meta, '$.uuid', ids.value)
       FROM json_each(?) AS ids
       WHERE session_id = ? AND rewind_at IS NULL AND iif(json_valid(agent_meta), agent_meta ->> 'uuid', NULL) = ids.key`,
      [JSON.stringify(Object.fromEntries(messageIds)), sessionId],
    ),
  )
}
