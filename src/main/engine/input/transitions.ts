import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { StoredQueuedInput, TurnOutcome } from '../contracts'
import { MAX_RECENT_CLIENT_IDS } from '../limits'
import { isAgentCommand, isForUser } from './agentMessage'
import { goesOnAfresh } from './resumptionPlan'
import {
  type ActiveInputTurn,
  type AgentInputState,
  hasKnownClientId,
  hasWaiting,
  isUserInput,
  nextEntry,
  type QueueEntry,
} from './state'

/** The user wants the session to go on: an input that failed without reaching the agent comes first again. */
export function goOn(state: AgentInputState, { repeatFailedTurn = false } = {}): void {
  const { recovery } = state
  if (recovery?.kind === 'active-turn' && (repeatFailedTurn || !recovery.wasTaken)) {
    const { entry, wasTaken } = recovery
    // An agent that is told twice to go on takes no harm.
    const mayHaveArrived = !entry.item.autoResume && (wasTaken || entry.mayHaveArrived === true)
    state.pendingQueue.unshift({ ...entry, mayHaveArrived })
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
    if (!recovery.wasTaken || recovery.isForgotten) state.undelivered.push({ ...recovery.entry, isStopped: true })
    state.recovery = null
  } else if (recovery) {
    // The failed input stands in the queue: the user resumes the queue or drops the input.
    state.queuePaused = true
  }
}

export type TurnResult = Omit<TurnOutcome, 'turnGeneration' | 'sessionInstanceId'>

/** The active turn is over. What its agent may have forgotten with it is told again. */
export function settleTurn(state: AgentInputState, turn: ActiveInputTurn, outcome: TurnResult): void {
  const { kind, message, reason, mustRepeatInput = false } = outcome
  const wasStopped = state.queueAbortPending
  // A turn that was stopped and broke off has taken its agent along.
  const wasCutOff = kind === 'cancelled' && reason !== undefined && !turn.isAnswered
  const isForgotten = mustRepeatInput || wasCutOff
  state.activeTurn = null
  state.queueAbortPending = false
  if (isForgotten) state.undelivered.push(...turn.earlier)
  // What it read last may be lost with what it would have said to it.
  const unheard = kind === 'done' ? [] : turn.steered.map((entry) => ({ ...entry, isStopped: kind === 'cancelled' }))
  if (!wasStopped && kind === 'error') {
    state.error = redactSensitiveText(message || 'Turn ended with an error')
    state.errorReason = reason ?? null
    state.recovery = {
      kind: 'active-turn',
      entry: turn.entry,
      wasTaken: true,
      isForgotten,
      ...(goesOnAfresh(turn, outcome) && { goesOnAfresh: turn.rights }),
    }
    state.undelivered.push(...unheard)
    return
  }
  if (isForgotten) state.undelivered.push({ ...turn.entry, isStopped: true })
  else if (kind === 'cancelled' && !turn.isAnswered && turn.sessionInstanceId !== null) {
    const heard = { isStopped: true, heardBy: turn.sessionInstanceId }
    state.undelivered.push(...[...turn.earlier, turn.entry].map((entry) => ({ ...entry, ...heard })))
  }
  state.undelivered.push(...unheard)
  // Somebody stopped the turn from elsewhere: what waits does not start by itself either.
  if (!wasStopped && kind === 'cancelled') state.queuePaused = state.pendingQueue.length > 0
}

/**
 * The agent has an input, and the earlier ones that came along. What the user said and it may not know waits for the user's
 * next message. What others said goes to the agent once more, in a turn of its own, unless somebody has stopped it.
 */
export function settleUndelivered(state: AgentInputState, { entry, earlier }: ActiveInputTurn): void {
  const left = state.undelivered.filter((other) => !earlier.includes(other))
  if (isAgentCommand(entry.item)) return
  state.undelivered = left.filter(({ item }) => isForUser(item))
  const again = left.filter(({ item, isStopped }) => !isForUser(item) && !item.autoResume && !isStopped)
  state.pendingQueue.push(...again.map((other) => ({ ...other, mayHaveArrived: true })))
  keepStopped(state)
}

/** What others say while a stop is under way begins no turn after it, unless the user has said something since. */
export function keepStopped(state: AgentInputState): void {
  const { queueAbortPending, pendingQueue } = state
  const goesOn = pendingQueue.some(({ item }) => !item.isHeld && isUserInput(item))
  if (queueAbortPending && hasWaiting(state) && !goesOn) state.queuePaused = true
}

/** The conversation was too long for the input, and nobody need hear of that. */
export function repeatAfresh(state: AgentInputState, entry: QueueEntry): void {
  clearFailure(state)
  state.pendingQueue.unshift({ ...entry, item: { ...entry.item, needsFreshContext: true } })
}

/** The failed turn goes on by itself, with this input. */
export function letTurnGoOn(state: AgentInputState, continuation: QueuedAgentInput): void {
  goOn(state)
  rememberClientId(state, continuation.clientId)
  // One that waits from an earlier turn has nothing to add.
  const others = state.pendingQueue.filter(({ item }) => !item.autoResumeInfo)
  state.pendingQueue = [{ item: continuation }, ...others]
}

/** Shows the error of a turn that was to continue by itself, and that the user has called off. */
export function showHeldError(state: AgentInputState, entry: QueueEntry): void {
  const { error } = entry.item.autoResumeInfo ?? {}
  if (!error) return
  state.error = redactSensitiveText(error.message)
  state.errorReason = error.reason ?? null
  state.recovery = { kind: 'active-turn', entry, wasTaken: true }
}

/** Takes a waiting input out, and with it whatever held the queue because of it. */
export function removeWaiting(state: AgentInputState, clientId: string): QueueEntry | undefined {
  const entry = state.pendingQueue.find(({ item }) => item.clientId === clientId)
  if (!entry) return undefined
  state.pendingQueue = state.pendingQueue.filter((other) => other !== entry)
  if (state.recovery?.kind === 'queue-head' && state.recovery.clientId === clientId) clearFailure(state)
  state.editLocks.delete(clientId)
  unpauseWithoutWaiting(state)
  return entry
}

/** A pause is for what waits. */
export function unpauseWithoutWaiting(state: AgentInputState): void {
  if (!hasWaiting(state)) unpause(state)
}

/** These are no longer part of the conversation: nobody tries them again, and the agent hears nothing of them. */
export function forgetInputs(state: AgentInputState, clientIds: readonly string[]): void {
  const { recovery } = state
  state.undelivered = state.undelivered.filter(({ item }) => !clientIds.includes(item.clientId))
  if (recovery?.kind === 'active-turn' && clientIds.includes(recovery.entry.item.clientId)) clearFailure(state)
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
    const again = state.pendingQueue.find((entry) => entry.item.clientId === item.clientId)
    if (again) {
      // Its sender was not sure that it had come here. It takes the place of the stored one, with its past.
      const known = { ...again, isRestored: true, mayHaveArrived: delivery === 'unknown' }
      state.pendingQueue = state.pendingQueue.map((entry) => (entry === again ? known : entry))
    }
    if (hasKnownClientId(state, item.clientId)) continue
    rememberClientId(state, item.clientId)
    const entry = {
      item,
      isRestored: true,
      // One that was joining a turn has no row before it has.
      isPersisted: delivery === 'failed',
      mayHaveArrived: delivery === 'unknown',
      isStopped: delivery === 'stopped',
    }
    if (delivery === 'stopped' || delivery === 'interrupted') state.undelivered.push(entry)
    else if (delivery && !state.recovery) {
      state.recovery = { kind: 'active-turn', entry, wasTaken: false }
      state.error = failure.message
      state.errorReason = failure.reason
    } else waiting.push(entry)
  }
  state.pendingQueue.unshift(...waiting)
  // No agent begins to work by itself because the app was started, unless the user knows since when it waits for what.
  const next = nextEntry(state)
  state.queuePaused = next !== undefined && next.item.autoResumeInfo?.kind !== 'usage-limit'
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
