import { isRecord, textOf } from '@marnu/maker-shared/records'
import { type ConsentDeps, createToolConsent, type ToolCaller } from '../framework'
import { DocsPathError } from './documentErrors'
import { prepareOutputPath, resolveSessionRoot } from './documentPaths'

/** More of a document nobody reads in a question. */
const MAX_SHOWN_CHARS = 20_000

/** Asks before a document is written where the agent's own tool for files would. */
export function createWriteConsent(server: string, deps: ConsentDeps) {
  const askToWrite = createToolConsent(deps, { isEdit: true })
  return async (caller: ToolCaller, args: unknown, signal: AbortSignal): Promise<void> => {
    const { path: file, overwrite, ...parts } = isRecord(args) ? args : {}
    // First: nobody is asked about what can't be done.
    const target = await prepareOutputPath(resolveSessionRoot(caller), textOf(file) ?? '', overwrite === true)
    const input = { file_path: target, content: shownContent(parts) }
    const refusal = await askToWrite(caller, { toolName: 'Write', input, rules: [{ toolName: server }] }, signal)
    if (refusal)
      throw new DocsPathError(refusal.code, refusal.message, 'Nothing is written. Do not try it in another way.')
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
