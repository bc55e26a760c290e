import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { maxTimestamp, parseTimestampMs } from '@marnu/maker-shared/workRuns'
import type { ToolCall } from './toolCalls'

/** One row of the conversation. Keys stay while a turn streams. */
export type TimelineItem = MessageItem | ToolSegmentItem | AgentTaskItem | WorkGroupItem

export interface MessageItem {
  readonly type: 'message'
  readonly key: string
  readonly message: SessionMessage
}

/** Tool calls in a row. */
interface ToolSegmentItem {
  readonly type: 'tool_segment'
  readonly key: string
  readonly toolCalls: readonly ToolCall[]
}

/** A subagent. What it does is a conversation of its own. */
export interface AgentTaskItem {
  readonly type: 'agent_task'
  readonly key: string
  readonly toolCall: ToolCall
}

export interface WorkGroupItem {
  readonly type: 'work_group'
  readonly key: string
  readonly children: readonly TimelineItem[]
  readonly durationMs?: number
  readonly isStreaming: boolean
  readonly startedAtMs?: number
}

/** What the agent reads while it works belongs to the turn that it joins. */
export const isTurnStart = ({ role, agentMeta }: SessionMessage): boolean =>
  role === 'user' && agentMeta?.delivery !== 'steer'

export function timelineItemStartMs(item: TimelineItem): number | null {
  switch (item.type) {
    case 'message':
      return parseTimestampMs(item.message.createdAt)
    case 'tool_segment':
      return parseTimestampMs(item.toolCalls[0]?.message.createdAt)
    case 'agent_task':
      return parseTimestampMs(item.toolCall.message.createdAt)
    case 'work_group':
      return item.children.reduce<number | null>((found, child) => found ?? timelineItemStartMs(child), null)
  }
}

export function timelineItemEndMs(item: TimelineItem): number | null {
  switch (item.type) {
    case 'message': {
      const start = timelineItemStartMs(item)
      const { thinkingFinishedAtMs, thinkingDurationMs = 0 } = item.message
      return thinkingFinishedAtMs ?? (start === null ? null : start + Math.max(0, thinkingDurationMs))
    }
    case 'tool_segment':
      return item.toolCalls.reduce<number | null>((end, call) => maxTimestamp(end, callEnd(call)), null)
    case 'agent_task':
      return callEnd(item.toolCall)
    case 'work_group':
      return item.children.reduce<number | null>((end, child) => maxTimestamp(end, timelineItemEndMs(child)), null)
  }
}

function callEnd({ message, result }: ToolCall): number | null {
  return maxTimestamp(parseTimestampMs(message.createdAt), parseTimestampMs(result?.createdAt))
}

/** Whether a message stands in this item, or was folded into it. */
export function containsMessage(item: TimelineItem, clientId: string): boolean {
  if (item.type === 'message') return item.message.clientId === clientId
  if (item.type === 'tool_segment') return item.toolCalls.some(({ message }) => message.clientId === clientId)
  if (item.type === 'agent_task') return item.toolCall.message.clientId === clientId
  return item.children.some((child) => containsMessage(child, clientId))
}

/** The client id that an item's key is made of. */
export function itemId(item: TimelineItem): string {
  return item.type === 'message' ? item.message.clientId : item.key.replace(/^(work-summary|work|seg|task)-/, '')
}
