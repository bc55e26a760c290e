import { randomUUID } from 'node:crypto'
import { LEARN_RUN_ROLE, type LearnRun, readLearnRun, sessionChannels } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { type DbClient, repeatAfterLoss } from '../../localDb'

// A run lies in the message that shows it, its proposal included: both change in one step, and go with the session. The
// row of the session in which its agent works stands until the run has ended, so it tells what is still open.

export interface StoredRun {
  readonly run: LearnRun
  /** The proposal, as long as one waits for the user. */
  readonly content: string
}

const clientIdOf = (runId: string) => `learn-run:${runId}`

/** False when the user has gone back to before it, or the session is no more. */
export async function storeRun(owner: OwnerWork, { run, content }: StoredRun): Promise<boolean> {
  const { runId, originSessionId: sessionId, startedAt: createdAt } = run
  const agentMeta = { learnRun: run }
  const message = { clientId: clientIdOf(runId), role: LEARN_RUN_ROLE }
  const id = randomUUID()
  const stored = await repeatAfterLoss(() =>
    owner.db.tx('message.store', {
      ...{ ...message, id, sessionId, content, createdAt },
      agentMeta: JSON.stringify(agentMeta),
    }),
  )
  if (!stored) return false
  owner.push(sessionChannels.localDb.messages.onCreated, {
    sessionId,
    // Windows ask for the proposal when the user wants to see it.
    message: { ...message, id: stored.id, content: '', createdAt: new Date(createdAt).toISOString(), agentMeta },
  })
  return true
}

export async function findRun(db: DbClient, sessionId: string, runId: string): Promise<StoredRun | null> {
  const row = await db.queryOne<{ content: string; agentMeta: string | null }>(
    `SELECT content, agent_meta AS agentMeta FROM messages
     WHERE session_id = ? AND client_id = ? AND role = ? AND rewind_at IS NULL`,
    [sessionId, clientIdOf(runId), LEARN_RUN_ROLE],
  )
  const run = readLearnRun(parseJsonRecord(row?.agentMeta)?.learnRun)
  return row && run ? { run, content: row.content } : null
}

export interface OpenRun {
  /** The session in which the agent works. */
  readonly learnerId: string
  /** Nothing when the user has gone back to before it. */
  readonly stored: StoredRun | null
}

/** The runs that have not ended; of one session, or of all. */
export async function listOpenRuns(db: DbClient, originSessionId?: string): Promise<readonly OpenRun[]> {
  const rows = await db.query<{ learnerId: string; content: string | null; agentMeta: string | null }>(
    `SELECT sessions.id AS learnerId, content, agent_meta AS agentMeta
     FROM sessions LEFT JOIN messages ON session_id = parent_session_id AND role = ? AND rewind_at IS NULL
       AND json_valid(agent_meta) AND agent_meta ->> '$.learnRun.sessionId' = sessions.id
     WHERE source = 'learn' AND parent_session_id = coalesce(?, parent_session_id)`,
    [LEARN_RUN_ROLE, originSessionId ?? null],
  )
  return rows.map(({ learnerId, content, agentMeta }) => {
    const run = readLearnRun(parseJsonRecord(agentMeta)?.learnRun)
    return { learnerId, stored: run && { run, content: content ?? '' } }
  })
}

export async function hasOpenRuns({ db }: OwnerWork): Promise<boolean> {
  return (await db.queryOne("SELECT 1 FROM sessions WHERE source = 'learn' LIMIT 1")) !== undefined
}
