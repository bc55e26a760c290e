import { randomUUID } from 'node:crypto'
import { REVIEW_RUN_ROLE, type ReviewRunMeta, readReviewRunMeta, sessionChannels } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { type DbClient, repeatAfterLoss } from '../../localDb'

/** A review as its session shows it. */
export interface ReviewCard {
  readonly run: ReviewRunMeta
  /** The result, or what the reviewer's agent said of its failure. */
  readonly content: string
}

const clientIdOf = (runId: string) => `review-run:${runId}`

/**
 * Writes the card, or what has become of it. Doing it twice does no harm. False when the user has gone back to before
 * it, or the session is no more.
 */
export async function storeCard(owner: OwnerWork, { run, content }: ReviewCard): Promise<boolean> {
  const { runId, sourceSessionId: sessionId, startedAt: createdAt } = run
  const agentMeta = { reviewRun: run }
  const message = { clientId: clientIdOf(runId), role: REVIEW_RUN_ROLE, content }
  const id = randomUUID()
  const stored = await repeatAfterLoss(() =>
    owner.db.tx('message.store', {
      ...message,
      id,
      sessionId,
      agentMeta: JSON.stringify(agentMeta),
      createdAt,
    }),
  )
  if (!stored) return false
  owner.push(sessionChannels.localDb.messages.onCreated, {
    sessionId,
    message: { ...message, id: stored.id, createdAt: new Date(createdAt).toISOString(), agentMeta },
  })
  return true
}

export async function findCard(db: DbClient, sessionId: string, reviewerSessionId: string): Promise<ReviewCard | null> {
  const rows = await db.query<{ content: string; agentMeta: string | null }>(
    `SELECT content, agent_meta AS agentMeta FROM messages WHERE session_id = ? AND role = ?
     ORDER BY created_at DESC`,
    [sessionId, REVIEW_RUN_ROLE],
  )
  for (const { content, agentMeta } of rows) {
    const run = readReviewRunMeta(parseJsonRecord(agentMeta)?.reviewRun)
    if (run?.reviewerSessionId === reviewerSessionId) return { run, content }
  }
  return null
}
