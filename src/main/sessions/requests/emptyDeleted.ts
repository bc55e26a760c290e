import { setTimeout as delay } from 'node:timers/promises'
import { type AgentKind, fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { repeatAfterLoss, runAsBackgroundDbWork } from '../../localDb'
import { parseAgentSwitchBoundary } from '../agentSwitch/boundary'

/** What an agent calls its own record of a session. */
export interface AgentRecord {
  readonly agentKind: AgentKind
  readonly sdkSessionId: string
}

/** Resolves when the agents have removed what they keep of the session. */
export type ForgetRecords = (sessionId: string, records: readonly AgentRecord[]) => Promise<unknown>

/** Each deletion tells several subsystems, some of which start a program. */
const PAUSE_MS = 10

/** Takes out of the database, and has the agents forget, what was said in sessions that are deleted. */
export function createEmptying(forgetRecords: ForgetRecords, logger: Logger) {
  const inOrder = createWorkQueue()

  async function findRecords({ db }: OwnerWork, { id, agentKind, sdkSessionId }: SessionRow) {
    const lines = await db.query<{ content: string }>(
      "SELECT content FROM messages WHERE session_id = ? AND role = 'agent_switch'",
      [id],
    )
    const records = lines.flatMap(({ content }): AgentRecord[] => {
      const { fromAgentKind, fromSdkSessionId } = parseAgentSwitchBoundary(content) ?? {}
      return fromAgentKind && fromSdkSessionId ? [{ agentKind: fromAgentKind, sdkSessionId: fromSdkSessionId }] : []
    })
    if (sdkSessionId) records.push({ agentKind: fromStoredAgentKind(agentKind), sdkSessionId })
    return records
  }

  return (owner: OwnerWork, session: SessionRow): Promise<void> =>
    runAsBackgroundDbWork(async () => {
      const { id: sessionId } = session
      // Side by side: the agents look once for all that are deleted together.
      const isForgotten = await forgetRecords(sessionId, await findRecords(owner, session)).then(
        () => true,
        (error) => {
          logger.warn('an agent keeps parts of a deleted session', { sessionId, error })
          return false
        },
      )
      const empty = () => owner.db.tx('session.emptyDeleted', { sessionId, clearedAt: Date.now(), isForgotten })
      await inOrder(async () => {
        while (!(await repeatAfterLoss(empty)).isEmpty);
      })
    })
}

/** Deletes once more what an earlier run of the app has not finished with. */
export async function finishDeletions({ db }: OwnerWork, deleteSession: (id: string) => Promise<unknown>) {
  const left = await db.query<{ id: string }>(
    "SELECT id FROM sessions WHERE status = 'deleted' AND coalesce(cleared_at, -1) < updated_at",
  )
  for (const { id } of left) {
    await deleteSession(id)
    await delay(PAUSE_MS)
  }
}
