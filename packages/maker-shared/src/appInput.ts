import type { QueuedAgentInput, SessionCreateOptions } from './inputQueue'
import { encodePersistedUserContent } from './persistedUserContent'
import type { PersistedUserContent } from './userContent'

interface AppMessage
  extends Pick<
    QueuedAgentInput,
    'authority' | 'origin' | 'originalSyntheticTrigger' | 'imSource' | 'hookSource' | 'sourcePlugin' | 'files'
  > {
  readonly clientId: string
  /** What the agent reads. */
  readonly text: string
  /** What the conversation keeps. */
  readonly kept: string
  /** What the queue shows; else what is kept. */
  readonly label?: string
  readonly createOpts: SessionCreateOptions
  /** As the conversation keeps what came with it. */
  readonly attached?: Pick<PersistedUserContent, 'images' | 'files'>
}

/** A message that the app puts into a session's queue, for the user or for another session. */
export function createAppInput({
  clientId,
  text,
  kept,
  label = kept,
  createOpts,
  attached,
  files,
  ...about
}: AppMessage): QueuedAgentInput {
  const persistedContent = encodePersistedUserContent({ text: kept, ...attached })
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
    ...(files?.length && { files }),
  }
}
