/*
 * Turns a stored message row into the message handed out, and holds the readers for the JSON kept
 * in its text columns. Text that can't be read as a record yields null instead of an error, so one
 * odd row doesn't stop a conversation from loading. Optional fields are left out when there is no
 * value for them.
 */
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { stripInternalWebCitations } from '@marnu/maker-shared/webCitations'

export interface StoredMessageRow {
  readonly id: string
  readonly clientId: string
  readonly role: string
  readonly content: string
  readonly toolUseId: string | null
  /** JSON text of a record. */
  readonly agentMeta: string | null
  readonly createdAt: number
}

export function toSessionMessage(row: StoredMessageRow): SessionMessage {
  const agentMeta = readRecord(row.agentMeta)
  const parentToolUseId = agentMeta && parentToolUseIdOf(agentMeta)
  const { thinkingDurationMs, thinkingFinishedAtMs } = agentMeta ?? {}
  return {
    clientId: row.clientId,
    id: row.id,
    role: row.role,
    createdAt: new Date(row.createdAt).toISOString(),
    ...contentOf(row),
    ...(row.toolUseId && { toolUseId: row.toolUseId }),
    ...(parentToolUseId && { parentToolUseId }),
    ...(agentMeta && { agentMeta }),
    ...(typeof thinkingDurationMs === 'number' && { thinkingDurationMs }),
    ...(typeof thinkingFinishedAtMs === 'number' && { thinkingFinishedAtMs }),
  }
}

function contentOf({ role, content }: StoredMessageRow): Pick<SessionMessage, 'content' | 'persistedContent'> {
  if (role === 'assistant') return { content: stripInternalWebCitations(content) }
  const text = role === 'user' ? readUserText(content) : null
  // A user row of `{"text":"hi"}` gives content "hi" and keeps the whole JSON as
  // `persistedContent`. Plain text passes through as it is.
  return text === null ? { content } : { content: text, persistedContent: content }
}

/** What the user typed; null when the content is not in the form that the composer writes. */
export function readUserText(content: string): string | null {
  const text = readRecord(content)?.text
  return typeof text === 'string' ? text : null
}

export function readRecord(json: string | null): AgentMeta | null {
  // Arrays, numbers and the word `null` are valid JSON but no records, so they are turned away
  // before parsing. A text like "{hi}" gets past this and ends in the catch.
  if (!json?.startsWith('{')) return null
  try {
    return JSON.parse(json) as AgentMeta
  } catch {
    return null
  }
}

const TRANSCRIPT_UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** The tool call whose subagent said this. Older transcripts name the message before it in the same field. */
export function parentToolUseIdOf(meta: AgentMeta): string | undefined {
  // `parentUuid` counts only when `parentToolUseId` is null or absent; an empty one gives
  // undefined. "call_1" is returned, a value in UUID form is not.
  const parent = meta.parentToolUseId ?? meta.parentUuid
  return typeof parent === 'string' && parent && !TRANSCRIPT_UUID.test(parent) ? parent : undefined
}
