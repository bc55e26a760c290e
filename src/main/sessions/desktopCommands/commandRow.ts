import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { createId } from '@paralleldrive/cuid2'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { storeMessage } from '../persister/storeMessage'

/** Keeps a command of the user in the conversation, though no agent gets it. False when it stands there already. */
export async function keepCommand(
  owner: OwnerWork,
  sessionId: string,
  { clientId, persistedContent: content }: Pick<QueuedAgentInput, 'clientId' | 'persistedContent'>,
): Promise<boolean> {
  const known = await owner.db.queryOne('SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?', [
    sessionId,
    clientId,
  ])
  if (known) return false
  const message = { sessionId, clientId, role: 'user', content, createdAt: Date.now(), isPreview: true } as const
  await repeatAfterLoss(() => storeMessage(owner, message))
  return true
}

/** Says below the command why it did nothing. */
export async function tellFailure(owner: OwnerWork, sessionId: string, error: unknown): Promise<void> {
  const content = JSON.stringify({ message: errorText(error) })
  const message = { sessionId, clientId: createId(), role: 'error', content, createdAt: Date.now() } as const
  await repeatAfterLoss(() => storeMessage(owner, message))
}
