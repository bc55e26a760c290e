import { type AgentEvent, isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import type { Logger } from '../../foundation/types'
import type { AgentSessionHandle } from '../types'

interface TurnStreamHost {
  readonly handle: Pick<AgentSessionHandle, 'events' | 'isTurnRunning'>
  readonly logger: Logger
  /** False while what still comes belongs to a turn that was ended. */
  mayAgentBeginTurn(): boolean
  onTurnBegan(generation: number): void
  /** The turn that began last was none after all. */
  onTurnWithdrawn(): void
  /** Any event, also one that is dropped. */
  onActivity(): void
  onEvent(event: SessionEvent, generation: number, isTerminal: boolean): void
}

/** Steps after which a stream that yielded nothing new has nothing more at hand. */
const QUIET_STEPS = 8

/** Cuts the agent's stream of events into turns, each with a generation and exactly one terminal event. */
export class TurnStream {
  #turnGeneration = 0
  #terminalEventObservedGeneration: number | undefined
  /** The generation of a send that the agent has not taken yet. */
  #unacceptedSendGeneration: number | undefined
  /** Events of a turn whose acceptance was not announced yet. */
  #heldEvents: SessionEvent[] | undefined
  #eventsRead = 0
  #answeredGeneration = 0
  readonly #host: TurnStreamHost

  constructor(host: TurnStreamHost) {
    this.#host = host
  }

  get turnGeneration(): number {
    return this.#turnGeneration
  }

  /** A turn began whose terminal event was not seen yet. */
  hasUnsettledTurn(): boolean {
    return this.#turnGeneration > 0 && this.#terminalEventObservedGeneration !== this.#turnGeneration
  }

  get isAnswered(): boolean {
    return this.#answeredGeneration === this.#turnGeneration
  }

  isAgentBusy(): boolean {
    return this.hasUnsettledTurn() || this.#host.handle.isTurnRunning()
  }

  /** Resolves when the stream has ended, with what broke it off. */
  async readEvents(): Promise<{ readonly failure?: unknown }> {
    try {
      for await (const event of this.#host.handle.events) {
        this.#eventsRead += 1
        if (this.#heldEvents) this.#heldEvents.push(event)
        else this.receive(event)
      }
      return {}
    } catch (failure) {
      return { failure }
    }
  }

  /** Reads what the stream has at hand, so that leftovers of the last turn are not taken for the next one's. */
  async readLeftovers(): Promise<void> {
    let seen = this.#eventsRead
    for (let quiet = 0; quiet < QUIET_STEPS; quiet++) {
      await Promise.resolve()
      if (this.#eventsRead !== seen) quiet = 0
      seen = this.#eventsRead
    }
  }

  receive(event: SessionEvent): void {
    if (this.#isProviderInitiatedTurnStart(event)) this.#beginTurn()
    const generation = this.#turnGeneration
    if (isAnswer(event)) this.#answeredGeneration = generation
    const isTerminal = event.turnScope !== 'background' && isTerminalTurnEvent(event)
    const isLate = isTerminal && this.#terminalEventObservedGeneration === generation
    if (isTerminal) this.#terminalEventObservedGeneration = generation
    this.#host.onActivity()
    if (isLate) {
      this.#host.logger.debug('dropped a late terminal event', { type: event.type, generation })
      return
    }
    const isOver = !isTerminal && this.#terminalEventObservedGeneration === generation
    this.#host.onEvent(isOver ? asOver(event) : event, generation, isTerminal)
  }

  /** Begins the turn of a send. Its events are held until the agent has taken the input. */
  beginSend(): number {
    const generation = this.#beginTurn()
    this.#unacceptedSendGeneration = generation
    this.#heldEvents = []
    return generation
  }

  /** The agent took the input; `announce` runs before anybody hears of the turn. */
  async acceptSend(announce: () => Promise<void>): Promise<void> {
    this.#unacceptedSendGeneration = undefined
    await announce()
    this.#releaseHeldEvents()
  }

  /** The agent did not take the input: nothing of its turn was ever shown. */
  withdrawSend(): void {
    if (this.#unacceptedSendGeneration === undefined) return
    this.#terminalEventObservedGeneration = this.#unacceptedSendGeneration
    this.#unacceptedSendGeneration = undefined
    this.#host.onTurnWithdrawn()
    // An agent that runs all the same is busy with a turn of its own.
    this.#releaseHeldEvents((event) => isNewsOfOtherWork(event) || this.#host.handle.isTurnRunning())
  }

  /** Gives a turn that will get no terminal event this one. A send that was never accepted has none. */
  endOpenTurn(terminalEvent: AgentEvent): void {
    this.withdrawSend()
    this.#releaseHeldEvents()
    if (this.hasUnsettledTurn()) this.receive(terminalEvent)
  }

  #beginTurn(): number {
    this.#turnGeneration += 1
    this.#host.onTurnBegan(this.#turnGeneration)
    return this.#turnGeneration
  }

  #releaseHeldEvents(isWanted: (event: SessionEvent) => boolean = () => true): void {
    const held = this.#heldEvents ?? []
    this.#heldEvents = undefined
    for (const event of held) if (isWanted(event)) this.receive(event)
  }

  /** The agent works without an input, for instance when a background task was done or its context is summarized. */
  #isProviderInitiatedTurnStart(event: SessionEvent): boolean {
    if (isOfSubagent(event) || !isTurnProgress(event)) return false
    return !this.hasUnsettledTurn() && this.#host.handle.isTurnRunning() && this.#host.mayAgentBeginTurn()
  }
}

/** Background tasks and requests to the user can outlive the turn that began them. */
function isNewsOfOtherWork({ type, turnScope }: SessionEvent): boolean {
  return turnScope === 'background' || type === 'agent_task_update' || type === 'interaction_dismissed'
}

/** The model has begun to answer the turn's input. */
export function isAnswer(event: SessionEvent): boolean {
  return event.type !== 'status' && isTurnProgress(event) && !isOfSubagent(event)
}

/** An agent that was stopped in the middle may still say that it works, when nobody will tell of its end again. */
function asOver(event: SessionEvent): SessionEvent {
  if (event.type !== 'status' || event.turnScope === 'background' || !event.data.isRunning) return event
  return { ...event, data: { ...event.data, isRunning: false } }
}

const isOfSubagent = ({ agentMeta }: SessionEvent) => agentMeta != null && parentToolUseIdOf(agentMeta) !== undefined

/** The agent works on a turn, rather than reporting on an earlier one. */
export function isTurnProgress(event: SessionEvent): boolean {
  if (event.turnScope === 'background') return false
  if (event.type === 'status') return event.data.isRunning
  if (event.type === 'tool_use') return event.data.runtimeActivity !== 'snapshot'
  return event.type === 'text' || event.type === 'thinking' || event.type === 'image'
}
