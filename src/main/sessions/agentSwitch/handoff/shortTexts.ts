/*
 * Reduces stored messages and tool results to short plain text. extractPlainText unwraps the
 * stored form, and extractCommandOutcome searches the text it gives for signs of how a command
 * ended. The rest shorten: toolResultText drops pictures, collapseDetailLines thins lists and
 * truncate cuts single texts.
 */
import { isRecord, type JsonRecord, parseJson } from '@marnu/maker-shared/records'
import { projectPersistedAgentFacingUserText } from '@marnu/maker-shared/references/agentReferences'
import { DETAIL_LINE_COMPACT_CAP, DETAIL_LINES_CHAR_BUDGET, DETAIL_LINES_EDGE_CAP } from '../limits'

/** What a message says, in whatever form it was stored. */
export function extractPlainText(content: unknown): string {
  if (typeof content === 'string') {
    // Text that merely begins like JSON fails to parse and is returned as it stands.
    const parsed = /^[{[]/.test(content) ? parseJson(content) : undefined
    return parsed === undefined ? content : extractPlainText(parsed)
  }
  if (Array.isArray(content)) {
    return content
      .flatMap((part) => (isRecord(part) && part.type === 'text' && typeof part.text === 'string' ? part.text : []))
      .join('\n')
  }
  if (!isRecord(content)) return ''
  if (typeof content.text === 'string') return projectPersistedAgentFacingUserText(content) || content.text
  return typeof content.message === 'string' ? content.message : ''
}

/** How a command ended, in a word or two. */
export function extractCommandOutcome(result: JsonRecord): string | undefined {
  const { isError, exitCode, fullText, output, content } = result
  // The order matters: the error flag and a stored exit code outweigh whatever the output says.
  if (isError === true) return 'failed'
  if (typeof exitCode === 'number' && Number.isFinite(exitCode)) return `exit ${exitCode}`
  const text = extractPlainText(fullText ?? output ?? content ?? result)
  // 'Process exited with code 2' gives 'exit 2'; a minus sign is kept.
  const code = /exit(?:ed)?(?: with)?(?: code)?[:\s]+(-?\d+)/i.exec(text)?.[1]
  if (code !== undefined) return `exit ${Number(code)}`
  if (/\b(?:tests? failed|failing tests|assertionerror)\b/i.test(text)) return 'tests failed'
  return isError === false ? 'ok' : undefined
}

/** The result of a tool as text, without its pictures. */
export function toolResultText(result: unknown): string {
  const value = typeof result === 'string' ? (parseJson(result) ?? result) : result
  if (typeof value === 'string') return value
  try {
    // The replacer sees a picture's record before its fields, so its data isn't written out.
    // Undefined has no JSON and becomes ''.
    return JSON.stringify(value, (_, part) => (isImage(part) ? '[image omitted]' : part)) ?? ''
  } catch {
    return '(result could not be summarized)'
  }
}

const IMAGE_TYPES: readonly unknown[] = ['image', 'input_image', 'image_url']

function isImage(value: unknown): boolean {
  if (!isRecord(value)) return false
  const { type, mimeType } = value
  return IMAGE_TYPES.includes(type) || (typeof mimeType === 'string' && mimeType.startsWith('image/'))
}

/** Thins out a long list of tool calls: its beginning and its end say most. */
export function collapseDetailLines(lines: readonly string[]): readonly string[] {
  const length = lines.reduce((sum, line) => sum + line.length + 1, 0)
  const isLong = length > DETAIL_LINES_CHAR_BUDGET
  const short = isLong ? lines.map((line) => line.slice(0, DETAIL_LINE_COMPACT_CAP)) : lines
  // Shortening the lines leaves their number as it was; the cap on lines holds even when the
  // characters fit the budget.
  const omitted = short.length - 2 * DETAIL_LINES_EDGE_CAP
  if (omitted <= 0) return short
  return [
    ...short.slice(0, DETAIL_LINES_EDGE_CAP),
    `(${omitted} tool calls omitted)`,
    ...short.slice(-DETAIL_LINES_EDGE_CAP),
  ]
}

/** Never ends inside a character of two units. */
export function truncate(text: string, length: number): string {
  if (text.length <= length) return text
  // A cut at 3 in 'ab😀' would leave half the emoji, so it gives 'ab…'. The ellipsis comes on top
  // of the length.
  const last = text.charCodeAt(length - 1)
  return `${text.slice(0, last >= 0xd800 && last < 0xdc00 ? length - 1 : length)}…`
}
