/*
 * Tells from the stored messages whether a conversation still has room for an input.
 * readConversationEnd finds the newest row that bears on it, and isContextFull judges an error by
 * its texts and anything else by what the input asks for.
 */
import { hasOutgrownModel } from '@marnu/maker-shared/contextOverflow'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { OUTSIDE_NEWS } from '../agentSwitch/limits'
import { findBeginning } from '../agentSwitch/switchRows'

/**
 * The latest row that tells how the agent stands with its conversation. The end of the app changes nothing about that, nor
 * does a summary that made no room.
 */
export interface ConversationEnd {
  readonly clientId: string
  readonly role: 'assistant' | 'error' | 'agent_switch' | 'context_rebuild' | 'compact_boundary'
  readonly createdAt: number
  readonly content: JsonRecord
}

export async function readConversationEnd(owner: OwnerWork, sessionId: string): Promise<ConversationEnd | null> {
  // IS matters in the filters: with = a missing reason or trigger would give NULL, and NOT NULL
  // would drop the row. Rows of the same time are settled by rowid, the later one first.
  const row = await owner.db.queryOne<Omit<ConversationEnd, 'content'> & { content: string | null }>(
    `SELECT client_id AS clientId, role, created_at AS createdAt, iif(role = 'assistant', NULL, content) AS content
     FROM messages
     WHERE session_id = ? AND rewind_at IS NULL AND created_at > ?
       AND role IN ('assistant', 'error', 'agent_switch', 'context_rebuild', 'compact_boundary')
       AND NOT (role = 'error' AND json_valid(content) AND content ->> 'reason' IS 'app-exit')
       AND NOT (role = 'compact_boundary' AND json_valid(content) AND content ->> 'trigger' IS 'not-compacted')
       AND NOT (role = 'context_rebuild' AND json_valid(content) AND content ->> 'reason' IS '${OUTSIDE_NEWS}')
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    [sessionId, await findBeginning(owner, sessionId)],
  )
  return row ? { ...row, content: parseJsonRecord(row.content) ?? {} } : null
}

/** The conversation is too long for this input. Nothing has made room in it since. */
export function isContextFull(
  end: ConversationEnd | null,
  { clientId, needsFreshContext = false }: Pick<QueuedAgentInput, 'clientId' | 'needsFreshContext'>,
): boolean {
  // With an error at the end its texts alone decide, whatever the input asks for.
  if (end?.role === 'error') return hasOutgrownModel({ message: '', ...readError(end.content) })
  // A rebuild made for this very input has already given it a fresh context, so trying the input
  // again doesn't ask for another. Without any end the flag alone decides.
  return needsFreshContext && end?.content.sourceUserClientId !== clientId
}

function readError({ message, reason, sdkError }: JsonRecord) {
  const texts = { message: textOf(message), reason: textOf(reason), sdkError: textOf(sdkError) }
  // Missing texts are left out, as an undefined message would overwrite the empty default when
  // spread.
  return Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== undefined))
}
