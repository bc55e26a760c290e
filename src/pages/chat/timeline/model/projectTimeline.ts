/*
 * Turns the flat messages of a conversation into rows: messages, segments of neighbouring tool
 * calls, and subagents. A first pass collects results and images by tool use id, because they are
 * messages of their own that come apart from their call; a second pass builds the rows in order
 * and hands each call what belongs to it.
 */
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { isAgentTaskToolName } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import type { TimelineItem } from './timelineItems'
import { isAskingTool, readToolCall, type ToolCall, type ToolCallContent, toolCallOf } from './toolCalls'

/** Rows that tell the host something and the reader nothing. */
const SILENT_ROLES = new Set(['message_tombstone', 'lease', 'context_rebuild'])

/** The rows of a conversation before its work is grouped. */
export function projectTimeline(messages: readonly SessionMessage[]): readonly TimelineItem[] {
  const results = new Map<string, SessionMessage>()
  const images = new Map<string, SessionMessage[]>()
  const planFiles = planFilesOf(messages)
  for (const message of messages) {
    const { role, toolUseId } = message
    // A later result for the same call replaces an earlier one, while images add up.
    if (role === 'tool_result' && toolUseId) results.set(toolUseId, message)
    if (role === 'image' && toolUseId) append(images, toolUseId, message)
  }
  const callOf = (message: SessionMessage): ToolCall => {
    const { toolUseId = '' } = readToolCall(message)
    return toolCallOf(message, results.get(toolUseId), images.get(toolUseId))
  }
  const items: TimelineItem[] = []
  let segment: ToolCall[] = []
  // The key comes from the first call, so it stays the same while the segment grows. The row takes
  // over the array, which is why a new one is started instead of emptying it. Without calls
  // nothing is added.
  const closeSegment = () => {
    const [first] = segment
    if (first) items.push({ type: 'tool_segment', key: `seg-${first.message.clientId}`, toolCalls: segment })
    segment = []
  }
  for (const message of messages) {
    if (message.role === 'tool_use') {
      const { toolName } = readToolCall(message)
      // Skipped before any segment is closed, so the calls around a question or a plan file stay
      // together.
      if (isAskingTool(toolName) || isPlanFile(readToolCall(message), planFiles)) continue
      if (!isAgentTaskToolName(toolName)) {
        segment.push(callOf(message))
        continue
      }
      closeSegment()
      items.push({ type: 'agent_task', key: `task-${message.clientId}`, toolCall: callOf(message) })
    } else if (isShown(message)) {
      closeSegment()
      items.push({ type: 'message', key: message.clientId, message })
    }
  }
  // Calls at the end have no later row to close their segment.
  closeSegment()
  return items
}

/** The files that hold the plans which the agent has asked about: they stand in the conversation themselves. */
function planFilesOf(messages: readonly SessionMessage[]): ReadonlySet<string> {
  // Looks through the whole conversation, so a file written before its review is recognized too.
  const reviews = messages.filter(({ role }) => role === 'plan_review')
  return new Set(reviews.flatMap(({ content }) => textOf(parseJsonRecord(content)?.planFilePath) ?? []))
}

function isPlanFile({ descriptor }: ToolCallContent, planFiles: ReadonlySet<string>): boolean {
  // Reading a plan file stays a visible step; only other file actions on it are dropped.
  return descriptor.kind === 'file' && descriptor.action !== 'read' && planFiles.has(descriptor.filePath)
}

function isShown({ role, content, toolUseId }: SessionMessage): boolean {
  if (role === 'tool_result' || SILENT_ROLES.has(role)) return false
  // An image with a tool use id is shown with its call, one without is a row of its own.
  if (role === 'image') return !toolUseId
  // Blank text hides only answers and thoughts; other roles are shown even without content. A
  // hidden message doesn't split a segment either.
  return role === 'assistant' || role === 'thinking' ? content.trim() !== '' : true
}

function append<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const list = map.get(key)
  if (list) list.push(value)
  else map.set(key, [value])
}
