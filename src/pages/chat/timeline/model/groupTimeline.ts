/*
 * Tells the shared grouping how to read timeline items, and builds the groups it asks for. The
 * predicates mark where a turn begins, what counts as work and what is an answer; the two creators
 * turn a run of items into one group with its start and duration. A finished turn becomes a
 * summary group that holds smaller groups, parted by what the agent said in between.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { normalizeAgentTaskTerminalStatus } from '@marnu/maker-shared/subagents'
import { normalizeTurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import { groupWorkRuns, isDeliveryProseText, maxTimestamp, type WorkRunConfig } from '@marnu/maker-shared/workRuns'
import { TASK_PROMPT_ROLE } from '../../../stores/sessions/subagents'
import {
  type AgentTaskItem,
  isTurnStart,
  itemId,
  type TimelineItem,
  timelineItemEndMs,
  timelineItemStartMs,
  type WorkGroupItem,
} from './timelineItems'
import { isLaunchReceipt } from './toolCalls'

/** Folds the agent's work into groups; `streaming` while the last turn runs. */
export function groupTimelineWorkRuns(items: readonly TimelineItem[], streaming: boolean): readonly TimelineItem[] {
  return groupWorkRuns(items, streaming, config)
}

const config: WorkRunConfig<TimelineItem> = {
  isUserBoundary: (item) =>
    (item.type === 'message' && isTurnStart(item.message)) ||
    // What a subagent was told once more.
    isRole(item, TASK_PROMPT_ROLE),
  // Such a message has the user's role, but its metadata marks it as a continuation.
  isContinuationBoundary: (item) => isRole(item, 'user') && isContinuationMessage(item.message),
  isAnswer,
  isSealedAnswer: (item) => isRole(item, 'assistant') && isSealed(item.message),
  isCompactBoundary: (item) => isRole(item, 'compact_boundary'),
  isActivity,
  // A subagent that still runs is not put away. Of the agent's texts, only those qualify that
  // neither ended a turn nor count as delivery prose.
  isArchivable: (item) =>
    item.type === 'agent_task'
      ? !isRunningTimelineAgentTask(item)
      : isActivity(item) ||
        // An answer stays, also when the agent went on by itself after it.
        (isRole(item, 'assistant') && !isSealed(item.message) && !isDeliveryProseText(item.message.content)),
  startTimestamp: timelineItemStartMs,
  endTimestamp: timelineItemEndMs,
  boundaryTimestamp: timelineItemEndMs,
  userBoundaryEnd: (item, lastEnd) => timelineItemEndMs(item) ?? lastEnd,
  createGroup: createTimelineWorkGroup,
  createCompletedGroup: createCompletedTimelineWorkGroup,
}

function createTimelineWorkGroup(
  children: readonly TimelineItem[],
  following: TimelineItem | undefined,
  streaming = false,
  floor: number | null = null,
  most = turnDuration(following),
): WorkGroupItem {
  // The work starts with its first item that is not plain text. The first child stands in when
  // there is none.
  const first = children.find((child) => child.type !== 'message' || child.message.role === 'thinking') ?? children[0]
  const ownStart = first ? timelineItemStartMs(first) : null
  // The floor counts the wait before the first item too, but is ignored when it lies after that
  // item's own start.
  const start = floor !== null && (ownStart === null || floor <= ownStart) ? floor : ownStart
  // Work lasts until the message behind it begins; without one, until the latest end among the
  // children.
  const end =
    following?.type === 'message'
      ? timelineItemStartMs(following)
      : children.reduce<number | null>((latest, child) => maxTimestamp(latest, timelineItemEndMs(child)), null)
  // No duration is given when a time is missing or the end lies before the start. With a span of
  // 90 seconds and a turn of 60, `most` brings it to 60.
  return {
    type: 'work_group',
    key: `work-${first ? itemId(first) : ''}`,
    children,
    isStreaming: streaming,
    ...(start !== null && end !== null && end >= start && { durationMs: Math.min(end - start, most) }),
    ...(start !== null && { startedAtMs: start }),
  }
}

/** How long the answer's turn took. The times of its messages say more when the computer's clock was set meanwhile. */
function turnDuration(answer: TimelineItem | undefined): number {
  const details = answer?.type === 'message' ? answer.message.agentMeta?.turnUsageDetails : undefined
  // Infinity leaves the measured span as it is in Math.min.
  return normalizeTurnUsageDetails(details)?.turnDurationMs ?? Number.POSITIVE_INFINITY
}

/** The work of a finished turn, with what the agent said in between. */
function createCompletedTimelineWorkGroup(
  children: readonly TimelineItem[],
  following: TimelineItem | undefined,
  floor: number | null = null,
): WorkGroupItem {
  // Covers the whole turn, and its duration is the upper limit for each inner group.
  const whole = createTimelineWorkGroup(children, following, false, floor)
  // Without text in between, one group says it all.
  if (!children.some((child) => isRole(child, 'assistant'))) return whole
  const kept: TimelineItem[] = []
  let pending: TimelineItem[] = []
  let current = floor
  // Wraps the work gathered so far and empties the list. If the whole has no duration, undefined
  // lets the parameter's default apply, which asks `next`.
  const close = (next: TimelineItem | undefined) => {
    if (pending.length) kept.push(createTimelineWorkGroup(pending, next, false, current, whole.durationMs))
    pending = []
  }
  for (const child of children) {
    if (isActivity(child)) {
      pending.push(child)
      continue
    }
    // The work must be closed before the text is added, to keep the order and to end the group
    // where the text begins.
    close(child)
    kept.push(child)
    // The next group counts from the end of this text. Set earlier, it would shift the start of
    // the group just closed.
    current = timelineItemEndMs(child)
  }
  // Work after the last text ends with what follows the turn.
  close(following)
  // The first inner group can start with the same item as the whole, so the summary needs a key of
  // its own.
  return { ...whole, key: whole.key.replace('work-', 'work-summary-'), children: kept }
}

/** As far as the conversation tells: a subagent that was launched and has no end. */
function isRunningTimelineAgentTask({ toolCall }: AgentTaskItem): boolean {
  const { message, result } = toolCall
  const hasEnded = normalizeAgentTaskTerminalStatus(message.agentMeta?.agentTaskStatus) !== undefined
  // A receipt for the launch is a result as well, but does not mean that the subagent has ended.
  return !hasEnded && (!result || isLaunchReceipt(toolCall))
}

function isActivity(item: TimelineItem): boolean {
  return item.type === 'tool_segment' || item.type === 'agent_task' || isRole(item, 'thinking')
}

function isAnswer(item: TimelineItem): boolean {
  // Text of nothing but white space is no answer.
  return isRole(item, 'assistant') && item.message.content.trim() !== ''
}

/** The answer's turn has ended; never true of a text that still streams. */
function isSealed({ isStreaming, agentMeta }: SessionMessage): boolean {
  return !isStreaming && agentMeta?.turnCompleted === true
}

function isContinuationMessage({ agentMeta }: SessionMessage): boolean {
  return agentMeta?.autoResume === true || agentMeta?.isContinuationTrigger === true
}

function isRole(item: TimelineItem, role: string): item is Extract<TimelineItem, { type: 'message' }> {
  return item.type === 'message' && item.message.role === role
}
