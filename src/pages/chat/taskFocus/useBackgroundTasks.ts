import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { useMemo } from 'react'
import { sessionStore, useSession } from '../../stores/sessions'
import { addressOf } from '../../stores/sessions/subagents'
import { tasksWithin } from './focusedTasks'

/** What works for this conversation while nobody waits for it: the steps of a running turn tell of the rest. */
export function useBackgroundTasks(recordId: string): readonly ObservedTask[] {
  const tasks = useSession(addressOf(recordId).sessionId, (state) => state.tasks)
  const all = useMemo(() => tasksWithin(tasks, recordId), [tasks, recordId])
  const isRunning = useSession(recordId, ({ status }) => status.isRunning)
  const messageCount = useSession(recordId, ({ messages }) => messages.length)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a call or its result is one message more; words that stream in are none.
  return useMemo(() => {
    if (!isRunning || !all.length) return all
    const { messages } = sessionStore.getSnapshot(recordId)
    return all.filter((task) => !isAwaited(task, messages))
  }, [all, isRunning, recordId, messageCount])
}

/** The running turn has not heard of its call yet. */
function isAwaited({ toolUseId, parentToolUseId }: ObservedTask, messages: readonly SessionMessage[]): boolean {
  const call = toolUseId ?? parentToolUseId
  return call !== undefined && messages.findLast((message) => message.toolUseId === call)?.role === 'tool_use'
}
