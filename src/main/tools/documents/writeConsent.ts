import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { ToolCaller, ToolConsent } from '../framework'
import { DocsPathError } from './documentErrors'
import { prepareOutputPath, resolveSessionRoot } from './documentPaths'

/** More of a document nobody reads in a question. */
const MAX_SHOWN_CHARS = 20_000

/** Asks before a document is written where the agent's own tool for files would. */
export function createWriteConsent(server: string, { rightsOf, ask }: ToolConsent) {
  /** Who may write without being asked again: a life of the session's process. */
  const granted = new Set<string>()
  return async (caller: ToolCaller, args: unknown, signal: AbortSignal): Promise<void> => {
    const { path: file, overwrite, ...parts } = isRecord(args) ? args : {}
    // First: nobody is asked about what can't be done.
    const target = await prepareOutputPath(resolveSessionRoot(caller), textOf(file) ?? '', overwrite === true)
    const { mode, isPlanning } = await rightsOf(caller)
    if (isPlanning) {
      const hint = 'You are planning: files are not changed before the user has approved the plan.'
      throw new DocsPathError('PLANNING', 'The session is planning.', hint)
    }
    const life = `${caller.sessionId} ${caller.sessionInstanceId}`
    if ((mode !== undefined && mode !== 'ask') || granted.has(life)) return
    const question = {
      toolName: 'Write',
      input: { file_path: target, content: shownContent(parts) },
      suggestions: [
        { type: 'addRules', rules: [{ toolName: server }], behavior: 'allow', destination: 'session' } as const,
      ],
    }
    const answer = await ask(caller, question, signal)
    if (answer === 'always') granted.add(life)
    if (answer !== 'refused') return
    throw new DocsPathError('PERMISSION_DENIED', 'The user refused this.', 'The user does not want this file written.')
  }
}

/** What will stand in the document: texts as they are, and each sheet or slide with its parts one below the other. */
function shownContent({ theme: _, ...parts }: Readonly<Record<string, unknown>>): string {
  const text = Object.values(parts).flatMap(linesOf).join('\n')
  return text.length > MAX_SHOWN_CHARS ? `${text.slice(0, MAX_SHOWN_CHARS)}\n…` : text
}

function linesOf(part: unknown): readonly string[] {
  if (Array.isArray(part)) {
    const cells = part.map(cellText)
    // What stands in a row stands beside each other.
    return cells.includes(undefined) ? part.flatMap(linesOf) : [cells.join(' | ')].filter(Boolean)
  }
  return isRecord(part) ? Object.values(part).flatMap(linesOf) : [String(part ?? '')]
}

function cellText(value: unknown): string | undefined {
  if (isRecord(value)) return typeof value.formula === 'string' ? `=${value.formula}` : undefined
  return Array.isArray(value) ? undefined : String(value ?? '')
}
