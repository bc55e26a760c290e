import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import { isRunningTask } from '@marnu/maker-shared/subagents'

type Tasks = Readonly<Record<string, AgentTaskUpdate>>

/** An update says what has changed: what it leaves out stays as it was. */
export function mergeTask(tasks: Tasks, update: AgentTaskUpdate): Tasks {
  const { [update.taskId]: known, ...others } = tasks
  if (!isRunningTask(update)) return known ? others : tasks
  const said = Object.fromEntries(Object.entries(update).filter(([, value]) => value !== undefined && value !== null))
  const merged = {
    ...update,
    ...known,
    ...said,
    ...(known?.createdAt && { createdAt: known.createdAt }),
    // Null says that no model is known any longer.
    ...(update.model === null && { model: null }),
  }
  return { ...others, [update.taskId]: merged }
}

/** The host's list is complete: what it lacks has ended. */
export function replaceTasks(tasks: Tasks, running: readonly AgentTaskUpdate[]): Tasks {
  if (!running.length && !Object.keys(tasks).length) return tasks
  return Object.fromEntries(running.map((task) => [task.taskId, task]))
}
