import { createId } from '@paralleldrive/cuid2'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { DbClient } from '../../localDb'
import { extractPrRefs, type PullRequestRef } from './extractPrRefs'

export { extractPrRefs, type PullRequestRef } from './extractPrRefs'

interface Message {
  readonly role: string
  readonly content: string
  /** Milliseconds or the text of a date. */
  readonly createdAt: number | string
}

export interface PullRequestRefsOptions {
  /** The active owner's database. */
  readonly db: () => DbClient
  readonly logger: Logger
  readonly onRefsChanged?: (sessionId: string) => void
}

/** Where people and agents name the pull requests that a session is about. */
const SCANNED_ROLES = new Set(['user', 'assistant', 'tool_result'])

/** Remembers the pull requests that the messages of a session mention. Never fails its caller. */
export function createPullRequestRefs({ db: currentDb, logger, onRefsChanged }: PullRequestRefsOptions) {
  async function record(sessionId: string, messages: readonly Message[], seenAt: 'now' | 'then'): Promise<void> {
    const mentions = messages.flatMap(({ role, content, createdAt }) => {
      if (!SCANNED_ROLES.has(role) || !content.includes('/pull/')) return []
      const refs = extractPrRefs(content)
      return refs.length > 0 ? [{ refs, createdAt: new Date(createdAt).getTime() }] : []
    })
    if (mentions.length === 0) return
    const db = currentDb()
    const session = await db.queryOne<{ clearedAt: number | null }>(
      'SELECT cleared_at AS clearedAt FROM sessions WHERE id = ?',
      [sessionId],
    )
    const clearedAt = session?.clearedAt ?? Number.NEGATIVE_INFINITY
    const counted = mentions.filter(({ createdAt }) => !(createdAt <= clearedAt))
    for (const { refs, createdAt } of counted) {
      const isKnownTime = seenAt === 'then' && Number.isFinite(createdAt)
      await upsertPrRefs(db, sessionId, refs, isKnownTime ? createdAt : Date.now())
    }
    if (counted.length > 0) onRefsChanged?.(sessionId)
  }

  return {
    recordPrRefsForMessage: ({ sessionId, ...message }: Message & { readonly sessionId: string }) =>
      record(sessionId, [message], 'now').catch((error) => {
        logger.warn('record pr refs failed', { sessionId, error: errorText(error) })
      }),
    recordPrRefsForImportedMessages: (sessionId: string, messages: readonly Message[]) =>
      record(sessionId, messages, 'then').catch((error) => {
        logger.warn('record imported pr refs failed', { sessionId, error: errorText(error) })
      }),
  }
}

/** An authoritative time says when the reference was last seen, even when that was earlier than was thought. */
export async function upsertPrRefs(
  db: DbClient,
  sessionId: string,
  refs: readonly PullRequestRef[],
  seenAt = Date.now(),
  { authoritative = false } = {},
): Promise<void> {
  for (const { owner, repo, prNumber, url } of refs) {
    await db.exec(
      `INSERT INTO session_pr_refs (id, session_id, owner, repo, pr_number, url, first_seen_at, last_seen_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (session_id, owner, repo, pr_number) DO UPDATE SET
         first_seen_at = min(first_seen_at, excluded.first_seen_at),
         last_seen_at = ${authoritative ? 'excluded.last_seen_at' : 'max(last_seen_at, excluded.last_seen_at)'}`,
      [createId(), sessionId, owner, repo, prNumber, url, seenAt, seenAt],
    )
  }
}
