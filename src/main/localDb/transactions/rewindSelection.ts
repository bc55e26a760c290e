import { parseJsonRecord } from '@marnu/maker-shared/records'

export interface RewindRow<Id extends string | number = string> {
  readonly id: Id
  readonly client_id: string
  readonly created_at: number
  readonly agent_meta: string | null
}

export interface RewindTarget<Id extends string | number = string> {
  readonly targetCreatedAt: number
  readonly targetMessageId?: Id | null
  readonly targetClientId?: string | null
  /** The agent's own id of the target. With it, rows inside the agent's transcript go only with their parents. */
  readonly targetMessageUuid?: string | null
  readonly preserveMessageUuid?: string | null
}

/** The rows that a rewind hides: the target, what descends from it in the agent's transcript, and what came later. */
export function selectRewindMessageIds<Id extends string | number>(
  rows: readonly RewindRow<Id>[],
  target: RewindTarget<Id>,
): Id[] {
  const { targetClientId, targetMessageUuid, preserveMessageUuid, targetMessageId } = target
  const reached = new Set(targetMessageUuid ? [targetMessageUuid] : [])
  const chosen = new Set<Id>()
  const candidates = rows
    .map((row) => {
      const meta = parseJsonRecord(row.agent_meta)
      return { row, uuid: textOrNull(meta?.uuid), transcriptParent: textOrNull(meta?.transcriptParentUuid) }
    })
    .filter(({ uuid }) => !preserveMessageUuid || uuid !== preserveMessageUuid)

  const isLater = (row: RewindRow<Id>) =>
    row.created_at > target.targetCreatedAt ||
    (row.created_at === target.targetCreatedAt &&
      (targetMessageId === undefined || targetMessageId === null || row.id >= targetMessageId))

  // A row can stand before its parent, so a newly reached one asks for another pass.
  let grown = true
  while (grown) {
    grown = false
    for (const { row, uuid, transcriptParent } of candidates) {
      if (chosen.has(row.id)) continue
      const isTarget =
        (targetClientId && row.client_id === targetClientId) || (targetMessageUuid && uuid === targetMessageUuid)
      const descends = transcriptParent !== null && reached.has(transcriptParent)
      if (!isTarget && !descends && !(isLater(row) && !(targetMessageUuid && transcriptParent))) continue
      chosen.add(row.id)
      if (uuid && !reached.has(uuid)) {
        reached.add(uuid)
        grown = true
      }
    }
  }
  return [...chosen]
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value ? value : null
}
