import type { OwnerWork } from '../../foundation/ownerWork'
import { findAdoptedConversation, forgetAdoptedConversation, repeatAfterLoss } from '../../localDb'
import { leaveRecord, renameMessages } from './agentRecord'
import { copyRecord, discardCopy } from './copyRecord'
import { readConversation, readRows } from './historyRows'
import type { HistoryDeps } from './types'

/**
 * The session was adopted, and the owner from whom it came goes on with the same conversation of the agent. This one goes on
 * in a copy that ends where its own messages do, so that neither hears what the other one says.
 */
export async function leaveAdoptedConversation(
  { host, logger }: Pick<HistoryDeps, 'host' | 'logger'>,
  owner: OwnerWork,
  sessionId: string,
  /** The input that is on its way to the agent. Its row is there already. */
  nextClientId?: string,
): Promise<void> {
  const adopted = await findAdoptedConversation(owner.db, sessionId)
  if (adopted === undefined) return
  const conversation = await readConversation(owner, sessionId)
  // A rewind, say, has given it one of its own already.
  if (adopted && conversation.sdkSessionId === adopted) {
    await host.closeSession(sessionId)
    const rows = await readRows(owner, sessionId)
    const next = rows.findIndex(({ clientId }) => clientId === nextClientId)
    const place = next < 0 ? rows.length : next
    const copy = await copyRecord({ host, logger }, conversation, rows, place)
    try {
      const until = next < 0 ? rows.at(-1)?.createdAt : (rows[next]?.createdAt ?? 1) - 1
      const record = await leaveRecord(owner, sessionId, conversation, until ?? 0)
      // An agent that has no copy is told what stands there.
      if (copy) {
        await record.goOnWith(copy.sdkSessionId)
        await renameMessages(owner, sessionId, copy)
      }
    } catch (error) {
      await discardCopy(copy, logger)
      throw error
    }
  }
  // Nor does it return to what an earlier agent has left there.
  await repeatAfterLoss(() =>
    owner.db.exec(
      `UPDATE messages SET content = json_set(content, '$.fromSdkSessionId', NULL)
       WHERE session_id = ? AND role = 'agent_switch' AND iif(json_valid(content), content ->> 'fromSdkSessionId', NULL) IS NOT NULL`,
      [sessionId],
    ),
  )
  await repeatAfterLoss(() => forgetAdoptedConversation(owner.db, sessionId))
}
