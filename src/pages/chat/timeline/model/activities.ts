import type { CommandIntent } from '@marnu/maker-shared/toolCalls/commandIntents'
import { explorationForDescriptor, type RecentActivity, type ToolExploration } from '@marnu/maker-shared/workActivities'
import type { TimelineItem } from './timelineItems'
import { readToolCall, type ToolCall } from './toolCalls'

/** One line of a work group: a tool call, or one of the parts of a command. */
export interface ToolActivity extends RecentActivity {
  readonly key: string
  readonly call: ToolCall
  readonly status: 'running' | 'done'
  readonly intentOverride?: CommandIntent
  readonly exploration?: ToolExploration
}

const known = new WeakMap<ToolCall, readonly ToolActivity[]>()

/** The same objects as long as nothing about the call has changed, so that its lines need not render again. */
export function toolCallActivities(call: ToolCall, running: boolean): readonly ToolActivity[] {
  const status = running && !call.result ? 'running' : 'done'
  const before = known.get(call)
  if (before?.[0]?.status === status) return before
  const activities = readActivities(call, status)
  known.set(call, activities)
  return activities
}

function readActivities(call: ToolCall, status: ToolActivity['status']): readonly ToolActivity[] {
  const { descriptor } = readToolCall(call.message)
  const key = call.message.clientId
  const resetsReads = descriptor.kind === 'fileChange' || (descriptor.kind === 'file' && descriptor.action !== 'read')
  if (descriptor.kind === 'command' && descriptor.actions.length > 1) {
    return descriptor.actions.map((intent, index) => {
      const exploration = explorationForDescriptor(descriptor, intent, true)
      return {
        key: `${key}:action:${index}`,
        call,
        status,
        resetsReads,
        intentOverride: intent,
        ...(exploration && { exploration }),
      }
    })
  }
  const exploration = explorationForDescriptor(descriptor, undefined, true)
  return [{ key, call, status, resetsReads, ...(exploration && { exploration }) }]
}

/** Every tool activity of a group, its nested groups included, in order. */
export function activitiesOf(items: readonly TimelineItem[], running: boolean): readonly ToolActivity[] {
  return items.flatMap((item) => {
    if (item.type === 'tool_segment') return item.toolCalls.flatMap((call) => toolCallActivities(call, running))
    if (item.type === 'agent_task') return toolCallActivities(item.toolCall, running)
    return item.type === 'work_group' ? activitiesOf(item.children, running) : []
  })
}
