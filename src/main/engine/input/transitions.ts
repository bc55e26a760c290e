import type { StoredQueuedInput } from '../contracts'
import { MAX_RECENT_CLIENT_IDS } from './limits'
import { type AgentInputState, hasKnownClientId, isUserInput, type QueueEntry } from './state'

/** The user wants the session to go on: an input that failed without reaching the agent comes first again. */
export function goOn(state: AgentInputState, { repeatFailedTurn = false } = {}): void {
  const { recovery } = state
  if (recovery?.kind === 'active-turn' && (repeatFailedTurn || !recovery.wasTaken)) {
    const { entry, wasTaken } = recovery
    state.pendingQueue.unshift({ ...entry, mayHaveArrived: wasTaken || entry.mayHaveArrived === true })
  } else if (recovery?.kind === 'active-turn' && recovery.isForgotten) state.undelivered.push(recovery.entry)
  clearFailure(state)
  unpause(state)
}

/** The user has read the error and does not want the input tried again. */
export function dismissError(state: AgentInputState): void {
  const { recovery } = state
  state.error = null
  state.errorReason = null
  if (recovery?.kind === 'active-turn') {
    if (!recovery.wasTaken || recovery.isForgotten) state.undelivered.push(recovery.entry)
    state.recovery = null
  } else if (recovery) {
    // The failed input stands in the queue: the user resumes the queue or drops the input.
    state.queuePaused = true
  }
}

/** Takes a waiting input out, and with it whatever held the queue because of it. */
export function removeWaiting(state: AgentInputState, clientId: string): QueueEntry | undefined {
  const entry = state.pendingQueue.find(({ item }) => item.clientId === clientId)
  if (!entry) return undefined
  state.pendingQueue = state.pendingQueue.filter((other) => other !== entry)
  if (state.recovery?.kind === 'queue-head' && state.recovery.clientId === clientId) clearFailure(state)
  if (!state.pendingQueue.length) unpause(state)
  return entry
}

const APP_ENDED = {
  message: 'The app ended while this message was on its way to the agent.',
  reason: 'DISPATCH_INTERRUPTED',
}

/** Puts the stored inputs before those that came meanwhile. */
export function installStoredQueue(state: AgentInputState, stored: readonly StoredQueuedInput[]): void {
  const goesOn = state.pendingQueue.some(({ item }) => isUserInput(item))
  const waiting: QueueEntry[] = []
  for (const { delivery, failure = APP_ENDED, ...item } of stored) {
    if (hasKnownClientId(state, item.clientId)) continue
    rememberClientId(state, item.clientId)
    const entry = {
      item,
      isRestored: true,
      isPersisted: delivery === 'unknown' || delivery === 'failed',
      mayHaveArrived: delivery === 'unknown',
    }
    if (delivery === 'stopped') state.undelivered.push(entry)
    else if (delivery && !state.recovery) {
      state.recovery = { kind: 'active-turn', entry, wasTaken: false }
      state.error = failure.message
      state.errorReason = failure.reason
    } else waiting.push(entry)
  }
  state.pendingQueue.unshift(...waiting)
  // No agent begins to work by itself because the app was started.
  state.queuePaused = waiting.length > 0
  state.queuePausedByRestore = state.queuePaused
  if (goesOn) goOn(state)
}

export function rememberClientId(state: AgentInputState, clientId: string): void {
  const recent = state.recentEnqueuedClientIds
  recent.add(clientId)
  const [oldest] = recent
  if (recent.size > MAX_RECENT_CLIENT_IDS && oldest !== undefined) recent.delete(oldest)
}

function clearFailure(state: AgentInputState): void {
  Object.assign(state, { error: null, errorReason: null, recovery: null })
}

function unpause(state: AgentInputState): void {
  Object.assign(state, { queuePaused: false, queuePausedByRestore: false })
}
