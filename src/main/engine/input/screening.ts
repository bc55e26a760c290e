import type { InputHooks } from '../contracts'
import { type AgentInputState, isUserInput, type QueueEntry } from './state'

interface Screening {
  readonly hooks: Pick<InputHooks, 'screenInput'>
  readonly state: AgentInputState
  /** Tells windows. */
  readonly changed: () => void
}

/**
 * An input as it goes on, once those who may rule on the user's words have had their say. Each input comes here once: what
 * the agent may know can't be unsaid, and what was changed is no longer the user's.
 */
export async function screenEntry(
  { hooks, state, changed }: Screening,
  entry: QueueEntry,
  /** Somebody takes his time to look at it, and the user is told so. */
  onWait = () => {},
): Promise<QueueEntry> {
  if (!isUserInput(entry.item) || entry.isPersisted || entry.mayHaveArrived) return entry
  const tellWait = (who: string | null) => {
    if (state.heldUpBy === who) return
    state.heldUpBy = who
    changed()
  }
  try {
    const item = await hooks.screenInput.call(state.sessionId, entry.item, (who) => {
      onWait()
      tellWait(who)
    })
    return item ? { ...entry, item: item.heldBackBy ? { ...item, isHeld: true } : item } : entry
  } finally {
    tellWait(null)
  }
}
