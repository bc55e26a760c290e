import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { useMemo } from 'react'
import { useSession } from '../../stores/sessions'
import { addressOf } from '../../stores/sessions/subagents'
import type { SessionState } from '../../stores/sessions/types'
import { tasksWithin } from './tasks'

/** What works for this conversation while nobody waits for it: the steps of a running turn tell of the rest. */
export function useBackgroundTasks(recordId: string): readonly ObservedTask[] {
  const tasks = useSession(addressOf(recordId).sessionId, (state) => state.tasks)
  const all = useMemo(() => tasksWithin(tasks, recordId), [tasks, recordId])
  // As a text, which stays the same while the agent writes.
  const awaited = useSession(recordId, (state) => idsOfAwaited(all, state).join(' '))
  return useMemo(() => {
    const ids = awaited.split(' ')
    return all.filter(({ taskId }) => !ids.includes(taskId))
  }, [all, awaited])
}

/** Those whose calls the running turn has not heard of yet. */
function idsOfAwaited(
  tasks: readonly ObservedTask[],
  { status, messages }: Pick<SessionState, 'messages'> & { readonly status: Pick<SessionState['status'], 'isRunning'> },
): readonly string[] {
  if (!status.isRunning) return []
  const isAwaited = ({ toolUseId, parentToolUseId }: ObservedTask) => {
    const call = toolUseId ?? parentToolUseId
    const last = messages.findLast((message) => message.toolUseId === call)
    return call !== undefined && last?.role === 'tool_use'
  }
  return tasks.filter(isAwaited).map(({ taskId }) => taskId)
}
