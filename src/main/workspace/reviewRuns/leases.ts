import { type ReviewRunOwner, readReviewRunOwner } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { createId } from '@paralleldrive/cuid2'
import { type DbClient, repeatAfterLoss } from '../../localDb'

/** The one row of a session that lets one review of it run at a time, whatever process runs it. */
const LEASE_CLIENT_ID = 'review-source-lease'

export interface ReviewSourceLease {
  readonly version: 1
  readonly runId: string
  readonly owner: ReviewRunOwner
}

/** False when another review of the session has it. */
export async function tryAcquireReviewSourceLease(
  db: DbClient,
  sessionId: string,
  { runId, owner }: Omit<ReviewSourceLease, 'version'>,
): Promise<boolean> {
  const reviewSourceLease: ReviewSourceLease = { version: 1, runId, owner }
  const { changes } = await db.tx('message.leaseMutate', {
    op: 'insert',
    sessionId,
    clientId: LEASE_CLIENT_ID,
    id: createId(),
    content: runId,
    agentMeta: JSON.stringify({ reviewSourceLease }),
    createdAt: Date.now(),
  })
  return changes === 1
}

/** Null also for one of which nobody can tell whose it is. */
export async function readPersistedReviewSourceLease(
  db: DbClient,
  sessionId: string,
): Promise<ReviewSourceLease | null> {
  const row = await db.queryOne<{ agentMeta: string | null }>(
    'SELECT agent_meta AS agentMeta FROM messages WHERE session_id = ? AND client_id = ?',
    [sessionId, LEASE_CLIENT_ID],
  )
  const lease = parseJsonRecord(row?.agentMeta)?.reviewSourceLease
  if (!isRecord(lease) || lease.version !== 1 || typeof lease.runId !== 'string' || !lease.runId) return null
  const owner = readReviewRunOwner(lease.owner)
  return owner && { version: 1, runId: lease.runId, owner }
}

/** Without a run: whosever it is. */
export async function releaseReviewSourceLease(db: DbClient, sessionId: string, runId?: string): Promise<void> {
  await repeatAfterLoss(() =>
    db.exec('DELETE FROM messages WHERE session_id = ? AND client_id = ? AND content = coalesce(?, content)', [
      sessionId,
      LEASE_CLIENT_ID,
      runId ?? null,
    ]),
  )
}
