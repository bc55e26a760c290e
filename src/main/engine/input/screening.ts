import type { InputHooks } from '../contracts'
import { isUserInput, type QueueEntry } from './state'

/**
 * An input as it goes on, once those who may rule on the user's words have had their say. Each input comes here once: what
 * the agent may know can't be unsaid, and what was changed is no longer the user's.
 */
export async function screenEntry(
  { screenInput }: Pick<InputHooks, 'screenInput'>,
  sessionId: string,
  entry: QueueEntry,
): Promise<QueueEntry> {
  if (!isUserInput(entry.item) || entry.isPersisted || entry.mayHaveArrived) return entry
  const item = await screenInput.call(sessionId, entry.item)
  return item ? { ...entry, item: item.heldBackBy ? { ...item, isHeld: true } : item } : entry
}
