import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import type { AgentSendOptions, AgentUserMessage } from '../../engine/types'
import { systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { waitInSlices } from '../../foundation/slicedWait'
import type { Logger } from '../../foundation/types'
import type { PendingInteractions } from '../shared/pendingInteractions'
import type { ClaudeDecoder, Emit } from './decoder'
import { CC_UPSTREAM_IDLE_BUDGET_MS, INTERRUPT_LIMIT_MS } from './limits'
import type { ClaudeModes } from './modes'
import type { ProcessLink } from './processLink'
import type { ClaudeUserMessage } from './protocol'
import { toClaudeMessage } from './translate'
import { Turn, TurnInput } from './turn'

export interface ClaudeTurnsOptions {
  readonly sessionId: string
  readonly log: Logger
  readonly emit: Emit
  readonly link: ProcessLink
  readonly modes: ClaudeModes
  readonly decoder: ClaudeDecoder
  readonly interactions: PendingInteractions
  /** Throws once the conversation is closed. */
  readonly requireOpen: () => void
  /** The next message starts another process. */
  readonly dropProcess: () => Promise<void>
}

/**
 * The turns of a conversation, one at a time. Each begins with `status` and ends with one terminal record, also when its
 * message was never taken.
 */
export class ClaudeTurns {
  readonly #options: ClaudeTurnsOptions
  #stopWaiting = () => {}
  #turn: Turn | undefined
  #deliveries: Promise<unknown> = Promise.resolve()

  constructor(options: ClaudeTurnsOptions) {
    this.#options = options
  }

  get current(): Turn | undefined {
    return this.#turn
  }

  begin(): Turn {
    const turn = new Turn()
    this.#turn = turn
    this.#options.emit('status', { status: 'Generating...', isRunning: true })
    return turn
  }

  async send(message: AgentUserMessage, options: AgentSendOptions): Promise<void> {
    const { signal, toolsDisabled, onTranscriptUserEntry } = options
    // An interrupted turn takes nothing more.
    while (this.#turn?.isCancelled) await this.#turn.ended
    this.#options.requireOpen()
    signal?.throwIfAborted()
    const turn = this.#turn ?? this.begin()
    if (toolsDisabled) turn.toolsDisabled = true
    const input = new TurnInput()
    turn.inputs.push(input)
    const cancel = () => {
      if (!turn.isTaken) this.#cancelBeforeStart(turn)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    this.#deliver(turn, input, () => toClaudeMessage(input.uuid, message))
    try {
      await input.taken
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
    onTranscriptUserEntry?.(input.uuid)
  }

  /** One after the other, so that messages arrive in the order in which they were sent. */
  #deliver(turn: Turn, input: TurnInput, read: () => Promise<ClaudeUserMessage>): void {
    const { link, modes, dropProcess } = this.#options
    this.#deliveries = this.#deliveries.then(async () => {
      try {
        input.message = await read()
        if (!input.isWaiting) return
        if (!turn.isTaken && link.isStale) void dropProcess()
        const { connection } = await link.connect()
        if (!turn.isTaken) await modes.sync()
        if (!input.isWaiting) return
        this.awaitModel()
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
    const { interactions, log, sessionId, dropProcess } = this.#options
    const turn = this.#turn
    if (!turn) return
    if (!turn.isTaken) return this.#cancelBeforeStart(turn)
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
    if (!this.#options.decoder.hasOpenTools) void this.abort()
    return true
  }

  /** Nothing has been done yet, and a process that is just starting would miss the interruption. */
  #cancelBeforeStart(turn: Turn): void {
    if (this.#turn !== turn) return
    turn.isCancelled = true
    void this.#options.dropProcess()
    this.finish(turn)
  }

  interrupt(): void {
    const { link, log } = this.#options
    link.current?.connection.query.interrupt().catch((error) => {
      log.debug('interrupt failed', { error: errorText(error) })
    })
  }

  /** The model may not be silent for ever. Tools and the user take the time that they need. */
  awaitModel(): void {
    this.#stopWaiting()
    if (!this.#turn || this.#options.decoder.hasOpenTools) return
    this.#stopWaiting = waitInSlices(systemClock, CC_UPSTREAM_IDLE_BUDGET_MS, {
      onElapsed: () => this.breakOff({ message: 'The model has not answered for too long.', reason: 'upstream_idle' }),
      onSuspended: () => this.awaitModel(),
    })
  }

  /** Ends the turn and its process with an error. */
  breakOff(error: AgentErrorData): void {
    const turn = this.#turn
    void this.#options.dropProcess()
    if (turn) this.finish(turn, error)
    else this.#options.emit('error', { ...error, isTerminal: true })
  }

  endWhenNothingWaits(turn: Turn): void {
    if (!turn.hasWaitingInput) turn.heldEnd?.()
  }

  finish(turn: Turn, error?: AgentErrorData, result?: string): void {
    if (this.#turn !== turn) return
    const { decoder, emit, modes, log } = this.#options
    this.#stopWaiting()
    decoder.finish('turn')
    const aborted = new DOMException('aborted', 'AbortError')
    for (const input of turn.inputs) input.refuse(turn.isCancelled ? aborted : new Error(error?.message ?? 'not taken'))
    this.#turn = undefined
    const usage = turn.usage && { usage: turn.usage }
    const durationMs = Date.now() - turn.startedAt
    const meta = turn.model ? { model: turn.model } : undefined
    const reason = error?.reason && { reason: error.reason }
    if (turn.isCancelled) emit('done', { status: 'cancelled', ...reason, ...usage, durationMs }, meta)
    else if (error) emit('error', { ...error, isTerminal: true })
    else emit('done', { status: 'completed', ...(result && { result }), ...usage, durationMs }, meta)
    turn.end()
    modes.sync().catch((failure) => {
      log.warn('plan turn end setPermissionMode failed', { error: errorText(failure) })
    })
  }
}
