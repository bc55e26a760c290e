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

// Codex points at files as 【F:src/main.ts†L10-L20】. Stored texts show the path instead, with or without backticks.
const CODEX_CITATION_OPEN = '【F:'
const CODEX_CITATION_CLOSE = '】'
const CODEX_CITATION_RE = /【F:([^【】†]+)(?:†[^【】]*)?】/g
const MAX_NESTED_CITATIONS = 5

/** The same text for every way in which a file citation is written. An unfinished citation takes the rest along. */
function canonicalizeCodexCitations(text: string): string {
  let canonical = cutUnfinishedCitation(text)
  for (let pass = 0; pass < MAX_NESTED_CITATIONS; pass++) {
    const next = canonical.replace(CODEX_CITATION_RE, (_, path: string) => decodeCitationPath(path))
    if (next === canonical) break
    canonical = next
  }
  return canonical.replaceAll('`', '').replace(/\s+/g, ' ')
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

function decodeCitationPath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
