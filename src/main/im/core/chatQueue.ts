import type { InputCoordinator } from '../../engine'

/** What chats need of the queue in which their messages wait for a session. */
export type ChatQueue = Pick<
  InputCoordinator,
  | 'enqueue'
  | 'whenStored'
  | 'ensureQueueRestored'
  | 'shouldQueueNewTurn'
  | 'getProjection'
  | 'follow'
  | 'currentOf'
  | 'getActiveInputClientIds'
  | 'resume'
  | 'stop'
  | 'drop'
>

/** Whether the agent works on a message now. */
export const isAtWork = (
  queue: Pick<ChatQueue, 'currentOf' | 'getActiveInputClientIds'>,
  { sessionId, clientId }: { readonly sessionId: string; readonly clientId: string },
): boolean => queue.getActiveInputClientIds(sessionId).includes(queue.currentOf(sessionId, clientId))
