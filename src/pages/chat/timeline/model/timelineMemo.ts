/*
 * Turns the messages of a view into timeline items and keeps the result of the last call in a
 * closure, so that unchanged rows stay the same objects. The same array with the same flag gives
 * back the stored items. When just one streaming message has grown, its item is swapped in place.
 * Anything else is projected and grouped afresh, and then each new top-level item that equals an
 * old one with its key gives way to the old one.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { groupTimelineWorkRuns } from './groupTimeline'
import { projectTimeline } from './projectTimeline'
import type { TimelineItem } from './timelineItems'

interface Memo {
  readonly messages: readonly SessionMessage[]
  readonly streaming: boolean
  readonly items: readonly TimelineItem[]
}

/**
 * The rows of one view. Rows that did not change keep their identity, and while a text only grows nothing but its row, and
 * the groups around it, is made anew.
 */
export function createTimelineMemo(): (
  messages: readonly SessionMessage[],
  streaming: boolean,
) => readonly TimelineItem[] {
  let last: Memo | undefined
  return (messages, streaming) => {
    if (last?.messages === messages && last.streaming === streaming) return last.items
    // The short way needs an unchanged streaming flag, because the grouping takes that flag as
    // input. An undefined from it leads on to the full projection.
    const items =
      (last?.streaming === streaming && withGrownText(last, messages)) ||
      stabilize(groupTimelineWorkRuns(projectTimeline(messages), streaming), last?.items ?? [])
    last = { messages, streaming, items }
    return items
  }
}

function withGrownText({ messages: before, items }: Memo, messages: readonly SessionMessage[]) {
  // The search runs from the end, where a streaming message usually stands. With [a, b, c] before
  // and [a, b, c2] now, place is 2. If no message differs it is -1, message is undefined and the
  // full projection runs.
  const place = messages.findLastIndex((message, index) => message !== before[index])
  const message = messages[place]
  const old = before[place]
  if (!message || !old || messages.length !== before.length || !isGrown(message, old)) return undefined
  // A second change further up, such as [a2, b, c2], rules the short way out: replacing c alone
  // would leave a stale row for a.
  if (messages.some((one, index) => index < place && one !== before[index])) return undefined
  return replaceMessage(items, old, message)
}

/** Nothing but the text differs, and that does not move a message that still streams into another group. */
function isGrown(message: SessionMessage, old: SessionMessage): boolean {
  return (
    message.isStreaming === true &&
    old.isStreaming === true &&
    message.clientId === old.clientId &&
    message.role === old.role &&
    message.createdAt === old.createdAt &&
    message.thinkingDurationMs === old.thinkingDurationMs
  )
}

/** Undefined when the message is not among the items. What streams stands near their end. */
function replaceMessage(
  items: readonly TimelineItem[],
  old: SessionMessage,
  message: SessionMessage,
): readonly TimelineItem[] | undefined {
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index]
    if (item?.type === 'message' && item.message === old) return items.with(index, { ...item, message })
    // A group that holds the message is copied as well, and so is each group around it. Siblings
    // keep their identity.
    const children = item && 'children' in item && replaceMessage(item.children, old, message)
    if (children) return items.with(index, { ...item, children })
  }
  return undefined
}

function stabilize(items: readonly TimelineItem[], before: readonly TimelineItem[]): readonly TimelineItem[] {
  // Matching by key lets a row be found again after others were put in before it.
  const known = new Map(before.map((item) => [item.key, item]))
  return items.map((item) => {
    const old = known.get(item.key)
    return old && isSameItem(item, old) ? old : item
  })
}

function isSameItem(a: TimelineItem, b: TimelineItem): boolean {
  if (a.type === 'message') return b.type === 'message' && a.message === b.message
  if (a.type === 'tool_segment') return b.type === 'tool_segment' && isSameList(a.toolCalls, b.toolCalls, Object.is)
  if (a.type === 'agent_task') return b.type === 'agent_task' && a.toolCall === b.toolCall
  // A group is kept or replaced as a whole: one changed child makes the group and all its children
  // new objects.
  return (
    b.type === 'work_group' &&
    a.isStreaming === b.isStreaming &&
    a.durationMs === b.durationMs &&
    a.startedAtMs === b.startedAtMs &&
    isSameList(a.children, b.children, isSameItem)
  )
}

export function isSameList<T>(a: readonly T[], b: readonly T[], isSame: (a: T, b: T) => boolean): boolean {
  return a.length === b.length && a.every((one, index) => isSame(one, b[index] as T))
}
