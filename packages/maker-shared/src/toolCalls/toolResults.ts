import { isRecord, parseJsonRecord } from '../records'

export interface CompactedToolResult {
  readonly type: 'tool_result_compacted'
  readonly version: 1
  readonly originalBytes: number
  readonly compactedAt: number
}

/** The note that stands in place of a large result of long ago. */
export function parseCompactedToolResult(value: unknown): CompactedToolResult | null {
  const isCandidate = typeof value === 'string' && value.includes('tool_result_compacted')
  const record = isCandidate ? parseJsonRecord(value) : value
  if (!isRecord(record)) return null
  const { type, version, originalBytes, compactedAt } = record
  const isSize = (one: unknown): one is number => typeof one === 'number' && Number.isFinite(one) && one >= 0
  if (type !== 'tool_result_compacted' || version !== 1 || !isSize(originalBytes) || !isSize(compactedAt)) return null
  return { type, version, originalBytes, compactedAt }
}

/** So much of a result is stored, and shown. */
const MAX_RESULT_CHARS = 400_000
/** What was cut before is a little longer, by the line that says so. */
const NOTE_CHARS = 100

/** A result of any size without the middle of what is too long: its end mostly says how it went. */
export function boundToolResult(text: string): string {
  if (text.length <= MAX_RESULT_CHARS + NOTE_CHARS) return text
  const half = MAX_RESULT_CHARS / 2
  const left = text.length - MAX_RESULT_CHARS
  return `${text.slice(0, half)}\n\n[… ${left} characters left out …]\n\n${text.slice(-half)}`
}

/** Whether a result is a record that reports a failure. */
function isErrorRecord(text: string): boolean {
  const record = parseJsonRecord(text)
  if (!record) return false
  if (record.ok === false || record.success === false) return true
  const status = typeof record.status === 'string' ? record.status.toLowerCase() : ''
  if (['error', 'failed', 'failure'].includes(status)) return true
  return ['error', 'errors', 'exception', 'stderr'].some((key) => {
    const value = record[key]
    return typeof value === 'string' ? value.trim() !== '' : value !== null && value !== undefined
  })
}

const FAILED_START =
  /^(error\b|request failed|failed to \S|enoent|eacces|permission denied|错误[:：]|(读取|搜索|请求|抓取)失败|无法(读取|访问|打开|获取))/i

/** Whether the result of a tool that delivers content is a failure instead; the content itself may talk of errors. */
export function isContentToolFailureLike(result: string): boolean {
  const text = result.trim()
  if (!text) return false
  if (isErrorRecord(text) || text.includes('<tool_use_error>')) return true
  return FAILED_START.test(text.split('\n', 1)[0]?.trim() ?? '')
}
