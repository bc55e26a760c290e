/*
 * Picks what to show below a tool call, from the call itself and the background task it may have
 * begun. Workflow progress comes first and shows even when folded, as a strip instead of a tree.
 * Without it a folded call shows nothing, and an open one shows its details, with the task's
 * output added for a command that still runs.
 */
import { normalizeAgentTaskTerminalStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import { taskTitle } from '@marnu/maker-shared/taskTitle'
import { normalizeWorkflowProgressEntries } from '@marnu/maker-shared/workflowProgress'
import { useContext, useMemo } from 'react'
import { addressOf } from '../../../stores/sessions/subagents'
import { RecordContext } from '../../taskFocus/recordContext'
import { TaskOutput } from '../../taskFocus/TaskOutput'
import { WorkflowAgentStrip, WorkflowTree } from '../../taskFocus/WorkflowTree'
import { readToolCall, type ToolCall } from '../model/toolCalls'
import { ToolDetails } from './ToolDetails'

interface CallWorkProps {
  readonly call: ToolCall
  /** What the call has begun and what still works. */
  readonly task: ObservedTask | undefined
  readonly isOpen: boolean
}

/** What is known of a step, also while it goes on in the background. */
export function CallWork({ call, task, isOpen }: CallWorkProps) {
  const recordId = useContext(RecordContext)
  const kept = call.result?.agentMeta?.workflowProgress
  // The running task's progress wins over what the result has kept, which serves once the task is
  // gone.
  const entries = useMemo(() => task?.workflowProgress ?? normalizeWorkflowProgressEntries(kept), [task, kept])
  const { descriptor, input } = readToolCall(call.message)
  if (entries) {
    // A task that is present counts as running. Otherwise the stored end status decides, and one
    // that can't be read becomes 'stopped', so an ended workflow never appears to run.
    const status = task
      ? 'running'
      : (normalizeAgentTaskTerminalStatus(call.message.agentMeta?.agentTaskStatus) ?? 'stopped')
    const Progress = isOpen ? WorkflowTree : WorkflowAgentStrip
    return <Progress entries={entries} status={status} />
  }
  if (!isOpen) return null
  if (!task || descriptor.kind !== 'command') return <ToolDetails call={call} />
  const title = taskTitle('bash', task, input)
  return (
    <>
      {/* Its result only tells the agent that it has begun. */}
      <ToolDetails call={{ ...call, result: undefined }} />
      <TaskOutput sessionId={addressOf(recordId).sessionId} taskId={task.taskId} title={title} />
    </>
  )
}
