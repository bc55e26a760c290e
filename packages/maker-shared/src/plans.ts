import { isRecord, type JsonRecord } from './records'

type TodoStatus = 'pending' | 'in_progress' | 'completed'

export interface PlanTodo {
  readonly content: string
  readonly status: TodoStatus
  readonly activeForm?: string
}

/** The entries of a plan that one tool call states; null when it states none. */
export function extractPlanTodos(toolName: string, input: JsonRecord): readonly PlanTodo[] | null {
  if (toolName === 'TodoWrite') return extractTodos(input)
  if (toolName !== 'update_plan') return null
  // An items list without a usable entry gives null, so plan is tried next and the plain text
  // last.
  const structured = extractStructuredPlanItems(input.items) ?? extractStructuredPlanItems(input.plan)
  if (structured) return structured
  const lines = (typeof input.text === 'string' ? input.text : '').split(/\r?\n/).map(normalizePlanLine).filter(Boolean)
  if (!lines.length) return null
  // Plain text carries no status that is kept, so the first line counts as the one being worked
  // on.
  return lines.map((content, index) => ({ content, status: index === 0 ? 'in_progress' : 'pending' }))
}

function extractTodos(input: JsonRecord): readonly PlanTodo[] | null {
  if (!Array.isArray(input.todos)) return null
  // Entries that are no records are skipped, while a number as content becomes text: 5 turns into
  // "5".
  const todos = input.todos.filter(isRecord).map(({ content, status, activeForm }) => ({
    content: String(content ?? ''),
    status: normalizeTodoStatus(status) ?? 'pending',
    ...(typeof activeForm === 'string' && { activeForm }),
  }))
  return todos.length ? todos : null
}

function extractStructuredPlanItems(list: unknown): readonly PlanTodo[] | null {
  if (!Array.isArray(list)) return null
  const todos = list.filter(isRecord).flatMap((item) => {
    // The first of these fields that is neither null nor undefined supplies the text; an entry
    // left blank after trimming is dropped.
    const content = String(item.content ?? item.text ?? item.step ?? item.title ?? '').trim()
    return content ? [{ content, status: normalizeTodoStatus(item.status) ?? ('pending' as const) }] : []
  })
  return todos.length ? todos : null
}

/** The agent says that there is no plan any more. */
export function isExplicitPlanClear(toolName: string, input: JsonRecord): boolean {
  const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0
  if (toolName === 'TodoWrite') return isEmptyList(input.todos)
  if (toolName !== 'update_plan') return false
  const isBlankText = typeof input.text === 'string' && !input.text.trim()
  // An update_plan call with no fields at all also counts as giving the plan up.
  return isEmptyList(input.items) || isEmptyList(input.plan) || isBlankText || Object.keys(input).length === 0
}

export function normalizeTodoStatus(status: unknown): TodoStatus | undefined {
  // Case, spaces and hyphens don't matter: "In-Progress" becomes in_progress. What is no string
  // ends in the default branch, and the extractors then assume pending.
  switch (typeof status === 'string' ? status.toLowerCase().replace(/[\s-]/g, '_') : '') {
    case 'pending':
    case 'todo':
      return 'pending'
    case 'in_progress':
    case 'inprogress':
    case 'active':
      return 'in_progress'
    case 'completed':
    case 'complete':
    case 'done':
      return 'completed'
    default:
      return undefined
  }
}

/** Without its list marker or check box. */
function normalizePlanLine(line: string): string {
  // Marker and box are both optional and go in this order: "2. [x] Write" leaves "Write", and the
  // tick is lost.
  return line.replace(/^\s*(([-*+]|\d+[.)])\s+)?(\[[ xX]\]\s*)?/, '').trim()
}
