import { randomUUID } from 'node:crypto'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { storeMessage } from '../persister/storeMessage'
import type { StoredConversation } from './historyRows'
import type { RecordCopy } from './types'

/** The agent's own record, while the rows that it belongs to change. */
export interface OpenRecord {
  /** The agent goes on with this record, or with none when nothing is left of the conversation. */
  goOnWith(sdkSessionId: string | null): Promise<void>
  /** Another agent had the conversation at its new end: a line says who goes on with it. */
  showSuccessor(clientIds: readonly string[]): Promise<void>
}

/** Of a row with the role "context_rebuild": the agent goes on without a record, and is told what stands above. */
export const lostRecordLine = (
  { agentKind, model, providerId }: Pick<StoredConversation, 'agentKind' | 'model' | 'providerId'>,
  clientId: string,
) => ({
  reason: 'native-session-recovery',
  sourceAgentKind: agentKind,
  sourceModel: model,
  sourceProviderId: providerId,
  handoff: null,
  consumed: false,
  // No record has this name: it counts as lost, and whoever goes on with a lost one is told everything.
  resumedSdkSessionId: clientId,
})

/**
 * Takes the session off its agent's record. Unless it gets one again, the agent begins a new one and is told before its
 * next input what stands in the conversation until this time. So it knows what is shown, wherever a crash comes in between.
 */
export async function leaveRecord(
  owner: OwnerWork,
  sessionId: string,
  { agentKind, sdkSessionId, model, providerId, clearedAt }: StoredConversation,
  createdAt: number,
): Promise<OpenRecord> {
  const { db } = owner
  const clientId = randomUUID()
  const line = lostRecordLine({ agentKind, model, providerId }, clientId)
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
    async showSuccessor(gone) {
      const left = await db.queryOne<{ agentKind: string | null }>(
        `SELECT iif(json_valid(content), content ->> 'fromAgentKind', NULL) AS agentKind FROM messages
         WHERE session_id = ? AND role = 'agent_switch' AND client_id IN (SELECT value FROM json_each(?))
         ORDER BY created_at, rowid LIMIT 1`,
        [sessionId, JSON.stringify(gone)],
      )
      if (!left?.agentKind || left.agentKind === agentKind) return
      const route = { toAgentKind: agentKind, toModel: model, toProviderId: providerId }
      const content = JSON.stringify({ ...line, ...route, fromAgentKind: left.agentKind })
      const own = [sessionId, clientId]
      await repeatAfterLoss(() =>
        db.exec("UPDATE messages SET role = 'agent_switch' WHERE session_id = ? AND client_id = ?", own),
      )
      await storeMessage(owner, { sessionId, clientId, role: 'agent_switch', content, createdAt })
    },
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
      // A list of its own has an index: else each row would be compared with each id.
      `WITH ids AS MATERIALIZED (SELECT key, value FROM json_each(?))
       UPDATE messages SET agent_meta = json_set(agent_meta, '$.uuid', ids.value)
       FROM ids
       WHERE session_id = ? AND rewind_at IS NULL AND iif(json_valid(agent_meta), agent_meta ->> 'uuid', NULL) = ids.key`,
      [JSON.stringify(Object.fromEntries(messageIds)), sessionId],
    ),
  )
}
