/*
 * Derives the agent's current plan from the messages alone. Both questions, what the plan is and
 * what is missing to know it, start from the latest call that states, changes or clears a plan,
 * found by walking backwards. A plan that is stated as a whole is read from that one call, while a
 * plan of tasks is replayed from the task calls since the conversation was last forgotten. The
 * memo keeps the last answer while nothing but text changes.
 */
import { extractPlanTodos, isExplicitPlanClear, type PlanTodo } from '@marnu/maker-shared/plans'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { isTaskTool, type TaskCall, tasksAfter } from '@marnu/maker-shared/taskPlans'
import { hasForgotten } from '../../../stores/sessions/hasForgotten'
import { readToolCall } from './toolCalls'

type Messages = readonly SessionMessage[]

/** The plan that the agent follows; nothing once it is done, given up or forgotten. */
export function currentPlan(messages: Messages): readonly PlanTodo[] | null {
  // Without such a call both fields are undefined, and the next line answers null.
  const { toolName, input } = latestPlanCall(messages) ?? {}
  if (!toolName || !input || isExplicitPlanClear(toolName, input)) return null
  // A task call tells of one change at most, so the state comes from all of them in order.
  const todos = isTaskTool(toolName) ? tasksAfter(taskCalls(messages)) : extractPlanTodos(toolName, input)
  return todos?.some(({ status }) => status !== 'completed') ? todos : null
}

/** The same for one view, which asks with each piece of a text that streams: no text has a part in the plan. */
export function createPlanMemo(): typeof currentPlan {
  let last: { readonly messages: Messages; readonly plan: ReturnType<typeof currentPlan> } | undefined
  // Thinking counts as text here, as neither role can hold a tool call.
  const isText = (message: SessionMessage | undefined) => message?.role === 'assistant' || message?.role === 'thinking'
  return (messages) => {
    const before = last?.messages
    // A streamed piece replaces a message object without changing the count. Each position must
    // hold the same object or text in both lists; a new message or a changed tool call leads to a
    // fresh reading.
    const isSame =
      before?.length === messages.length &&
      messages.every((message, index) => message === before[index] || (isText(message) && isText(before[index])))
    // The messages are stored even when the plan is reused, so the next call compares with the
    // newest list.
    last = { messages, plan: last && isSame ? last.plan : currentPlan(messages) }
    return last.plan
  }
}

/**
 * What the plan needs beside these messages: the whole of a result, by the client id, or messages that came before. Nothing
 * when it is known.
 */
export function missingOfPlan(messages: Messages): { readonly resultId: string } | 'plan' | 'tasks' | undefined {
  const latest = latestPlanCall(messages)
  // If the conversation was forgotten within these messages, older ones cannot matter. Otherwise a
  // plan may lie before them.
  if (!latest) return messages.some(hasForgotten) ? undefined : 'plan'
  if (!isTaskTool(latest.toolName)) return undefined
  const calls = taskCalls(messages)
  // A task list states all tasks, so calls before the last one need no check. The index is -1
  // without a list, and `resultId` is then undefined.
  const lists = calls.findLastIndex(({ toolName }) => toolName === 'TaskList')
  const { resultId } = calls[lists] ?? {}
  if (resultId) return { resultId }
  if (lists >= 0 || messages.some(hasForgotten)) return undefined
  // A result with "#2 created" makes '2' a known task.
  const known = calls.map(({ result }) => /#([^\s#]+) created/.exec(result)?.[1])
  // Only an update can point to a task from before these messages. The id is made a string to
  // match what the pattern captured.
  const isKnown = ({ toolName, input }: TaskCall) => toolName !== 'TaskUpdate' || known.includes(String(input.taskId))
  return calls.every(isKnown) ? undefined : 'tasks'
}

function latestPlanCall(messages: Messages) {
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]
    // A forgotten conversation ends the search, so no plan from before it comes back.
    if (!message || hasForgotten(message)) return undefined
    // Calls made beneath another call do not speak for this plan.
    if (message.role !== 'tool_use' || message.parentToolUseId) continue
    const call = readToolCall(message)
    const { toolName, input } = call
    // A clear is returned as well; skipping it would bring the older plan back.
    if (isTaskTool(toolName) || isExplicitPlanClear(toolName, input) || extractPlanTodos(toolName, input)) return call
  }
  return undefined
}

function taskCalls(messages: Messages): readonly (TaskCall & { readonly resultId: string | undefined })[] {
  const known = messages.slice(messages.findLastIndex(hasForgotten) + 1)
  // Messages that are no results share the key false, which no lookup by a string id finds. Where
  // an id repeats, the last result wins.
  const results = new Map(known.map((message) => [message.role === 'tool_result' && message.toolUseId, message]))
  return known.flatMap((message) => {
    if (message.role !== 'tool_use' || message.parentToolUseId) return []
    const { toolName, input, toolUseId = '' } = readToolCall(message)
    const result = results.get(toolUseId)
    // Set only where the message gives a full length, which means that its content here is not the
    // whole.
    const resultId = result?.fullLength ? result.clientId : undefined
    return isTaskTool(toolName) ? [{ toolName, input, result: result?.content ?? '', resultId }] : []
  })
}
