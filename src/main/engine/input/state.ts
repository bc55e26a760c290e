import { isUserSpeaking, type TurnRights } from '@marnu/maker-shared/authority'
import type { InputQueueProjection, InputRecovery, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { StoredQueuedInput } from '../contracts'
import { inputJson } from './inputJson'

/** An input with what is known of its earlier tries. */
export interface QueueEntry {
  readonly item: QueuedAgentInput
  /** It came out of a stored queue. */
  readonly isRestored?: boolean
  /** Its user row stands, or may stand, in the history. */
  readonly isPersisted?: boolean
  /** The agent may have it from an earlier try. */
  readonly mayHaveArrived?: boolean
  /** The user does not want it done any more. */
  readonly isStopped?: boolean
  /** The live session that knows of it, and may not have written it down: its turn was stopped before an answer. */
  readonly heardBy?: string
}

type DispatchLifecycle = 'persisting' | 'awaiting-dispatch-hooks' | 'sending' | 'dispatched'

/** The input that is being dispatched, or whose turn runs. */
export interface ActiveInputTurn {
  entry: QueueEntry
  readonly sinceMs: number
  /** The least of all that the agent got in it. */
  rights: TurnRights
  dispatchLifecycle: DispatchLifecycle
  /** The user has read that somebody takes his time to look at it: neither the history nor the agent has it. */
  isHeldUp?: boolean
  /** Earlier inputs that the agent gets together with this one, or knows of without having written them down. */
  earlier: readonly QueueEntry[]
  /** Inputs that joined the turn. The agent has not said anything since. */
  steered: readonly QueueEntry[]
  /** The live session that was asked to take the input. */
  sessionInstanceId: string | null
  vendorTurnGeneration: number | null
  /** The agent has begun to answer: from now on its own record of the conversation holds the input. */
  isAnswered: boolean
}

type Recovery =
  | { readonly kind: 'queue-head'; readonly clientId: string }
  /**
   * `wasTaken`: the agent has the input, its turn failed. `isForgotten`: and it may not remember. `goesOnAfresh`: it had
   * begun to work, with these rights, when the conversation became too long.
   */
  | {
      readonly kind: 'active-turn'
      readonly entry: QueueEntry
      readonly wasTaken: boolean
      readonly isForgotten?: boolean
      readonly goesOnAfresh?: TurnRights
    }

/** Everything that is known of one session's inputs. */
export interface AgentInputState {
  readonly sessionId: string
  restore: 'not-attempted' | 'running' | 'failed' | 'restored'
  pendingQueue: QueueEntry[]
  activeTurn: ActiveInputTurn | null
  /** The agent summarizes its context, or is being started for that. */
  isCompacting: boolean
  /** Messages are taken out of the conversation. */
  isHistoryChanging: boolean
  /** Inputs in the history that the agent never had, or may not remember. The next one brings them along. */
  undelivered: QueueEntry[]
  recovery: Recovery | null
  /** Inputs of the queue that the agent gets into its running turn. */
  readonly steering: Set<string>
  /** Those of them that the agent may have by now. The others are still being looked at. */
  readonly handedOver: Set<string>
  /** Who takes his time to look at an input; null for nobody. */
  heldUpBy: string | null
  /** Until when an input stays because somebody edits it, by client id. */
  readonly editLocks: Map<string, number>
  queuePaused: boolean
  queuePausedByRestore: boolean
  /** A stop of the running turn has not settled. */
  queueAbortPending: boolean
  error: string | null
  errorReason: string | null
  readonly recentEnqueuedClientIds: Set<string>
}

export function createInitialInputState(sessionId: string): AgentInputState {
  return {
    sessionId,
    restore: 'not-attempted',
    pendingQueue: [],
    activeTurn: null,
    isCompacting: false,
    isHistoryChanging: false,
    undelivered: [],
    recovery: null,
    steering: new Set(),
    handedOver: new Set(),
    heldUpBy: null,
    editLocks: new Map(),
    queuePaused: false,
    queuePausedByRestore: false,
    queueAbortPending: false,
    error: null,
    errorReason: null,
    recentEnqueuedClientIds: new Set(),
  }
}

export const isUserInput = ({ authority }: QueuedAgentInput): boolean => isUserSpeaking(authority)

export const isOfGuest = ({ sharedTaskAuthor }: QueuedAgentInput, memberId: string): boolean =>
  sharedTaskAuthor?.memberId === memberId

/** The input that goes to the agent next. */
export function nextEntry({ pendingQueue, steering }: AgentInputState): QueueEntry | undefined {
  return pendingQueue.find(({ item }) => !item.isHeld && !steering.has(item.clientId))
}

/** Something is left that could begin a turn, one that is just joining the running turn included: that can fail. */
export function hasWaiting({ pendingQueue }: AgentInputState): boolean {
  return pendingQueue.some(({ item }) => !item.isHeld)
}

export function isBeingEdited({ editLocks }: AgentInputState, clientId: string, now: number): boolean {
  return (editLocks.get(clientId) ?? 0) > now
}

/** Before this the turn can be cancelled without asking the agent. */
export function isActiveTurnBeforeVendorDispatch(turn: ActiveInputTurn): boolean {
  return turn.sessionInstanceId === null
}

export function hasKnownClientId(state: AgentInputState, clientId: string): boolean {
  const { recovery } = state
  return (
    state.recentEnqueuedClientIds.has(clientId) ||
    state.activeTurn?.entry.item.clientId === clientId ||
    (recovery?.kind === 'active-turn' && recovery.entry.item.clientId === clientId) ||
    [...state.pendingQueue, ...state.undelivered].some(({ item }) => item.clientId === clientId)
  )
}

/** How far an input had come when it was stored. */
type DeliveryMarks = Pick<StoredQueuedInput, 'delivery' | 'failure'>

interface SnapshotItem {
  readonly item: QueuedAgentInput
  readonly marks?: DeliveryMarks
}

/**
 * What must survive a crash, as JSON: every input that the agent does not have for certain, in order. Until it answers, it
 * may not have written down what it was asked.
 */
export function computeQueueSnapshot(state: AgentInputState): string {
  const { activeTurn, recovery, error: message, errorReason: reason } = state
  // An agent that ends at rest has written down what it knows.
  const items: SnapshotItem[] = state.undelivered.filter(({ heardBy }) => activeTurn || !heardBy).map(toContext)
  if (recovery?.kind === 'active-turn' && !recovery.wasTaken) {
    const { item, mayHaveArrived } = recovery.entry
    items.push({ item, marks: { delivery: mayHaveArrived ? 'unknown' : 'failed', failure: { message, reason } } })
  } else if (recovery?.kind === 'active-turn' && recovery.isForgotten) items.push(toContext(recovery.entry))
  if (activeTurn?.dispatchLifecycle === 'dispatched') {
    const { isAnswered, earlier, entry: own, steered } = activeTurn
    const entries = isAnswered ? steered : [...earlier, own, ...steered]
    items.push(...entries.map((entry) => toContext(state.queueAbortPending ? { ...entry, isStopped: true } : entry)))
  } else if (activeTurn) items.push(toStored(activeTurn.entry, activeTurn.dispatchLifecycle !== 'persisting'))
  items.push(...state.pendingQueue.map((entry) => toStored(entry, state.handedOver.has(entry.item.clientId))))
  // A schedule makes its inputs anew.
  const kept = items.filter(({ item }) => item.origin?.kind !== 'scheduler')
  return `[${kept.map(({ item, marks }) => withMarks(inputJson(item), marks)).join(',')}]`
}

function withMarks(json: string, marks: DeliveryMarks | undefined): string {
  return marks ? `${json.slice(0, -1)},${JSON.stringify(marks).slice(1)}` : json
}

function toContext({ item, isStopped }: QueueEntry): SnapshotItem {
  return { item, marks: { delivery: isStopped ? 'stopped' : 'interrupted' } }
}

function toStored({ item, mayHaveArrived }: QueueEntry, isOnItsWay = false): SnapshotItem {
  return mayHaveArrived || isOnItsWay ? { item, marks: { delivery: 'unknown' } } : { item }
}

export function projectState(
  state: AgentInputState,
  { canSteer, rights, now }: { readonly canSteer: boolean; readonly rights?: TurnRights; readonly now: number },
): InputQueueProjection {
  return {
    sessionId: state.sessionId,
    pendingQueue: state.pendingQueue.map(({ item }) => item),
    queuePaused: state.queuePaused,
    queueAbortPending: state.queueAbortPending,
    steeringQueueClientIds: [...state.steering],
    editingClientIds: [...state.editLocks.keys()].filter((clientId) => isBeingEdited(state, clientId, now)),
    canSteer,
    recovery: state.recovery && projectRecovery(state.recovery),
    error: state.error,
    errorReason: state.errorReason,
    clearBoundaryMs: null,
    activeClientId: state.activeTurn?.entry.item.clientId ?? null,
    ...(state.activeTurn && { activeSinceMs: state.activeTurn.sinceMs, ...senderOf(state.activeTurn) }),
    ...(rights && { rights }),
    ...(state.heldUpBy !== null && { heldUpBy: state.heldUpBy }),
  }
}

function senderOf({ entry, steered }: ActiveInputTurn): Pick<InputQueueProjection, 'activeGuestId' | 'activeDeviceId'> {
  const activeDeviceId = entry.item.sourceDevice?.deviceId
  if (activeDeviceId !== undefined) {
    return steered.every(({ item }) => item.sourceDevice?.deviceId === activeDeviceId) ? { activeDeviceId } : {}
  }
  const activeGuestId = entry.item.sharedTaskAuthor?.memberId
  const isAlone = activeGuestId !== undefined && steered.every(({ item }) => isOfGuest(item, activeGuestId))
  return isAlone ? { activeGuestId } : {}
}

function projectRecovery(recovery: Recovery): InputRecovery {
  if (recovery.kind === 'queue-head') return recovery
  const { item } = recovery.entry
  return { kind: recovery.kind, clientId: item.clientId, item }
}
