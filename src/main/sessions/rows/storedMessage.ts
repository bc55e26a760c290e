import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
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
  /** Set when `content` is only the beginning of what is stored. */
  readonly fullLength?: number | null
}

/** A message whose content may be cut: then it says how long the whole of it is. */
export type ShownMessage = SessionMessage & { readonly fullLength?: number }

export function toSessionMessage(row: StoredMessageRow): ShownMessage {
  const agentMeta = shownMeta(row)
  const parentToolUseId = agentMeta && parentToolUseIdOf(agentMeta)
  const { thinkingDurationMs, thinkingFinishedAtMs } = agentMeta ?? {}
  return {
    clientId: row.clientId,
    id: row.id,
    role: row.role,
    createdAt: new Date(row.createdAt).toISOString(),
    ...contentOf(row),
    ...(row.fullLength && { fullLength: row.fullLength }),
    ...(row.toolUseId && { toolUseId: row.toolUseId }),
    ...(parentToolUseId && { parentToolUseId }),
    ...(agentMeta && { agentMeta }),
    ...(typeof thinkingDurationMs === 'number' && { thinkingDurationMs }),
    ...(typeof thinkingFinishedAtMs === 'number' && { thinkingFinishedAtMs }),
  }
}

/** The words for the reviewer of permissions are the host's alone, and what would take a note back. */
function shownMeta({ agentMeta }: StoredMessageRow): JsonRecord | undefined {
  const { autoReviewUserText, memoryFiles, ...shown } = parseJsonRecord(agentMeta) ?? {}
  return Object.keys(shown).length ? shown : undefined
}

function contentOf({ role, content }: StoredMessageRow): Pick<SessionMessage, 'content' | 'persistedContent'> {
  if (role === 'assistant') return { content: stripInternalWebCitations(content) }
  const text = role === 'user' ? readUserText(content) : null
  return text === null ? { content } : { content: text, persistedContent: content }
}

/** What the user typed; null when the content is not in the form that the composer writes. */
function readUserText(content: string): string | null {
  const text = parseJsonRecord(content)?.text
  return typeof text === 'string' ? text : null
}
