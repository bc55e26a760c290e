import { isRecord, type JsonRecord, parseJson } from '@marnu/maker-shared/records'

// What the user asked for in their own words, as the automatic review of permission requests may rely on it. Only the
// text that the host stored with an input counts (`autoReviewUserText`): pages can't write that one.

export interface ReviewRow {
  readonly sessionId?: string
  readonly role?: string
  readonly content?: unknown
  readonly agentMeta: JsonRecord | null
  readonly createdAt?: number
}

export interface ReviewState {
  readonly intent: string
  /** Some input came without words that the host vouches for. */
  readonly unverified: boolean
}

const MAX_TEXT_CHARS = 2000
const MAX_RECORD_CHARS = 2100
const UI_ACTION_PREFIX = '[UI_ACTION_TRIGGER]'

/** Inputs that the app wrote itself say nothing about the user's wishes. */
export function isSynthetic(row: ReviewRow): boolean {
  return row.agentMeta?.autoResume === true || (readText(row.content)?.startsWith(UI_ACTION_PREFIX) ?? false)
}

/** Null when the content holds no text, which ends what was asked for before. */
function readText(content: unknown): string | null {
  const parsed = typeof content === 'string' ? (parseJson(content) ?? content) : content
  const text = isRecord(parsed) ? parsed.text : parsed
  return typeof text === 'string' && text.trim() ? text : null
}

/** The newest words win where both together are too long. No line is cut: without its beginning, it may say the opposite. */
export function append(earlier: string, added: string): string {
  const all = [earlier, added].filter(Boolean).join('\n\n')
  const start = all.length - MAX_TEXT_CHARS
  if (start <= 0) return all
  const lineEnd = all.indexOf('\n', start - 1)
  return all.slice(lineEnd < 0 ? start : lineEnd + 1).trimStart()
}

export function restore(rows: readonly ReviewRow[]): string {
  return rows.reduce((intent, row) => append(clearsIntent(row) ? '' : intent, storedUserText(row) ?? ''), '')
}

export function reviewState(rows: readonly ReviewRow[]): ReviewState {
  return rows.reduce<ReviewState>(
    (state, row) => {
      const text = storedUserText(row)
      if (text === null) return { ...state, unverified: true }
      return { intent: append(clearsIntent(row) ? '' : state.intent, text), unverified: state.unverified }
    },
    { intent: '', unverified: false },
  )
}

/** An answer to a question whose words were not stored could mean either choice. */
export function ambiguousAnswers(rows: readonly ReviewRow[]): boolean {
  return rows.some((row) => isInteraction(row) && storedUserText(row) === null)
}

export function clearsIntent(row: ReviewRow): boolean {
  return !isInteraction(row) && readText(row.content) === null
}

function isInteraction(row: ReviewRow): boolean {
  return row.role === 'ask_user' || row.role === 'plan_review'
}

/** Answered questions and plans store the words together with the time of the answer. */
export function acceptedAnswer(row: ReviewRow): { readonly text: string; readonly acceptedAt: number } | null {
  const stored = row.agentMeta?.autoReviewUserText
  if (!isInteraction(row) || !isRecord(stored)) return null
  const { text, acceptedAt } = stored
  return typeof text === 'string' && typeof acceptedAt === 'number' ? { text, acceptedAt } : null
}

function storedUserText(row: ReviewRow): string | null {
  const stored = row.agentMeta?.autoReviewUserText
  if (typeof stored === 'string') return stored.length <= MAX_TEXT_CHARS ? stored : null
  const answer = acceptedAnswer(row)
  if (answer) return answer.text.length <= MAX_TEXT_CHARS ? answer.text : null
  if (!isRecord(stored) || JSON.stringify(stored).length > MAX_RECORD_CHARS) return null
  const { currentUserMessage, earlierUserMessages, historyOmitted } = stored
  const valid =
    typeof currentUserMessage === 'string' &&
    Array.isArray(earlierUserMessages) &&
    earlierUserMessages.every((text) => typeof text === 'string') &&
    (historyOmitted === undefined || historyOmitted === true)
  return valid ? [...earlierUserMessages, currentUserMessage].join('\n\n') : null
}
