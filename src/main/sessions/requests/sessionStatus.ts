import { sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { InputCoordinator, SessionHost } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import { type LeftoverDeps, removeLeftovers } from './deletedSession'
import { requireSession } from './sessionSettings'

export interface LiveSide {
  readonly host: SessionHost
  readonly coordinator: InputCoordinator
}

/** Archives, deletes or brings back. A deleted session stays deleted. */
export async function changeSessionStatus(
  owner: OwnerWork,
  live: LiveSide | undefined,
  sessionId: string,
  status: SessionStatus,
  leftovers: LeftoverDeps & {
    readonly onStatusChanged: (session: SessionRow) => void
    readonly empty: (owner: OwnerWork, session: SessionRow) => Promise<void>
  },
): Promise<SessionRow> {
  const condition = status === 'deleted' ? '' : "AND status <> 'deleted'"
  const { changes } = await owner.db.exec(`UPDATE sessions SET status = ? WHERE id = ? ${condition}`, [
    status,
    sessionId,
  ])
  const session = await requireSession(owner, sessionId)
  // Agents read it in these words, users by its code.
  if (!changes) throwIpcError('PRECONDITION_FAILED', '已删除的任务不能恢复或归档')
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { status } })
  // The session has its new status by now: what fails from here on is no reason for windows to take it back.
  const steps: readonly (() => Promise<unknown>)[] = [
    ...(status !== 'active' && live ? [() => endWork(live, sessionId)] : []),
    ...(status === 'deleted' ? [() => forgetDeleted(owner, live, session, leftovers)] : []),
  ]
  for (const step of steps) {
    await step().catch((error) =>
      leftovers.logger.warn('a session left something behind', { sessionId, status, error }),
    )
  }
  leftovers.onStatusChanged(session)
  if (status === 'deleted') {
    // Nobody waits for it. What fails is done by the next start.
    leftovers.empty(owner, session).catch((error) => {
      leftovers.logger.warn('a deleted session is not empty yet', { sessionId, error })
    })
  }
  return session
}

/** Nobody looks at it any more: its agent must not work on, and nothing that waits may start it again. */
async function endWork({ coordinator, host }: LiveSide, sessionId: string): Promise<void> {
  await coordinator.stop(sessionId)
  await host.closeSession(sessionId)
}

async function forgetDeleted({ db }: OwnerWork, live: LiveSide | undefined, session: SessionRow, deps: LeftoverDeps) {
  await live?.coordinator.whenStored(session.id).catch(() => {}) // it goes in any case
  await removeLeftovers(db, session, deps)
  await db.exec('DELETE FROM agent_input_queue_snapshots WHERE session_id = ?', [session.id])
}
