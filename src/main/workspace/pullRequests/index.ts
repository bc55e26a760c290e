import type { SessionPullRequest } from '@marnu/maker-shared/channels'
import { createId } from '@paralleldrive/cuid2'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import { type DbClient, runAsBackgroundDbWork } from '../../localDb'
import { extractPrRefs, type PullRequestRef } from './extractPrRefs'

export { extractPrRefs, type PullRequestRef } from './extractPrRefs'

export interface PullRequestRefsOptions {
  readonly captureOwner: CaptureOwner
  /** A session names a pull request that it had not named before. */
  readonly onRefsChanged: (sessionId: string, owner: OwnerWork) => void
}

/** Where people and agents name the pull requests that a session is about. */
const SCANNED_ROLES = ['user', 'assistant', 'tool_result']

interface Mention {
  readonly content: string
  readonly createdAt: number
}

/** Remembers the pull requests that the messages of a session name, also of sessions from elsewhere. */
export function createPullRequestRefs({ captureOwner, onRefsChanged }: PullRequestRefsOptions) {
  /** When the last turn began that was looked at, by session: what is older doesn't change any more. */
  const seenUntil = new Map<string, number>()

  return {
    /** What was said before the user cleared the session doesn't count. */
    async scan(sessionId: string): Promise<void> {
      const owner = captureOwner()
      const { db } = owner
      const from = seenUntil.get(sessionId) ?? 0
      const [mentions, lastTurn] = await runAsBackgroundDbWork(() =>
        Promise.all([
          db.query<Mention>(
            `SELECT content, messages.created_at AS createdAt FROM messages JOIN sessions ON sessions.id = session_id
             WHERE session_id = ? AND messages.created_at >= ? AND messages.created_at > coalesce(cleared_at, -1)
               AND rewind_at IS NULL AND role IN (SELECT value FROM json_each(?)) AND instr(content, '/pull/') > 0
             ORDER BY messages.created_at`,
            [sessionId, from, JSON.stringify(SCANNED_ROLES)],
          ),
          db.queryOne<{ createdAt: number | null }>(
            `SELECT max(created_at) AS createdAt FROM messages WHERE session_id = ? AND role = 'user'`,
            [sessionId],
          ),
        ]),
      )
      const isNew = await storeRefs(db, sessionId, mentions)
      seenUntil.set(sessionId, lastTurn?.createdAt ?? from)
      if (isNew) onRefsChanged(sessionId, owner)
    },

    /** Those of all sessions that are still there, the last named first. */
    list: (): Promise<readonly SessionPullRequest[]> =>
      captureOwner().db.query(
        `SELECT session_id AS sessionId, owner, repo, pr_number AS prNumber, url
         FROM session_pr_refs JOIN sessions ON sessions.id = session_id
         WHERE status <> 'deleted' AND last_seen_at > coalesce(cleared_at, -1) ORDER BY last_seen_at DESC`,
      ),
  }
}

/** Answers whether the session had not named one of them before. */
async function storeRefs(db: DbClient, sessionId: string, mentions: readonly Mention[]): Promise<boolean> {
  const found = new Map<string, PullRequestRef & { readonly first: number; readonly last: number }>()
  for (const { content, createdAt } of mentions) {
    for (const ref of extractPrRefs(content)) {
      found.set(ref.url, { ...ref, first: found.get(ref.url)?.first ?? createdAt, last: createdAt })
    }
  }
  if (found.size === 0) return false
  const known = await db.query<{ url: string }>('SELECT url FROM session_pr_refs WHERE session_id = ?', [sessionId])
  for (const { owner, repo, prNumber, url, first, last } of found.values()) {
    await db.exec(
      `INSERT INTO session_pr_refs (id, session_id, owner, repo, pr_number, url, first_seen_at, last_seen_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (session_id, owner, repo, pr_number) DO UPDATE SET
         first_seen_at = min(first_seen_at, excluded.first_seen_at),
         last_seen_at = max(last_seen_at, excluded.last_seen_at)`,
      [createId(), sessionId, owner, repo, prNumber, url, first, last],
    )
  }
  const knownUrls = new Set(known.map(({ url }) => url))
  return [...found.keys()].some((url) => !knownUrls.has(url))
}
