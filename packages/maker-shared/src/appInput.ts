import type { QueuedAgentInput, SessionCreateOptions } from './inputQueue'
import { encodePersistedUserContent } from './persistedUserContent'

interface AppMessage extends Pick<QueuedAgentInput, 'authority' | 'origin' | 'originalSyntheticTrigger'> {
  readonly clientId: string
  /** What the agent reads. */
  readonly text: string
  /** What the conversation keeps. */
  readonly kept: string
  /** What the queue shows; else what is kept. */
  readonly label?: string
  readonly createOpts: SessionCreateOptions
}

/** A message that the app puts into a session's queue, for the user or for another session. */
export function createAppInput({
  clientId,
  text,
  kept,
  label = kept,
  createOpts,
  ...about
}: AppMessage): QueuedAgentInput {
  const persistedContent = encodePersistedUserContent({ text: kept })
  return {
    ...about,
    clientId,
    text,
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: label,
      createdAt: new Date().toISOString(),
      persistedContent,
      isPendingPersist: true,
      agentMeta: about,
    },
    createOpts,
  }
}
