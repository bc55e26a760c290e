import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { addressOf } from '../../stores/sessions/subagents'
import { useText } from '../../texts'

type Tasks = Readonly<Record<string, AgentTaskUpdate>>

/** What a call has begun and what still works. */
export function taskOfCall(tasks: Tasks, toolUseId: string | undefined): ObservedTask | undefined {
  return Object.values(tasks).findLast((task) => (task.toolUseId ?? task.parentToolUseId) === toolUseId)
}

/** What works for the conversation of a session, or for that of one of its subagents. */
export function tasksWithin(tasks: Tasks, recordId: string): readonly ObservedTask[] {
  const { parentToolUseId } = addressOf(recordId)
  const all: readonly ObservedTask[] = Object.values(tasks)
  return all.filter(({ scopeToolUseId }) => scopeToolUseId === parentToolUseId)
}

/** How far a subagent has come, as far as its agent counts. */
export function useSteps(task: ObservedTask | undefined): string {
  const t = useText()
  const count = task?.usage?.toolUses ?? 0
  if (!count) return ''
  return count === 1 ? t('subagents.oneStep') : t('subagents.steps', { count })
}
