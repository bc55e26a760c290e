import type { SessionEventPush, SubagentRunDetail } from '@marnu/maker-shared/channels'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { isRunningTask, parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { withTurn } from './inputs'
import { putMessage } from './messageList'
import { type SessionRecord, withState } from './record'
import { endTurn } from './sessionEvents'
import type { SessionState } from './types'

// What a subagent does has a record of its own, beside that of its session: nothing of it is kept until somebody looks, and
// the conversation stays as light as it is without.

/** The message with which a subagent was sent off. The host stores only those of the user as one. */
export const TASK_PROMPT_ROLE = 'task_prompt' satisfies MessageRole

/** The id under which the store knows the work of a subagent. */
export const subagentRecordId = (sessionId: string, toolUseId: string): string => `${sessionId}/${toolUseId}`

export interface RecordAddress {
  readonly sessionId: string
  /** The call that began the subagent; nothing for the session itself. */
  readonly parentToolUseId: string | undefined
}

export function addressOf(recordId: string): RecordAddress {
  const end = recordId.indexOf('/')
  if (end < 0) return { sessionId: recordId, parentToolUseId: undefined }
  return { sessionId: recordId.slice(0, end), parentToolUseId: recordId.slice(end + 1) }
}

/** Whose record an event changes. */
export function recordIdOfEvent({ sessionId, event }: SessionEventPush): string {
  const parent = event.agentMeta && parentToolUseIdOf(event.agentMeta)
  return parent ? subagentRecordId(sessionId, parent) : sessionId
}

export function recordIdOfMessage(sessionId: string, { parentToolUseId }: SessionMessage): string {
  return parentToolUseId ? subagentRecordId(sessionId, parentToolUseId) : sessionId
}

/** A subagent works as long as its task does. */
export function applyTask(record: SessionRecord, tasks: SessionState['tasks'], now: () => number): SessionRecord {
  const { parentToolUseId } = addressOf(record.state.sessionId)
  const task = Object.values(tasks).find((one) => one.parentToolUseId === parentToolUseId)
  const isRunning = task !== undefined && isRunningTask(task)
  if (record.turn.isRunning === isRunning) return record
  if (!isRunning) return endTurn(record)
  const startedAtMs = Date.parse(task.createdAt ?? '') || now()
  return withTurn({ ...record, turn: { isRunning, startedAtMs } })
}

/** What the subagent was told, and what it gave back where its own messages don't say it. */
export function applyRun(record: SessionRecord, run: SubagentRunDetail | null): SessionRecord {
  if (!run) return record
  const { messages } = record.state
  const [first] = messages
  // The agent may tell of its subagent a moment after that has begun.
  const startedAt = Math.min(run.startedAt, Date.parse(first?.createdAt ?? '') || run.startedAt)
  const prompt = { role: TASK_PROMPT_ROLE, content: run.prompt, createdAt: new Date(startedAt - 1).toISOString() }
  const endedAt = messages.at(-1)?.createdAt ?? new Date(run.updatedAt).toISOString()
  const report = { role: 'assistant', content: run.returnedResult, createdAt: endedAt }
  const hasSpoken = messages.some(({ role }) => role === 'assistant')
  const shown = [...(run.prompt ? [prompt] : []), ...(run.returnedResult && !hasSpoken ? [report] : [])]
  return withState(record, {
    messages: shown.reduce((list, one) => putMessage(list, { clientId: `${one.role}-${run.id}`, ...one }), messages),
  })
}
