import { setTimeout as wait } from 'node:timers/promises'
import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { AgentSendOptions, AgentUserMessage } from '../../engine/types'
import { systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { waitInSlices } from '../../foundation/slicedWait'
import type { Logger } from '../../foundation/types'
import type { OpenProcess } from './connection'
import type { Emit } from './emit'
import type { PendingInteractions } from './pendingInteractions'
import type { ProcessLink } from './processLink'
import { Turn, TurnInput } from './turn'

/** An interrupted turn that has not ended by then ends with its process. */
const INTERRUPT_LIMIT_MS = 5000
/** A turn that waits for its model ends when nothing has come for so long. */
const UPSTREAM_IDLE_BUDGET_MS = 15 * 60_000
/** A connection rarely outlives a sleep of the computer, and nobody tells the agent. */
const IDLE_AFTER_SLEEP_MS = 3 * 60_000

export interface AgentTurnsOptions<Message> {
  readonly sessionId: string
  readonly log: Logger
  readonly emit: Emit
  readonly link: ProcessLink<OpenProcess<Message>>
  readonly interactions: PendingInteractions
  /** What the agent has begun and not ended. */
  readonly work: { readonly hasOpenTools: boolean; finish(scope: 'turn'): void }
  /** Something goes on beside the turns that would end with the process. */
  readonly hasBackgroundWork: () => boolean
  /** The line to the agent's computer is down: its silence means nothing. */
  readonly isOutOfReach?: () => boolean
  /** Its turns go on without the app, and their end tells then of all that they have used. */
  readonly isCountedAtEnd?: boolean
  readonly toMessage: (inputId: string, message: AgentUserMessage) => Promise<Message>
  /** Tells the process what was changed while a turn ran. */
  readonly syncSettings: () => Promise<void>
  /** Throws once the conversation is closed. */
  readonly requireOpen: () => void
  /** The next message starts another process. */
  readonly dropProcess: () => Promise<void>
}

/**
 * The turns of a conversation, one at a time. Each begins with `status` and ends with one terminal record, also when its
 * message was never taken.
 */
export class AgentTurns<Message> {
  readonly #options: AgentTurnsOptions<Message>
  #stopWaiting = () => {}
  /** Of the last message. Turns that the agent begins by itself go no further. */
  #isWordsOnly = false
  /** As above. */
  #trust: TurnRights['trust'] = 'own'
  #turn: Turn<Message> | undefined
  #deliveries: Promise<unknown> = Promise.resolve()
  /** One that is still on its way would hit the next turn. */
  #interruptions: Promise<unknown> = Promise.resolve()

  constructor(options: AgentTurnsOptions<Message>) {
    this.#options = options
  }

  /** Whose turn it is. */
  get trust(): TurnRights['trust'] {
    return this.#trust
  }

  get current(): Turn<Message> | undefined {
    return this.#turn
  }

  begin(): Turn<Message> {
    const turn = new Turn<Message>(this.#options.isCountedAtEnd)
    turn.toolsDisabled = this.#isWordsOnly
    this.#turn = turn
    this.#options.emit('status', { status: 'Generating...', isRunning: true })
    return turn
  }

  async send(message: AgentUserMessage, options: AgentSendOptions): Promise<void> {
    const { signal, rights, onTranscriptUserEntry } = options
    const { toMessage } = this.#options
    // An interrupted turn takes nothing more.
    while (this.#turn?.isCancelled) await this.#turn.ended
    this.#options.requireOpen()
    signal?.throwIfAborted()
    if (rights) {
      this.#isWordsOnly = rights.reach === 'words'
      this.#trust = rights.trust
    }
    const turn = this.#turn ?? this.begin()
    if (this.#isWordsOnly) turn.toolsDisabled = true
    const input = new TurnInput<Message>()
    turn.inputs.push(input)
    const cancel = () => {
      if (!turn.isTaken) this.#cancelBeforeStart(turn)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    this.#deliver(turn, input, () => toMessage(input.uuid, message))
    try {
      await input.taken
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
    onTranscriptUserEntry?.(input.uuid)
  }

  /** One after the other, so that messages arrive in the order in which they were sent. */
  #deliver(turn: Turn<Message>, input: TurnInput<Message>, read: () => Promise<Message>): void {
    const { link, syncSettings, dropProcess } = this.#options
    this.#deliveries = this.#deliveries.then(async () => {
      try {
        input.message = await read()
        if (!input.isWaiting) return
        if (!turn.isTaken && this.#needsNewProcess()) void dropProcess()
        await link.connect()
        if (!turn.isTaken) {
          await Promise.all([syncSettings(), this.#interruptions])
          // It could not be told.
          if (this.#needsNewProcess()) void dropProcess()
        }
        const { connection } = await link.connect()
        if (!input.isWaiting) return
        this.awaitModel()
        input.isSent = true
        connection.send(input.message)
      } catch (error) {
        const failure = error instanceof Error ? error : new Error(errorText(error))
        input.refuse(failure)
        const { reason = 'start_failed' } = failure as { reason?: string }
        if (!turn.isTaken) this.finish(turn, { message: failure.message, reason })
        else this.endWhenNothingWaits(turn)
      }
    })
  }

  /** Work in the background keeps an old process, but not one with rights that the user has taken back. */
  #needsNewProcess(): boolean {
    const { link, hasBackgroundWork, emit } = this.#options
    if (!link.isStale) return false
    if (!hasBackgroundWork()) return true
    if (!link.current?.mayDoTooMuch?.()) return false
    const message = 'What ran in the background has been ended: it could do more than is allowed now.'
    emit('error', { message, reason: 'background_work_ended', isTerminal: false })
    return true
  }

  /** What is sent meanwhile waits for it. */
  holdUntil(done: Promise<unknown>): void {
    this.#deliveries = this.#deliveries.then(() => done)
  }

  /** Gives the turn's messages to a new process. */
  deliverAgain(): void {
    const turn = this.#turn
    for (const input of turn?.inputs ?? []) {
      const { message } = input
      if (turn && message) this.#deliver(turn, input, async () => message)
    }
  }

  async abort(): Promise<void> {
    const turn = this.#turn
    if (turn?.isTaken) await this.#interruptAndWait(turn)
    else if (turn) this.#cancelBeforeStart(turn)
  }

  async #interruptAndWait(turn: Turn<Message>): Promise<void> {
    const { interactions, log, sessionId, dropProcess } = this.#options
    turn.isCancelled = true
    this.interrupt()
    interactions.dismissAll('deny', 'turn_aborted')
    const late = setTimeout(() => {
      log.warn('an interrupted turn did not end; ending its process', { sessionId })
      void dropProcess()
      this.finish(turn, { message: 'not at rest', reason: 'process_exit' })
    }, INTERRUPT_LIMIT_MS)
    await turn.ended
    clearTimeout(late)
  }

  /** Stops when nothing is half done; what began meanwhile is waited for. */
  stopAfterTools(): boolean {
    if (!this.#turn) return false
    this.#turn.stopsAfterTools = true
    if (!this.#options.work.hasOpenTools) void this.abort()
    return true
  }

  /** Nothing has been done yet, and a process that is just starting would miss the interruption. */
  #cancelBeforeStart(turn: Turn<Message>): void {
    if (this.#turn !== turn) return
    const { hasBackgroundWork, dropProcess } = this.#options
    turn.isCancelled = true
    if (!hasBackgroundWork()) void dropProcess()
    else if (turn.inputs.some(({ isSent }) => isSent)) {
      // Its process has to live on, so the turn ends when that has left it.
      for (const input of turn.inputs) input.refuse(new DOMException('aborted', 'AbortError'))
      return void this.#interruptAndWait(turn)
    }
    this.finish(turn)
  }

  interrupt(): void {
    const { link, log } = this.#options
    const interrupted = link.current?.connection.interrupt().catch((error) => {
      log.debug('interrupt failed', { error: errorText(error) })
    })
    const late = wait(INTERRUPT_LIMIT_MS, undefined, { ref: false })
    this.#interruptions = Promise.race([Promise.all([this.#interruptions, interrupted]), late])
  }

  /** The model may not be silent for ever. Tools and the user take the time that they need. */
  awaitModel(limitMs = UPSTREAM_IDLE_BUDGET_MS): void {
    this.#stopWaiting()
    if (!this.#turn || this.#options.work.hasOpenTools) return
    this.#stopWaiting = waitInSlices(systemClock, limitMs, {
      onElapsed: () => {
        // An agent that waits for the user is not silent, whoever has asked.
        if (this.#options.interactions.size || this.#options.isOutOfReach?.()) return this.awaitModel()
        this.breakOff({ message: 'The model has not answered for too long.', reason: 'upstream_idle' })
      },
      onSuspended: () => this.awaitModel(IDLE_AFTER_SLEEP_MS),
    })
  }

  /** Subagents can work for long before the turn's own model answers again. What the agent does is not said anew. */
  tellUse(): void {
    if (this.#turn) this.#options.emit('status', { status: '', isRunning: true, ...this.#turn.soFar })
  }

  /** Ends the turn and its process with an error. */
  breakOff(error: AgentErrorData): void {
    const turn = this.#turn
    void this.#options.dropProcess()
    if (turn) this.finish(turn, error)
    else this.#options.emit('error', { ...error, isTerminal: true })
  }

  /** The process has ended by itself. What the model has not begun to answer may be lost with it. */
  endWithProcess(error: AgentErrorData): void {
    const turn = this.#turn
    if (turn) this.finish(turn, turn.isAnswered ? error : { ...error, mustRepeatInput: true })
  }

  /** The conversation is closed. Nobody waits to hear whether the agent wrote down what it was asked. */
  close(reason: string): void {
    const turn = this.#turn
    if (!turn) return
    turn.isCancelled = true
    this.finish(turn, { message: reason, reason: 'process_exit' })
  }

  endWhenNothingWaits(turn: Turn<Message>): void {
    if (!turn.hasWaitingInput) turn.heldEnd?.()
  }

  finish(turn: Turn<Message>, error?: AgentErrorData, result?: string): void {
    if (this.#turn !== turn) return
    const { work, emit, syncSettings, log } = this.#options
    this.#stopWaiting()
    work.finish('turn')
    const aborted = new DOMException('aborted', 'AbortError')
    for (const input of turn.inputs) input.refuse(turn.isCancelled ? aborted : new Error(error?.message ?? 'not taken'))
    this.#turn = undefined
    turn.failure = error
    turn.settle()
    const usage = turn.usage && { usage: turn.usage }
    const { durationMs } = turn
    const meta = turn.model ? { model: turn.model } : undefined
    const reason = error?.reason && { reason: error.reason }
    if (turn.isCancelled) emit('done', { status: 'cancelled', ...reason, ...usage, durationMs }, meta)
    else if (error) emit('error', { ...error, isTerminal: true, ...usage, durationMs }, meta)
    else emit('done', { status: 'completed', ...(result && { result }), ...usage, durationMs }, meta)
    turn.end()
    syncSettings().catch((failure) => {
      log.warn('settings changed during a turn could not be applied', { error: errorText(failure) })
    })
  }
}
