import type { Conversation } from '../core/conversations'
import type { Lane } from './window'

const PREFIX = 'group:'

/** How a group stands in the place of a person: no id of a person looks like it. */
export const groupUserId = (chatId: string): string => PREFIX + chatId

/** The group of a conversation, or nothing for a private one. */
export const groupOf = (userId: string): string | undefined =>
  userId.startsWith(PREFIX) ? userId.slice(PREFIX.length) : undefined

/** Under which name the messages are kept that a bot hears. */
export const providerOf = ({ channel, botContextId }: Pick<Conversation, 'channel' | 'botContextId'>): string =>
  `${channel}:${botContextId}`

export function laneOf(conversation: Conversation): Lane | undefined {
  const chatId = groupOf(conversation.userId)
  return chatId === undefined
    ? undefined
    : { provider: providerOf(conversation), chatId, threadId: conversation.scopeKey }
}
