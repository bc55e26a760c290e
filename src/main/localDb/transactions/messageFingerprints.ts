import { showCodexCitations } from '@marnu/maker-shared/codexCitations'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { stripInternalWebCitations } from '@marnu/maker-shared/webCitations'
import type { Database } from 'better-sqlite3'

// An agent's own transcript holds the messages that the app stored while the turn ran. An import knows them again by
// role, text and time.

export interface MessageFingerprint {
  /** Role and text in one. */
  readonly key: string
  readonly createdAt: number
}

/** Of the messages that the app stored itself: those of an import begin with its prefix. */
export function readExistingMessageFingerprints(
  connection: Database,
  sessionId: string,
  prefix: string,
): MessageFingerprint[] {
  const rows = connection
    .prepare(
      `SELECT role, content, created_at AS createdAt FROM messages
       WHERE session_id = ? AND role IN ('user', 'assistant') AND substr(client_id, 1, length(?)) <> ?`,
    )
    .all(sessionId, prefix, prefix) as { role: string; content: string; createdAt: number }[]
  return rows.flatMap(
    (row) => messageFingerprint(row.role, normalizeStoredMessageText(row.content), row.createdAt) ?? [],
  )
}

/** Null for a message without text: nothing would tell it from another. */
export function messageFingerprint(role: string, text: string, createdAt: number): MessageFingerprint | null {
  return text ? { key: `${role}\n${text}`, createdAt } : null
}

export function normalizeStoredMessageText(content: string): string {
  const parsed = parseJson(content)
  const structured = typeof parsed === 'object' && parsed !== null
  const text = typeof parsed === 'string' || structured ? extractContentText(parsed) : content
  return canonicalizeCodexCitations(stripInternalWebCitations(text)).trim()
}

const TEXT_BLOCK_TYPES: readonly unknown[] = ['input_text', 'output_text', 'text']

function extractContentText(value: unknown): string {
  if (typeof value === 'string') return value
  if (Array.isArray(value)) {
    return value
      .filter((item) => isRecord(item) && TEXT_BLOCK_TYPES.includes(item.type) && typeof item.text === 'string')
      .map((item) => item.text)
      .join('\n\n')
  }
  return isRecord(value) && typeof value.text === 'string' ? value.text : ''
}

const CODEX_CITATION_OPEN = '【F:'
const CODEX_CITATION_CLOSE = '】'

/** The same text for every way in which a file citation is written. An unfinished citation takes the rest along. */
function canonicalizeCodexCitations(text: string): string {
  return showCodexCitations(cutUnfinishedCitation(text))
    .replace(/(?::\d+(?:-\d+)?)?`/g, '')
    .replace(/\s+/g, ' ')
}

function cutUnfinishedCitation(text: string): string {
  let open = text.indexOf(CODEX_CITATION_OPEN)
  while (open >= 0) {
    const close = text.indexOf(CODEX_CITATION_CLOSE, open)
    if (close < 0) return text.slice(0, open)
    open = text.indexOf(CODEX_CITATION_OPEN, close)
  }
  return text
}
