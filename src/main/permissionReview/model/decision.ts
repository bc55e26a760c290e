import { findJsonRecord, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

export interface ModelDecision {
  readonly verdict: 'allow' | 'block' | 'ask'
  readonly reason?: string
}

const MAX_REVIEW_OUTPUT_CHARS = 4000
const MAX_REASON_CHARS = 300

/** What a model has decided. It may say more around the record; anything unclear is no decision. */
export function parseAutoPermissionReviewDecision(answer: string): ModelDecision | null {
  const text = answer.trim()
  if (text.length > MAX_REVIEW_OUTPUT_CHARS) return null
  const record = findJsonRecord(text)
  const { verdict } = record ?? {}
  if (verdict !== 'allow' && verdict !== 'block' && verdict !== 'ask') return null
  const reason = redactSensitiveText(textOf(record?.reason) ?? '')
    .trim()
    .slice(0, MAX_REASON_CHARS)
  return { verdict, ...(reason && { reason }) }
}
