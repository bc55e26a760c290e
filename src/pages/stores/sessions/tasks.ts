import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'

type Tasks = Readonly<Record<string, AgentTaskUpdate>>

/** An update says what has changed: what it leaves out stays as it was. */
export function mergeTask(tasks: Tasks, update: AgentTaskUpdate): Tasks {
  const known = tasks[update.taskId]
  const said = Object.fromEntries(Object.entries(update).filter(([, value]) => value !== undefined && value !== null))
  const merged = {
    ...update,
    ...known,
    ...said,
    ...(known?.createdAt && { createdAt: known.createdAt }),
    // Null says that no model is known any longer.
    ...(update.model === null && { model: null }),
  }
  return { ...tasks, [update.taskId]: merged }
}
