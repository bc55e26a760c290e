import type { ArchiveAge } from '@marnu/maker-shared/channels'

/**
 * What holds of the rows of `sessions` that may go: deleted ones of which something is left, archived ones that nobody
 * has used for long, and active ones, too, when the user wants that. One that is pinned, waits to do something or goes
 * on by a schedule is in use.
 */
export function oldTaskCondition({ usedBefore, withActive }: { usedBefore: number; withActive: boolean }) {
  const rests = `max(updated_at, coalesce(user_send_at, 0), coalesce(last_turn_ended_at, 0)) < ?
    AND NOT EXISTS (SELECT 1 FROM schedules WHERE target_session_id = sessions.id)`
  const isForgotten = `pinned_at IS NULL AND hidden_at IS NULL
    AND NOT EXISTS (SELECT 1 FROM agent_input_queue_snapshots AS waiting WHERE waiting.session_id = sessions.id)`
  return {
    sql: `CASE status
      WHEN 'deleted' THEN EXISTS (SELECT 1 FROM messages WHERE session_id = sessions.id)
      WHEN 'archived' THEN ${rests}
      ELSE ? AND ${rests} AND ${isForgotten} END`,
    params: [usedBefore, Number(withActive), usedBefore] as const,
  }
}

export function monthsAgo(months: ArchiveAge, now: number): number {
  const date = new Date(now)
  const day = date.getDate()
  date.setMonth(date.getMonth() - months)
  // The 31st of a shorter month would be one of the next.
  if (date.getDate() !== day) date.setDate(0)
  return date.getTime()
}
