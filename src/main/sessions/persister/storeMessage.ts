/*
 * Writes one message to the owner's database and then tells the windows about it. The preview is
 * worked out first, so that it goes into the same transaction as the row, and the pushes come
 * last, so that they show only what was stored.
 */
import { randomUUID } from 'node:crypto'
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'
import type { OwnerWork } from '../../foundation/ownerWork'
import { extractMessagePreview } from '../rows/previewText'
import { toSessionMessage } from '../rows/storedMessage'

export interface MessageWrite {
  readonly sessionId: string
  readonly clientId: string
  readonly role: MessageRole
  readonly content: string
  readonly createdAt: number
  readonly toolUseId?: string | undefined
  readonly agentMeta?: AgentMeta | null | undefined
  /** Lists show this message as the session's latest. */
  readonly isPreview?: boolean
}

/** Writes a row, or what it has become. `silent` is for what the windows have already from its events. */
export async function storeMessage(owner: OwnerWork, message: MessageWrite, { silent = false } = {}): Promise<void> {
  const { sessionId, clientId, role, content, createdAt, toolUseId = null } = message
  const preview = message.isPreview ? await extractMessagePreview(content, role) : null
  // Metadata without any keys is stored as null, just as if there were none.
  const agentMeta = message.agentMeta && Object.keys(message.agentMeta).length ? message.agentMeta : null
  // The id is new at each call, so a message that is written again can be known only by its
  // clientId.
  const stored = await owner.db.tx('message.store', {
    id: randomUUID(),
    sessionId,
    clientId,
    role,
    content,
    toolUseId,
    agentMeta: agentMeta && JSON.stringify(agentMeta),
    createdAt,
    preview: preview ? { text: preview, role } : null,
  })
  // When the transaction gives nothing back, no window hears of the message.
  if (!stored || silent) return
  const { localDb } = sessionChannels
  const shown = toSessionMessage({ ...stored, clientId, role, content, toolUseId, createdAt })
  owner.push(localDb.messages.onCreated, { sessionId, message: shown })
  if (preview) owner.push(localDb.sessionsPush.onPatched, { sessionId, patch: { preview } })
}
