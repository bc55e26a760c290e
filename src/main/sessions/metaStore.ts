/*
 * Reads and writes the few columns of a session's row that the session host needs, and tells the
 * windows when the agent's conversation id changes. Both writing methods capture the owner once,
 * before they wait, and use it for the write and the push alike, so a patch goes to the owner
 * whose row was changed.
 */
import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionMetaStore } from '../engine'
import type { CaptureOwner } from '../foundation/ownerWork'
import { repeatAfterLoss } from '../localDb'

/** What the session host reads and keeps of a session's row: above all the agent's own id of the conversation. */
export function createMetaStore(captureOwner: CaptureOwner): SessionMetaStore {
  const { onPatched } = sessionChannels.localDb.sessionsPush
  return {
    async get(sessionId) {
      const row = await captureOwner().db.queryOne<{
        workDir: string | null
        agentKind: StoredAgentKind
        sdkSessionId: string | null
      }>(
        `SELECT working_dir AS workDir, agent_kind AS agentKind, sdk_session_id AS sdkSessionId
         FROM sessions WHERE id = ?`,
        [sessionId],
      )
      return row ? { ...row, workDir: row.workDir ?? '', agentKind: fromStoredAgentKind(row.agentKind) } : null
    },
    async update(sessionId, { sdkSessionId }) {
      const owner = captureOwner()
      // Setting the same id twice leaves the same row, so this write can be repeated.
      await repeatAfterLoss(() =>
        owner.db.exec('UPDATE sessions SET sdk_session_id = ? WHERE id = ?', [sdkSessionId, sessionId]),
      )
      owner.push(onPatched, { sessionId, patch: { sdkSessionId } })
    },
    async compareAndClearSdkSessionId(sessionId, sdkSessionId) {
      const owner = captureOwner()
      // Matches only while the row still holds the given id, so one stored meanwhile survives. A
      // repeat after a lost answer would find the id already cleared and return false.
      const { changes } = await owner.db.exec(
        'UPDATE sessions SET sdk_session_id = NULL WHERE id = ? AND sdk_session_id = ?',
        [sessionId, sdkSessionId],
      )
      if (changes) owner.push(onPatched, { sessionId, patch: { sdkSessionId: null } })
      return changes > 0
    },
  }
}
