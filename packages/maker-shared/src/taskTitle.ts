import { type JsonRecord, textOf } from './records'

const MAX_TITLE = 160

interface NamedTask {
  readonly title?: string | undefined
  readonly workflowName?: string | undefined
}

/** What a task is called, from its news and from the call that began it; empty when nobody has given it a name. */
export function taskTitle(
  kind: 'workflow' | 'bash' | 'agent',
  task: NamedTask | undefined,
  input: JsonRecord = {},
): string {
  const named = [input.description, input.task, input.name, input.skill].map(textOf).find(Boolean)
  const candidates =
    kind === 'workflow'
      ? [task?.workflowName, task?.title, named, input.prompt]
      : kind === 'bash'
        ? [task?.title, input.description, input.command]
        : [task?.title, named, input.prompt]
  const title = candidates.map(textOf).find(Boolean)?.replace(/\s+/g, ' ').trim() ?? ''
  return title.length > MAX_TITLE ? `${title.slice(0, MAX_TITLE - 1)}…` : title
}
