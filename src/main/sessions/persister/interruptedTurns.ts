import { sessionChannels } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { DbClient } from '../../localDb'
import type { InterruptedTurn, TurnOnHost } from '../types'
import type { CallOutcome } from './openCalls'
import { turnErrorContent } from './turnErrorContent'

/** Pages have a text of their own for the reason. */
const INTERRUPTED_TURN = turnErrorContent({
  message: 'The app was closed before this turn had finished.',
  reason: 'app-exit',
})

/** Ends what an earlier run of the app left open, with a line in each transcript. */
export async function reportInterruptedTurns(
  { db, push }: OwnerWork,
  startedBefore: number,
  /** Of a session on a host: there a turn goes on without the app, unless the host says otherwise. */
  sessionId?: string,
): Promise<readonly InterruptedTurn[]> {
  // First, while the database still tells which turns were cut off.
  await markOpenCalls(db, startedBefore, sessionId ?? null)
  const args = { startedBefore, content: INTERRUPTED_TURN, ...(sessionId && { sessionId }) }
  const ended = await db.tx('session.reportInterrupted', args)
  const { onPatched } = sessionChannels.localDb.sessionsPush
  for (const { sessionId, at } of ended) {
    push(onPatched, { sessionId, patch: { turnEndedAt: new Date(at).toISOString() } })
  }
  return ended.map(({ sessionId, startedAt }) => ({ sessionId, startedAt }))
}

/** The turns that an earlier run of the app has left to hosts. */
export async function listTurnsOnHosts({ db }: OwnerWork, startedBefore: number): Promise<readonly TurnOnHost[]> {
  return db.query<TurnOnHost>(
    `SELECT id AS sessionId, remote_host_id AS hostId FROM sessions
     WHERE remote_host_id IS NOT NULL AND status <> 'deleted'
       AND active_turn_started_at > coalesce(last_turn_ended_at, 0) AND active_turn_started_at < ?`,
    [startedBefore],
  )
}

/** A call without a result reads as done, unless it says that it never ran or did not come to its end. */
async function markOpenCalls(db: DbClient, startedBefore: number, only: string | null): Promise<void> {
  const outcome = (callOutcome: CallOutcome) => JSON.stringify({ callOutcome, awaitsPermission: null })
  await db.exec(
    `UPDATE messages SET agent_meta = json_patch(
       iif(json_valid(agent_meta), agent_meta, '{}'),
       iif(json_valid(agent_meta) AND agent_meta ->> 'awaitsPermission', ?, ?)
     )
     -- The few sessions first: else SQLite goes through all messages there are.
     WHERE rowid IN (
       SELECT call.rowid FROM sessions CROSS JOIN messages AS call
       WHERE call.session_id = sessions.id AND active_turn_started_at > coalesce(last_turn_ended_at, 0)
         AND iif(? IS NULL, remote_host_id IS NULL, sessions.id = ?)
         AND active_turn_started_at < ? AND call.created_at >= active_turn_started_at
         AND call.role = 'tool_use' AND call.rewind_at IS NULL
         AND (NOT json_valid(call.agent_meta) OR call.agent_meta ->> 'runtimeActivity' IS NULL)
         AND NOT EXISTS (
           SELECT 1 FROM messages AS result
           WHERE result.session_id = call.session_id AND result.created_at >= call.created_at
             AND result.role = 'tool_result' AND result.tool_use_id = call.tool_use_id
         )
     )`,
    [outcome('not-run'), outcome('cut-off'), only, only, startedBefore],
  )
}
