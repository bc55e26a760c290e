import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { OwnerWork } from '../../foundation/ownerWork'
import { type DbClient, repeatAfterLoss } from '../../localDb'
import type { ReviewerOptions } from './runReviewer'

// A reviewer has a session of its own that no list shows, and so has an agent that writes a skill or answers in the help.
// Its row stands from before the work begins until all of it is done, so it also tells the next start of the app what was
// broken off.

export interface OpenReview {
  readonly reviewerSessionId: string
  readonly sessionId: string
}

export async function addReviewerSession(
  db: DbClient,
  sessionId: string | null,
  options: ReviewerOptions,
  source: 'review' | 'learn' | 'help' = 'review',
): Promise<void> {
  const { id, agentKind, workingDir, model, providerId = null, effort, permissionMode, fastMode = false } = options
  const now = Date.now()
  await repeatAfterLoss(() =>
    db.exec(
      `INSERT OR IGNORE INTO sessions (id, title, source, parent_session_id, working_dir, agent_kind, model, provider_id,
         effort, permission_mode, fast_mode, created_at, updated_at)
       VALUES (?, '', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        id,
        source,
        sessionId,
        workingDir,
        toStoredAgentKind(agentKind),
        model,
        providerId,
        effort ?? '',
        permissionMode,
        Number(fastMode),
        now,
        now,
      ],
    ),
  )
}

/** Reviews that are not done, whoever runs them. */
export function listOpenReviews(db: DbClient): Promise<OpenReview[]> {
  return db.query<OpenReview>(
    "SELECT id AS reviewerSessionId, parent_session_id AS sessionId FROM sessions WHERE source = 'review'",
  )
}

/** Its card has the result. The session goes first: nothing is stored for one that doesn't exist. */
export async function removeReviewerSession(db: DbClient, reviewerSessionId: string): Promise<void> {
  await repeatAfterLoss(() =>
    db.exec("DELETE FROM sessions WHERE id = ? AND source IN ('review', 'learn', 'help')", [reviewerSessionId]),
  )
  await repeatAfterLoss(() => db.exec('DELETE FROM messages WHERE session_id = ?', [reviewerSessionId]))
}

export async function hasOpenReviews({ db }: OwnerWork): Promise<boolean> {
  return (await db.queryOne("SELECT 1 FROM sessions WHERE source = 'review' LIMIT 1")) !== undefined
}

/** What a crash has left of questions about the app. */
export async function removeLeftHelpSessions(db: DbClient): Promise<void> {
  const left = await db.query<{ readonly id: string }>("SELECT id FROM sessions WHERE source = 'help'")
  for (const { id } of left) await removeReviewerSession(db, id)
}
