import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { groupTimelineWorkRuns, isSealed } from './groupTimeline'
import type { TimelineItem } from './items'
import { projectTimeline } from './projectTimeline'

interface Memo {
  readonly messages: readonly SessionMessage[]
  readonly streaming: boolean
  readonly items: readonly TimelineItem[]
}

/**
 * The rows of one view. Rows that did not change keep their identity, and while only the last message grows nothing but
 * its row is made anew.
 */
export function createTimelineMemo(): (
  messages: readonly SessionMessage[],
  streaming: boolean,
) => readonly TimelineItem[] {
  let last: Memo | undefined
  return (messages, streaming) => {
    if (last?.messages === messages && last.streaming === streaming) return last.items
    const items =
      (last?.streaming === streaming && withGrownTail(last, messages)) ||
      stabilize(groupTimelineWorkRuns(projectTimeline(messages), streaming), last?.items ?? [])
    last = { messages, streaming, items }
    return items
  }
}

function withGrownTail({ messages: before, items }: Memo, messages: readonly SessionMessage[]) {
  const message = messages.at(-1)
  const old = before.at(-1)
  const row = items.at(-1)
  if (!message || !old || row?.type !== 'message' || row.message !== old) return undefined
  const isSameMessage = message.clientId === old.clientId && message.role === old.role
  if (!isSameMessage || messages.length !== before.length || isSealed(message) !== isSealed(old)) return undefined
  if (messages.some((one, index) => index < messages.length - 1 && one !== before[index])) return undefined
  return [...items.slice(0, -1), { ...row, message }]
}

function stabilize(items: readonly TimelineItem[], before: readonly TimelineItem[]): readonly TimelineItem[] {
  const known = new Map(before.map((item) => [item.key, item]))
  return items.map((item) => {
    const old = known.get(item.key)
    return old && isSameItem(item, old) ? old : item
  })
}

function isSameItem(a: TimelineItem, b: TimelineItem): boolean {
  if (a.type === 'message') return b.type === 'message' && a.message === b.message
  if (a.type === 'tool_segment') return b.type === 'tool_segment' && isSameList(a.toolCalls, b.toolCalls, Object.is)
  if (a.type === 'agent_task') {
    return b.type === 'agent_task' && a.toolCall === b.toolCall && isSameList(a.children, b.children, isSameItem)
  }
  return (
    b.type === 'work_group' &&
    a.isStreaming === b.isStreaming &&
    a.durationMs === b.durationMs &&
    a.startedAtMs === b.startedAtMs &&
    isSameList(a.children, b.children, isSameItem)
  )
}

function isSameList<T>(a: readonly T[], b: readonly T[], isSame: (a: T, b: T) => boolean): boolean {
  return a.length === b.length && a.every((one, index) => isSame(one, b[index] as T))
}
