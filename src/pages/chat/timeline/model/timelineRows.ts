import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { type ToolActivity, toolCallActivities } from './activities'
import { isTurnStart, type MessageItem, type TimelineItem, timelineItemStartMs } from './timelineItems'
import { isAskingTool, readToolCall, toolCallOf } from './toolCalls'

/** What the list shows: the items and, at the end, what the turn does or why it stopped. */
export type TimelineRow = ItemRow | OwnRow<'forked'> | OwnRow<'working'> | OwnRow<'background'> | OwnRow<'error'>

interface OwnRow<Type extends string> {
  readonly type: Type
  readonly key: string
}

interface ItemRow {
  readonly type: 'item'
  readonly key: string
  readonly item: TimelineItem
  /** The last answer of a finished turn, which its closing line follows. */
  readonly isFinal: boolean
  /** With the last thing of a finished turn: the client id of the message that began it. */
  readonly endedTurn: string | undefined
  /** With the last thing of a turn that was stopped, so that half an answer doesn't look like a whole one. */
  readonly isStopped: boolean
}

const FORKED = { type: 'forked', key: 'forked' } as const
const WORKING = { type: 'working', key: 'working' } as const
const BACKGROUND = { type: 'background', key: 'background' } as const
const ERROR = { type: 'error', key: 'error' } as const
const BETWEEN_TURNS = new Set(['agent_switch', 'compact_boundary'])
const known = new WeakMap<TimelineItem, ItemRow>()

export function timelineRows(
  items: readonly TimelineItem[],
  isRunning: boolean,
  hasError: boolean,
  hasBackgroundWork: boolean,
): readonly TimelineRow[] {
  const rows: TimelineRow[] = []
  let hasFinal = isRunning
  // The row of the failure that is shown below would say the same.
  let isToldBelow = hasError
  const endedTurns = turnsByLastItem(items, isRunning)
  const stopped = stoppedEnds(items, hasError)
  for (const item of items.toReversed()) {
    const role = item.type === 'message' ? item.message.role : ''
    if (beginsTurn(item)) hasFinal = isToldBelow = false
    if (role === 'error' && isToldBelow) continue
    const isFinal = role === 'assistant' && !hasFinal
    if (isFinal) hasFinal = true
    rows.push(rowOf(item, { isFinal, endedTurn: endedTurns.get(item), isStopped: stopped.has(item) }))
  }
  rows.reverse()
  if (isRunning) rows.push(WORKING)
  if (hasBackgroundWork) rows.push(BACKGROUND)
  if (hasError) rows.push(ERROR)
  return rows
}

const beginsTurn = (item: TimelineItem | undefined): item is MessageItem =>
  item?.type === 'message' && isTurnStart(item.message)

/** Marks where a session has left the one that it began as a copy of. */
export function withForkOrigin(rows: readonly TimelineRow[], forkedAt: string | undefined): readonly TimelineRow[] {
  if (!forkedAt) return rows
  const time = Date.parse(forkedAt)
  const first = rows.findIndex((row) => row.type === 'item' && (timelineItemStartMs(row.item) ?? 0) >= time)
  return first > 0 ? rows.toSpliced(first, 0, FORKED) : rows
}

function turnsByLastItem(items: readonly TimelineItem[], isRunning: boolean): ReadonlyMap<TimelineItem, string> {
  const turns = new Map<TimelineItem, string>()
  let last = isRunning ? undefined : items.at(-1)
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index]
    if (!beginsTurn(item)) continue
    if (last) turns.set(last, item.message.clientId)
    last = endBefore(items, index)
  }
  return turns
}

/** The last item of the turn before this message. That another agent or a new context goes on belongs to neither. */
function endBefore(items: readonly TimelineItem[], index: number): TimelineItem | undefined {
  const before = items[index - 1]
  const isBetween = before?.type === 'message' && BETWEEN_TURNS.has(before.message.role)
  return isBetween ? endBefore(items, index - 1) : before
}

/** The last item of each turn that was stopped. An error that stands there says the same. */
function stoppedEnds(items: readonly TimelineItem[], hasError: boolean): ReadonlySet<TimelineItem> {
  const ends = new Set<TimelineItem>()
  let end = items.at(-1)
  let isTold = hasError
  let isStopped = false
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index]
    if (!item) continue
    const role = item.type === 'message' ? item.message.role : ''
    if (role === 'error') isTold = true
    isStopped ||= bearsStop(item)
    if (!beginsTurn(item)) continue
    if (end && isStopped && !isTold) ends.add(end)
    end = endBefore(items, index)
    isTold = isStopped = false
  }
  return ends
}

/** The last word of a turn bears it, which can be the user's, or have been folded. */
function bearsStop(item: TimelineItem): boolean {
  if (item.type === 'message') return item.message.agentMeta?.turnStopped === true
  return item.type === 'work_group' && item.children.some(bearsStop)
}

function rowOf(item: TimelineItem, facts: Pick<ItemRow, 'isFinal' | 'endedTurn' | 'isStopped'>): ItemRow {
  const row = known.get(item)
  const isSame =
    row?.isFinal === facts.isFinal && row.endedTurn === facts.endedTurn && row.isStopped === facts.isStopped
  if (row && isSame) return row
  const made: ItemRow = { type: 'item', key: item.key, item, ...facts }
  known.set(item, made)
  return made
}

/** The last message of the user that begins above the first row in sight. */
export function previousUserMessage(
  rows: readonly TimelineRow[],
  firstShown: number,
): { readonly index: number; readonly preview: string } | undefined {
  for (let index = firstShown - 1; index >= 0; index--) {
    const row = rows[index]
    if (row?.type !== 'item' || row.item.type !== 'message') continue
    const { role, content, agentMeta } = row.item.message
    if (role === 'user' && isUsersOwn(agentMeta))
      return { index, preview: content.replace(/\s+/g, ' ').trim().slice(0, 120) }
  }
  return undefined
}

/** All that a row could show, as it is stored. */
export function wordsOf(row: TimelineRow): string {
  const read = (item: TimelineItem): readonly string[] => {
    if (item.type === 'message') return [item.message.content]
    const calls = item.type === 'tool_segment' ? item.toolCalls : item.type === 'agent_task' ? [item.toolCall] : []
    const own = calls.flatMap(({ message, result }) => [message.content, result?.content ?? ''])
    return 'children' in item ? [...own, ...item.children.flatMap(read)] : own
  }
  return row.type === 'item' ? read(row.item).join('\n\n') : ''
}

const heights = new WeakMap<SessionMessage, number>()

/** A guess for rows that were never on screen. The list asks for all of them whenever one row changes. */
export function estimateHeight(row: TimelineRow | undefined): number {
  if (row?.type !== 'item' || row.item.type !== 'message') return 34
  const { message } = row.item
  const height = heights.get(message) ?? heightOf(message)
  heights.set(message, height)
  return height
}

function heightOf({ content, role }: SessionMessage): number {
  if (role === 'thinking') return 34
  const lines = Math.ceil(content.length / 85) + (content.match(/\n/g)?.length ?? 0) * 0.6
  return role === 'user' ? 58 + Math.min(lines, 12) * 22 : 20 + lines * 23
}

/** The tool that runs now; nothing while the agent thinks or writes. */
export function runningActivity(messages: readonly SessionMessage[]): ToolActivity | undefined {
  const settled = new Set<string | undefined>()
  for (let index = messages.length - 1; index >= Math.max(0, messages.length - 60); index--) {
    const message = messages[index]
    if (!message || message.role === 'user' || message.isStreaming) return undefined
    if (message.role === 'tool_result') settled.add(message.toolUseId)
    if (message.role !== 'tool_use' || settled.has(readToolCall(message).toolUseId)) continue
    if (isAskingTool(readToolCall(message).toolName)) return undefined
    return toolCallActivities(toolCallOf(message, undefined), true)[0]
  }
  return undefined
}
