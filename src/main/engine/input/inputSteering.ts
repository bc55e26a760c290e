import { mayJoin, narrowest } from '@marnu/maker-shared/authority'
import type { Logger } from '../../foundation/types'
import type { InputHooks, InputRecords, LiveSession, SessionHost } from '../contracts'
import { SteerRefusedError } from '../types'
import { toAgentMessage } from './agentMessage'
import { findCommand, noteAnswer } from './dispatch'
import type { ReadReferences } from './inputReferences'
import { findEditable, moveWaiting, setHeld } from './queueEdits'
import type { QueuePartHost } from './queuePart'
import type { Resumption } from './resumption'
import { screenEntry } from './screening'
import type { QueueEntry } from './state'
import { goOn, unpauseWithoutWaiting } from './transitions'

interface SteeringDeps {
  readonly host: Pick<SessionHost, 'getSession'>
  readonly records: Pick<InputRecords, 'persistSteeredInput'>
  readonly hooks: Pick<InputHooks, 'findCommand' | 'screenInput'>
  readonly readReferences: ReadReferences
  readonly log: Logger
}

/** Brings waiting inputs into the turn that runs. Until the agent has read one, it stands in the queue. */
export class Steering {
  readonly #deps: SteeringDeps
  readonly #queue: QueuePartHost
  readonly #resumption: Resumption
  /** Inputs that join the turn that is being dispatched. */
  readonly #joinsOnceTaken: string[] = []

  constructor(deps: SteeringDeps, queue: QueuePartHost, resumption: Resumption) {
    this.#deps = deps
    this.#queue = queue
    this.#resumption = resumption
  }

  /** Without a turn that takes it the input comes next. False when it is not in the queue. */
  steer(clientId: string): boolean {
    const { state, changed, drain } = this.#queue
    if (this.joinTurn(clientId)) return true
    if (!findEditable(state, clientId)) return false
    this.#bringForward(clientId)
    goOn(state)
    this.#resumption.supersede()
    changed()
    drain()
    return true
  }

  /** False when no turn takes it: then nothing has changed. What the user has stopped stays so. */
  joinTurn(clientId: string): boolean {
    const { state, changed } = this.#queue
    if (!findEditable(state, clientId)) return state.steering.has(clientId)
    const session = this.#deps.host.getSession(state.sessionId)
    const isBeginning = state.activeTurn !== null && state.activeTurn.dispatchLifecycle !== 'dispatched'
    const isOpen = state.restore === 'restored' && !state.queueAbortPending
    if (!isOpen || !(isBeginning || (session?.canSteer() && session.isTurnRunning()))) return false
    if (!isBeginning && session && !this.#mayJoin(session, clientId)) return false
    this.#bringForward(clientId)
    state.steering.add(clientId)
    changed()
    if (isBeginning) this.#joinsOnceTaken.push(clientId)
    else void this.#join(clientId)
    return true
  }

  /** Who may do less than the turn would have all of it done: that gets a turn of its own. */
  #mayJoin({ rights }: LiveSession, clientId: string): boolean {
    const entry = findEditable(this.#queue.state, clientId)
    return !entry || mayJoin(rights, entry.item.authority)
  }

  #bringForward(clientId: string): void {
    const { state } = this.#queue
    state.editLocks.delete(clientId)
    setHeld(state, clientId, false)
    moveWaiting(state, clientId, 0)
  }

  /** The dispatch is decided. Without a turn they stay in the queue. */
  joinBegunTurn(): void {
    for (const clientId of this.#joinsOnceTaken.splice(0)) void this.#join(clientId)
  }

  async #join(clientId: string): Promise<void> {
    const { state, changed, drain } = this.#queue
    let entry = state.pendingQueue.find(({ item }) => item.clientId === clientId)
    if (!entry) {
      // Its sender has taken it back.
      state.steering.delete(clientId)
      changed()
      drain()
      return
    }
    try {
      if (await findCommand(this.#deps.hooks, state.sessionId, entry.item)) {
        throw new SteerRefusedError('The app does this itself, after the turn')
      }
      const waiting = entry
      entry = await screenEntry({ hooks: this.#deps.hooks, state, changed }, waiting)
      const screened = entry
      state.pendingQueue = state.pendingQueue.map((other) => (other === waiting ? screened : other))
      if (screened !== waiting) changed()
      if (screened.item.heldBackBy) throw new SteerRefusedError('A plug-in holds it back')
      const session = this.#deps.host.getSession(state.sessionId)
      if (!session?.canSteer()) throw new SteerRefusedError('The agent takes no messages while it works')
      if (!mayJoin(session.rights, entry.item.authority)) throw new SteerRefusedError('The turn may do more')
      await this.#giveTo(session, entry)
      state.pendingQueue = state.pendingQueue.filter(({ item }) => item.clientId !== clientId)
    } catch (error) {
      if (!(error instanceof SteerRefusedError)) await this.#noteDoubt(entry, error)
    }
    state.steering.delete(clientId)
    state.handedOver.delete(clientId)
    unpauseWithoutWaiting(state)
    changed()
    drain()
  }

  async #giveTo(session: LiveSession, entry: QueueEntry): Promise<void> {
    const { state, changed, stored, isCurrent } = this.#queue
    const references = await this.#deps.readReferences([entry.item])
    // From here on a crash can't tell whether the agent has the input. The stored queue must say so first.
    state.handedOver.add(entry.item.clientId)
    changed()
    await stored().catch((error) => {
      throw new SteerRefusedError('The queue could not be stored', { cause: error })
    })
    if (!isCurrent() || state.queueAbortPending) throw new SteerRefusedError('The turn is being stopped')
    const { authority } = entry.item
    if (state.activeTurn) state.activeTurn.rights = narrowest(state.activeTurn.rights, authority)
    await session.steer(toAgentMessage(entry, [], { references }), authority)
    const { activeTurn } = state
    if (activeTurn?.dispatchLifecycle === 'dispatched' && activeTurn.sessionInstanceId === session.instanceId) {
      activeTurn.steered = [...activeTurn.steered, entry]
      noteAnswer(session, session.getTurnGeneration(), () => {
        activeTurn.steered = activeTurn.steered.filter((other) => other !== entry)
        changed()
      })
    }
    // A row that can't be written now is written by the next dispatch, which tells the agent what it may know.
    await this.#persist(entry).catch(() => state.undelivered.push(entry))
  }

  /** What the agent may know belongs to the history, whatever the user does with it now. */
  async #noteDoubt(entry: QueueEntry, error: unknown): Promise<void> {
    const { state } = this.#queue
    this.#deps.log.warn('an input may not have joined the turn', { sessionId: state.sessionId, error })
    const isPersisted = await this.#persist(entry).then(
      () => true,
      () => false,
    )
    const doubtful = { ...entry, isPersisted, mayHaveArrived: true }
    state.pendingQueue = state.pendingQueue.map((other) => (other === entry ? doubtful : other))
  }

  #persist({ item }: QueueEntry): Promise<void> {
    return this.#deps.records.persistSteeredInput(this.#queue.state.sessionId, item)
  }
}
