import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'

interface UnseenInput {
  /** The messages that were there when the reader left the end. */
  readonly prevIds: ReadonlySet<string>
  readonly messages: readonly SessionMessage[]
  readonly nearBottom: boolean
  readonly isLocalUserSend: (message: SessionMessage) => boolean
}

/** How many messages have come in below while the reader looks further up. */
export function countUnseenMessagesBelow({ prevIds, messages, nearBottom, isLocalUserSend }: UnseenInput): number {
  if (nearBottom) return 0
  const lastSeen = messages.findLastIndex(({ clientId }) => prevIds.has(clientId))
  if (prevIds.size > 0 && lastSeen < 0) return 0
  return messages.slice(lastSeen + 1).filter((message) => {
    if (message.agentMeta?.isSyntheticTrigger === true || message.parentToolUseId) return false
    if (message.role === 'user') return prevIds.size > 0 && !isLocalUserSend(message)
    return ['assistant', 'ask_user', 'plan_review'].includes(message.role)
  }).length
}

export function isLocalUserSend({ role, isLocalSend }: SessionMessage): boolean {
  return role === 'user' && isLocalSend === true
}
