import fs from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { reviewFollowUpId } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { type ReviewCard, storeCard } from './cards'
import { followUpInput } from './followUp'
import { releaseReviewSourceLease } from './leases'
import { MAX_RETRY_MS, RETRY_MS } from './limits'
import { removeReviewerSession } from './reviewerRows'
import type { ReviewRunsOptions } from './types'

export interface EndedReview extends ReviewCard {
  readonly reviewerSessionId: string
  /** Where its copies lie. */
  readonly folder: string
}

interface SettleDeps extends Pick<ReviewRunsOptions, 'coordinator' | 'records' | 'text'> {
  readonly log: Logger
  /** Aborted when the app ends. */
  readonly signal: AbortSignal
}

/**
 * Tells how a review ended, hands its result to the working agent, and then lets go of all that belonged to it. Each
 * step is tried until it works, and doing one again does no harm: so the next start of the app can go on from anywhere.
 */
export async function settleReview(owner: OwnerWork, review: EndedReview, deps: SettleDeps): Promise<void> {
  const { run, content, reviewerSessionId, folder } = review
  const { runId, sourceSessionId: sessionId, status } = run
  const until = <T>(what: string, step: () => Promise<T>) => untilDone(owner, deps, { what, sessionId, runId }, step)
  const stands = await until('the card was not stored', () => storeCard(owner, review))
  if (stands && status === 'completed') {
    await until('the result was not handed over', () =>
      forwardResultToSource(owner, { sessionId, runId, reviewerSessionId, result: content }, deps),
    )
  }
  await until('the copies were not removed', () => fs.rm(folder, { recursive: true, force: true }))
  await until('the lease was not released', () => releaseReviewSourceLease(owner.db, sessionId, runId))
  await until('the reviewer was not removed', () => removeReviewerSession(owner.db, reviewerSessionId))
}

interface Result {
  readonly sessionId: string
  readonly runId: string
  readonly reviewerSessionId: string
  readonly result: string
}

/** Once: the input's id belongs to the review. */
async function forwardResultToSource(
  { db }: OwnerWork,
  { sessionId, ...review }: Result,
  { coordinator, records, text }: SettleDeps,
): Promise<void> {
  const clientId = reviewFollowUpId(review.runId)
  await coordinator.ensureQueueRestored(sessionId)
  const { activeClientId, pendingQueue } = coordinator.getProjection(sessionId)
  const isInLine = activeClientId === clientId || pendingQueue.some((input) => input.clientId === clientId)
  if (!isInLine) {
    const row = await db.queryOne('SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?', [
      sessionId,
      clientId,
    ])
    const source = row ? null : await records.readCreateOptions(sessionId)
    // It is done, or the session is no more.
    if (!source) return
    const { id: _, title: __, remoteHostId: ___, ...createOpts } = source
    coordinator.enqueue(sessionId, followUpInput({ ...review, label: text('review.followUp') }, createOpts))
  }
  await coordinator.whenStored(sessionId)
}

async function untilDone<T>(
  owner: OwnerWork,
  { log, signal }: SettleDeps,
  { what, ...about }: { readonly what: string; readonly sessionId: string; readonly runId: string },
  step: () => Promise<T>,
): Promise<T> {
  for (let delay = RETRY_MS; ; delay = Math.min(delay * 2, MAX_RETRY_MS)) {
    signal.throwIfAborted()
    try {
      return await step()
    } catch (error) {
      if (!owner.isCurrent()) throw error
      log.warn(`review: ${what}; trying again`, { ...about, error })
    }
    await wait(delay, undefined, { signal, ref: false })
  }
}
