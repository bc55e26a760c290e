import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { stripInternalWebCitations } from '@marnu/maker-shared/webCitations'
import { isJsonRecord, type JsonRecord, parseJsonRecord, tryParseJson } from './json'

/** A row of `messages` as the query builder answers it. */
export interface StoredMessage {
  readonly id: string
  readonly clientId: string
  readonly sessionId: string
  readonly role: string
  readonly content: string
  readonly toolUseId: string | null
  readonly agentMeta: string | null
  readonly agentKind: StoredAgentKind | null
  readonly createdAt: number
}

/** A message as the host hands it to pages. */
export interface MessageRecord {
  readonly id: string
  readonly clientId: string
  readonly sessionId: string
  readonly role: string
  readonly content: unknown
  readonly toolUseId: string | null
  readonly agentMeta: JsonRecord | null
  readonly agentKind: StoredAgentKind | null
  /** ISO-8601. */
  readonly createdAt: string
}

export function messageToCamel(row: StoredMessage): MessageRecord {
  const parsed = tryParseJson(row.content)
  // An answer that reads "42" or "null" is a text too: only lists, records and quoted texts were stored as JSON.
  const content = typeof parsed === 'string' || (typeof parsed === 'object' && parsed !== null) ? parsed : row.content
  return {
    id: row.id,
    clientId: row.clientId,
    sessionId: row.sessionId,
    role: row.role,
    content: row.role === 'assistant' && typeof content === 'string' ? stripInternalWebCitations(content) : content,
    toolUseId: row.toolUseId,
    agentMeta: parseJsonRecord(row.agentMeta),
    agentKind: row.agentKind ?? null,
    createdAt: new Date(row.createdAt).toISOString(),
  }
}

/** A preview is a line or two; the rest of a long message stays in the database. */
export const PREVIEW_CONTENT_BOUND_CHARS = 2000

/** Stored content cut for a preview, still in its stored form. */
export function boundSerializedMessageContent<T extends string | null>(
  serialized: T,
  bound = PREVIEW_CONTENT_BOUND_CHARS,
): T | string {
  if (serialized === null || serialized.length <= bound) return serialized
  const value = tryParseJson(serialized)
  if (value === undefined) return serialized.slice(0, bound)
  if (typeof value === 'string') return JSON.stringify(value.slice(0, bound))
  if (isJsonRecord(value) && typeof value.text === 'string') {
    return JSON.stringify({ ...value, text: value.text.slice(0, bound) })
  }
  return serialized
}
