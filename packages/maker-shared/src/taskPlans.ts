import { normalizeTodoStatus, type PlanTodo } from './plans'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from './records'

/** A call of a tool that changes or lists single tasks, and what came back. */
export interface TaskCall {
  readonly toolName: string
  readonly input: JsonRecord
  readonly result: string
}

interface Task {
  readonly id: string
  readonly content?: string | undefined
  readonly status?: PlanTodo['status'] | undefined
}

export const isTaskTool = (toolName: string): boolean => /^Task(Create|Update|List|Get)$/.test(toolName)

/** The plan as these calls leave it, the oldest first. None of them states it as a whole but a list. */
export function tasksAfter(calls: readonly TaskCall[]): readonly PlanTodo[] {
  const tasks = new Map<string, PlanTodo>()
  const set = ({ id, content, status }: Task, activeForm?: string) => {
    const known = tasks.get(id)
    const words = content ?? known?.content
    if (words === undefined) return // It was made before what is known of the conversation.
    const todo = { ...known, content: words, status: status ?? known?.status ?? 'pending' }
    tasks.set(id, activeForm ? { ...todo, activeForm } : todo)
  }
  for (const { toolName, input, result } of calls) {
    const told = readTasks(result)
    const isDone = [...tasks.values()].every(({ status }) => status === 'completed')
    const isAnew =
      toolName === 'TaskCreate' ? isDone : toolName === 'TaskList' && (told.length || /^no tasks/i.test(result))
    if (isAnew) tasks.clear()
    for (const task of told) set(task, textOf(input.activeForm))
    if (toolName !== 'TaskUpdate') continue
    const id = String(input.taskId ?? '')
    if (input.status === 'deleted') tasks.delete(id)
    else
      set({ id, content: textOf(input.subject), status: normalizeTodoStatus(input.status) }, textOf(input.activeForm))
  }
  return [...tasks.values()]
}

function readTasks(result: string): readonly Task[] {
  const record = parseJsonRecord(result)
  if (!record) return result.split(/\r?\n/).flatMap((line) => readCreated(line) ?? readListed(line) ?? [])
  const records = Array.isArray(record.tasks) ? record.tasks : [record.task ?? record]
  return records.filter(isRecord).flatMap(({ id, subject, content, status }) => {
    const words = textOf(subject) ?? textOf(content)
    return id === undefined || !words ? [] : [{ id: String(id), content: words, status: normalizeTodoStatus(status) }]
  })
}

/** "Task #3 created successfully: Write tests" */
function readCreated(line: string): Task | undefined {
  const [, id, content] = /^task\s+#(\S+)\s+created successfully:\s*(\S.*)$/i.exec(line.trim()) ?? []
  return id && content ? { id, content, status: 'pending' } : undefined
}

/** "#3 [in_progress] Write tests [blocked by #2]" */
function readListed(line: string): Task | undefined {
  const [, id, status, content] = /^#(\S+)\s+\[([^\]]+)\]\s*(\S.*?)(?:\s\[[^[]*\])?$/.exec(line.trim()) ?? []
  return id && content ? { id, content, status: normalizeTodoStatus(status?.trim()) } : undefined
}
