import type { ToolResult } from '../framework'

const MAX_RESULT_BYTES = 200_000

/** The text of an answer, cut where it would be too long for anybody. */
export function resultText(value: unknown, limit = MAX_RESULT_BYTES): string {
  const text = JSON.stringify(value) ?? 'null'
  if (text.length <= limit) return text
  const wrap = (length: number) =>
    JSON.stringify({
      ...{ truncated: true, bytes: text.length, limit },
      hint: '结果过大已截断;请用 limit / maxChars 缩小范围,或用 extract 精确取字段。preview 为截断后的前缀。',
      preview: text.slice(0, length),
    })
  let length = Math.max(0, limit - wrap(0).length)
  let wrapped = wrap(length)
  while (wrapped.length > limit && length > 0) {
    length = Math.max(0, length - (wrapped.length - limit))
    wrapped = wrap(length)
  }
  return wrapped
}

/** A picture as such, and a page's text as it is: in JSON each line would cost more. */
export function resultContent(answer: Readonly<Record<string, unknown>>): ToolResult['content'] {
  const { mimeType, data, snapshot, ...rest } = answer
  const isPicture = typeof data === 'string' && typeof mimeType === 'string' && mimeType.startsWith('image/')
  const facts = { ok: true, ...rest }
  return [
    ...(isPicture ? [{ type: 'image' as const, data, mimeType }] : []),
    { type: 'text', text: resultText(facts) },
    ...(typeof snapshot === 'string' ? [{ type: 'text' as const, text: snapshot }] : []),
  ]
}
