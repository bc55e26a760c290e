import { createHash } from 'node:crypto'
import type { Conversation } from './core/conversations'

/** Of the input that a message becomes. The same for the same message: what a platform sends again begins no second turn. */
export function clientIdOf(
  { channel, botContextId, userId }: Omit<Conversation, 'scopeKey'>,
  messageId: string,
): string {
  const hash = createHash('sha256')
    .update(JSON.stringify([botContextId, userId, messageId]))
    .digest('hex')
  return `im-${channel}-${hash.slice(0, 32)}`
}
