import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { parseToolName } from '@marnu/maker-shared/toolCalls/toolNames'

const WRITING = new Set(['make_docx', 'make_pptx', 'make_xlsx', 'render_pdf'])
const READING = new Set(['read_sheet', 'inspect_pdf'])

/** The document that a call has written, if it has. */
export function documentPath(toolName: string, result: string): readonly string[] {
  if (!WRITING.has(toolOf(toolName))) return []
  const { ok, path } = parseJsonRecord(result) ?? {}
  return ok === true && typeof path === 'string' ? [path] : []
}

/** What to do about a document that could not be written or read, in the words of the tool. */
export function documentToolFailureHint(toolName: string, result: string): string | null {
  const tool = toolOf(toolName)
  if (!WRITING.has(tool) && !READING.has(tool)) return null
  const { ok, data } = parseJsonRecord(result) ?? {}
  if (ok !== false || !isRecord(data)) return null
  return (textOf(data.hint) ?? textOf(data.message))?.trim() ?? null
}

function toolOf(toolName: string): string {
  const parsed = parseToolName(toolName)
  return 'tool' in parsed ? parsed.tool : ''
}
