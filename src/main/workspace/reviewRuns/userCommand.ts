/*
 * Stores a user's command as a message of the session and then tells the listeners about it. The
 * client id makes a repeated call harmless: when a row has it, nothing is written or pushed.
 */
import { randomUUID } from 'node:crypto'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'

/** Keeps a command of the user in the conversation, though no agent gets it. False when it stands there already. */
export async function storeCommand(
  { db, push }: OwnerWork,
  sessionId: string,
  { clientId, persistedContent, text, chatMessage }: QueuedAgentInput,
): Promise<boolean> {
  const known = await db.queryOne('SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?', [
    sessionId,
    clientId,
  ])
  if (known) return false
  const id = randomUUID()
  // Id and time are fixed before the write, so a repeated attempt stores the same message, not a
  // second one.
  const createdAt = Date.now()
  await repeatAfterLoss(() =>
    db.tx('message.store', {
      id,
      sessionId,
      clientId,
      role: 'user',
      content: persistedContent,
      createdAt,
      preview: { text, role: 'user' },
    }),
  )
  const { content } = chatMessage
  const message = {
    id,
    clientId,
    role: 'user',
    content,
    persistedContent,
    createdAt: new Date(createdAt).toISOString(),
  }
  // Pushed only after the write has succeeded, with the same id and time as the row.
  push(sessionChannels.localDb.messages.onCreated, { sessionId, message })
  push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { preview: text } })
  return true
}
