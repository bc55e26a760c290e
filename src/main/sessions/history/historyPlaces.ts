import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { type HistoryRow, isSpoken } from './historyRows'

type Rows = readonly HistoryRow[]

export function findMessage(rows: Rows, clientId: string): number {
  const index = rows.findIndex((row) => row.clientId === clientId)
  return index < 0 ? throwIpcError('NOT_FOUND', 'This message is no longer part of the conversation.') : index
}

/** Where the turn begins that the row belongs to. What the user said while the agent worked began none. */
export function findTurnStart(rows: Rows, index: number): number {
  return Math.max(0, rows.slice(0, index + 1).findLastIndex(beginsTurn))
}

export function findNextTurn(rows: Rows, index: number): number {
  const next = rows.findIndex((row, at) => at > index && beginsTurn(row))
  return next < 0 ? rows.length : next
}

const beginsTurn = ({ role, agentMeta }: HistoryRow) =>
  role === 'user' && agentMeta.delivery !== 'steer' && agentMeta.autoResume !== true

/**
 * The agent's own id of the last thing before the place, so that a copy of its record can end there. Undefined when the
 * copy would hold something else than these rows: a turn that was broken off, or the words of another agent.
 */
export function findLastKnownId(rows: Rows, place: number): string | undefined {
  if (rows.slice(place).some(leavesRecord)) return undefined
  const last = rows
    .slice(0, place)
    .findLast((row) => leavesRecord(row) || (isSpoken(row) && !parentToolUseIdOf(row.agentMeta)))
  return last && last.role !== 'user' && !leavesRecord(last) ? textOf(last.agentMeta.uuid) : undefined
}

/** From here on the agent has another record of the conversation than before. */
const leavesRecord = ({ role, isClear }: HistoryRow) => isClear || role === 'agent_switch' || role === 'context_rebuild'
