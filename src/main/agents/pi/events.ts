/*
 * Translates the event stream of pi into status, text and error events, and decides when the
 * running turn ends. Events come in through receive, answers to sent messages through
 * onPromptAnswer; both work on the current turn. The last error and the last text are collected
 * while answers arrive and are used up when pi settles. An end can be held back on the turn, and
 * is dropped again if more work begins before it is carried out.
 */
import { randomUUID } from 'node:crypto'
import type { AgentErrorData, AgentMeta } from '@marnu/maker-shared/agentEvents'
import { isRecord } from '@marnu/maker-shared/records'
import type { Logger } from '../../foundation/types'
import type { Emit } from '../shared/emit'
import type { Turn } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import type { PromptAnswer } from './connection'
import type { PiDecoder } from './decoder'
import { piAssistantErrorOf, retryNotice } from './errors'
import { answerOf, type PiEvent, type PiMessage, type PiPrompt, type PiStreamEvent, type PiUsage } from './protocol'
import { redactCredentialText } from './rpc/diagnostics'
import type { PiSteering } from './steering'
import { contextTokensOf, toTurnUsage } from './usage'

/** The input of other tools is short and comes in bursts. */
const WRITING_TOOLS = new Set(['edit', 'write'])

export interface PiEventsOptions {
  readonly emit: Emit
  readonly log: Pick<Logger, 'warn'>
  readonly decoder: PiDecoder
  readonly turns: AgentTurns<PiPrompt>
  readonly steering: PiSteering
  /** Of the model that answers now. */
  readonly contextWindow: () => number | undefined
  /** pi has written down what the user said. */
  readonly onWritten: () => void
}

/** What pi reports, and what follows from it for the turn that runs. */
export class PiEvents {
  readonly #options: PiEventsOptions
  readonly #emit: Emit
  readonly #turns: AgentTurns<PiPrompt>
  /** pi works, be it for a message or by itself. */
  #isRunning = false
  /**
   * Set when a tool call starts, because its later deltas are judged by it.
   */
  #isWritingFile = false
  /** The last answer of the model was one. */
  #error: AgentErrorData | undefined
  /**
   * Becomes the result of the turn when pi settles, and is emptied then so that the next turn
   * can't inherit it.
   */
  #lastText = ''

  constructor(options: PiEventsOptions) {
    this.#options = options
    this.#emit = options.emit
    this.#turns = options.turns
  }

  /**
   * Without this a process that went away in the middle of its work would still count as running,
   * which silences showNotice, and its error would end the next turn.
   */
  expectNewProcess(): void {
    this.#isRunning = false
    this.#error = undefined
  }

  /**
   * The answer is matched to its message by id. One that belongs to no message of the current turn
   * is dropped.
   */
  onPromptAnswer(inputId: string, answer: PromptAnswer): void {
    const turn = this.#turns.current
    const input = turn?.inputs.find(({ uuid }) => uuid === inputId)
    if (!turn || !input) return
    if (answer.disposition === 'refused') {
      const message = redactCredentialText(answer.error)
      input.refuse(new Error(message))
      // In a turn that pi has already taken up, only this message fails and the rest goes on.
      // Otherwise the whole turn ends, marked so that the input has to be repeated.
      if (turn.isTaken) this.#turns.endWhenNothingWaits(turn)
      else this.#turns.finish(turn, { message, reason: 'prompt_refused', mustRepeatInput: true })
      return
    }
    input.take(answer.disposition === 'queued' ? 'queued' : 'started')
    turn.isTaken = true
    // A started or queued message means more work, so an end that was held back no longer holds. A
    // handled one brings no work and leaves it in place.
    if (answer.disposition !== 'handled') turn.heldEnd = undefined
    // An interruption that came before the work began was lost.
    if (turn.isCancelled) this.#turns.interrupt()
    // An extension has done it all, and no work follows.
    if (answer.disposition === 'handled' && !this.#isRunning) this.#settle(turn)
  }

  /**
   * Events of other types are ignored. A message_end without a message is passed on as an empty
   * one, which has no role and so changes nothing.
   */
  receive(event: PiEvent): void {
    const { type, message } = event
    if (type === 'agent_start') this.#onStart()
    else if (type === 'message_start') this.#onMessageStart(message)
    else if (type === 'message_update') this.#onStreamEvent(event.assistantMessageEvent)
    else if (type === 'message_end') this.#onMessageEnd(message ?? {})
    else if (type === 'tool_execution_start') this.#options.decoder.toolStart(event)
    else if (type === 'tool_execution_end') this.#onToolEnd(event)
    else if (type === 'queue_update') this.#options.steering.noteQueue(event.steering ?? [])
    else if (type === 'auto_retry_start') this.#onRetry(event)
    else if (type === 'compaction_start') this.#onCompacting()
    else if (type === 'compaction_end') this.#onCompacted(event)
    else if (type === 'agent_settled') this.#onSettled()
    else if (type === 'extension_error') this.#options.log.warn('an extension of pi failed', event)
  }

  /** Extensions can begin work of their own, too. */
  #onStart(): void {
    // Work that no message asked for gets a turn of its own, so that its output has somewhere to
    // go.
    const turn = this.#turns.current ?? this.#turns.begin()
    this.#isRunning = true
    turn.isTaken = true
    turn.heldEnd = undefined
    if (turn.isCancelled) this.#turns.interrupt()
  }

  #onMessageStart(message: PiMessage | undefined): void {
    if (message?.role !== 'assistant') return
    this.#turns.awaitModel()
    this.#options.decoder.messageStart()
    this.#turns.current?.speed.begin()
  }

  #onStreamEvent(event: PiStreamEvent | undefined): void {
    if (!event) return
    this.#turns.awaitModel()
    this.#options.decoder.streamEvent(event)
    const { type, delta, toolName = '' } = event
    // The name is read at the start of the call alone. Two calls in a row, "write" and then
    // "bash", set this to true and back to false.
    if (type === 'toolcall_start') this.#isWritingFile = WRITING_TOOLS.has(toolName)
    const isCounted =
      type === 'text_delta' || type === 'thinking_delta' || (type === 'toolcall_delta' && this.#isWritingFile)
    const speed = this.#turns.current?.speed
    // add decides by what it returns whether the new speed is told, so not every delta has to lead
    // to a status.
    if (isCounted && delta && speed?.add(delta)) this.#tellSpeed(speed)
  }

  #tellSpeed({ outputTokens, tokenSpeed }: Turn['speed']): void {
    this.#emit('status', { status: 'Generating...', isRunning: true, outputTokens, tokenSpeed })
  }

  #onMessageEnd(message: PiMessage): void {
    const turn = this.#turns.current
    if (message.role === 'user') {
      if (turn) turn.isAnswered = true
      this.#options.steering.noteRead(message)
      this.#options.onWritten()
    }
    if (message.role !== 'assistant') return
    const { model, usage = {}, stopReason, errorMessage } = message
    // Each answer of the model overwrites this: an error followed by a successful retry is
    // forgotten, and only one that came last reaches the end of the turn.
    this.#error = stopReason === 'error' ? piAssistantErrorOf(errorMessage || 'The model failed.') : undefined
    // The decoder and the last text get the message even when no turn runs; usage and speed need a
    // turn and come after the check.
    this.#options.decoder.messageEnd(message, metaOf(message))
    this.#lastText = answerOf(message.content)
    if (!turn) return
    if (model) turn.model = model
    this.#addUsage(turn, usage)
    // The count that pi reports closes the measurement, and the status after it tells the final
    // numbers.
    turn.speed.finish(usage.output)
    this.#tellSpeed(turn.speed)
    const contextTokens = contextTokensOf(usage)
    if (contextTokens) this.#tellContextUse(contextTokens)
    this.#turns.awaitModel()
  }

  #addUsage(turn: Turn, usage: PiUsage): void {
    const contextWindow = this.#options.contextWindow()
    // An unknown window is left out instead of being passed on as undefined.
    turn.add({ ...toTurnUsage(usage), ...(contextWindow && { contextWindow }) })
  }

  #tellContextUse(contextTokens: number): void {
    const turn = this.#turns.current
    if (!turn) return
    const contextWindow = this.#options.contextWindow()
    const window = contextWindow && { contextWindow }
    this.#emit('status', { status: 'Generating...', isRunning: true, contextTokens, ...window, ...turn.soFar })
  }

  #onToolEnd(event: PiEvent): void {
    const { decoder } = this.#options
    // This has to come before hasOpenTools is asked. With two tools open, the end of the first
    // aborts nothing; the end of the second does, if the turn is to stop after its tools.
    decoder.toolEnd(event)
    this.#turns.awaitModel()
    if (this.#turns.current?.stopsAfterTools && !decoder.hasOpenTools) void this.#turns.abort()
  }

  #onRetry(event: PiEvent): void {
    this.#turns.awaitModel()
    if (this.#turns.current) this.#emit('error', retryNotice(event))
  }

  #onCompacting(): void {
    this.#turns.awaitModel()
    if (this.#turns.current) this.#emit('status', { status: 'Compacting...', isRunning: true })
  }

  #onCompacted({ reason, result, errorMessage }: PiEvent): void {
    if (errorMessage) this.#options.log.warn('pi could not compact its context', { reason, errorMessage })
    const { tokensBefore, estimatedTokensAfter } = readCompaction(result)
    // Without a size from before there is no boundary to tell of, as when compacting failed
    // without a result.
    if (tokensBefore === undefined) return
    const turn = this.#turns.current
    // Compacting can cost tokens itself, and these count towards the turn that runs.
    if (turn && isRecord(result) && isRecord(result.usage)) this.#addUsage(turn, result.usage)
    if (estimatedTokensAfter) this.#tellContextUse(estimatedTokensAfter)
    // Told even when no turn runs, unlike the status above. Any reason but "manual" counts as
    // automatic.
    this.#emit('compact_boundary', { trigger: reason === 'manual' ? 'manual' : 'auto', preTokens: tokensBefore })
  }

  /** What an extension says beside a running answer is for a terminal; without one it is the answer. */
  showNotice(text: string): void {
    if (!text || this.#isRunning || !this.#turns.current) return
    this.#emit('text', { text, isFinal: true, isFullText: true, agentMessageId: randomUUID() })
  }

  #onSettled(): void {
    // Must be cleared before settling, as work of pi is over even if the turn has to wait for
    // another message.
    this.#isRunning = false
    const turn = this.#turns.current
    if (turn) this.#settle(turn)
  }

  /** pi has nothing more to do, unless another message is on its way to it. */
  #settle(turn: Turn<PiPrompt>): void {
    this.#options.steering.endTurn()
    // Copied before the fields are emptied: the held end may run later, and must tell what was
    // true now.
    const error = this.#error
    const result = this.#lastText
    this.#error = undefined
    this.#lastText = ''
    // What stood in its queue was answered, or thrown away by an interruption.
    for (const input of turn.inputs) if (input.isTaken) input.take('started')
    // Kept as a function so that it can wait. #onStart and onPromptAnswer remove it when more work
    // comes.
    turn.heldEnd = () => this.#turns.finish(turn, error, result)
    // A cancelled turn waits for no further message.
    if (turn.isCancelled) turn.heldEnd()
    else this.#turns.endWhenNothingWaits(turn)
    // If the turn is still the current one, its end was held back and hasn't passed the error on.
    // It is told now, but not as the end.
    if (error && this.#turns.current === turn) this.#emit('error', { ...error, isTerminal: false })
  }
}

/** pi names its entries only later, but remembers of each answer when it began. */
function metaOf({ timestamp, model, stopReason, usage }: PiMessage): AgentMeta {
  const used = usage && {
    inputTokens: usage.input,
    outputTokens: usage.output,
    cacheReadInputTokens: usage.cacheRead,
    cacheCreationInputTokens: usage.cacheWrite,
  }
  // Fields without a value are dropped, so a message without usage yields no usage key at all.
  return Object.fromEntries(
    Object.entries({ uuid: timestamp && String(timestamp), model, stopReason, usage: used }).filter(
      ([, value]) => value !== undefined,
    ),
  )
}

/** Missing numbers are left out. */
export function readCompaction(result: unknown) {
  // The cast proves nothing, hence the checks below: null becomes an empty record, and "1200" as a
  // text is left out.
  const { tokensBefore, estimatedTokensAfter } = (result ?? {}) as Readonly<Record<string, unknown>>
  return {
    ...(typeof tokensBefore === 'number' && { tokensBefore }),
    ...(typeof estimatedTokensAfter === 'number' && { estimatedTokensAfter }),
  }
}
