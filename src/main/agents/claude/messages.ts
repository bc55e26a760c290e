import { isDeepStrictEqual } from 'node:util'
import { mergeUsage } from '@marnu/model-bridges/responsesToAnthropic/usage'
import type { Emit } from '../shared/emit'
import type { ProcessLink } from '../shared/processLink'
import type { TurnInput } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import type { BackgroundTasks } from './backgroundTasks'
import type { ClaudeConversation } from './conversation'
import type { ClaudeDecoder } from './decoder'
import { CANCELLED_RESULT_LIMIT_MS } from './limits'
import type { ClaudeModes } from './modes'
import type { OpenClaude } from './openProcess'
import type { ClaudeMessage, ClaudeRequestUsage, ClaudeStreamEvent, ClaudeUserMessage } from './protocol'
import {
  contextTokens,
  nameServers,
  readRequestUsage,
  readUsage,
  refusalOfSkill,
  SKILL_COMMAND_REFUSED,
} from './records'
import { ClaudeSpeedReader } from './tokenSpeed'
import { isResumeTargetMissing, retryNotice, turnError } from './translate'

/** What a server is whose tools can be called. */
const CALLABLE: ReadonlySet<string> = new Set(['connected', 'pending'])

export interface ClaudeMessagesOptions {
  readonly emit: Emit
  readonly link: ProcessLink<OpenClaude>
  readonly modes: ClaudeModes
  readonly decoder: ClaudeDecoder
  readonly conversation: ClaudeConversation
  readonly tasks: BackgroundTasks
  readonly turns: AgentTurns<ClaudeUserMessage>
  /** The conversation to go on with is gone. */
  readonly onInvalidResume: (explanation: string) => void
}

/** What Claude Code says, and what follows from it for the turn that runs. */
export class ClaudeMessages {
  readonly #options: ClaudeMessagesOptions
  readonly #emit: Emit
  readonly #turns: AgentTurns<ClaudeUserMessage>
  readonly #speedReader = new ClaudeSpeedReader()
  /** Messages in Claude Code's own queue whose sender wants to know when it reads them. */
  readonly #undecided = new Map<TurnInput<ClaudeUserMessage>, () => void>()
  /** Claude Code says what becomes of each input. */
  #tellsInputs = false
  #mcpServers: NonNullable<ClaudeMessage['mcp_servers']> = []
  #contextTokens = 0
  /** The answer that comes just now. */
  #streamed: ClaudeStreamEvent['message']
  /** As Claude Code reports it at the end of a turn. */
  #contextWindow: number | undefined
  /** While the subscription's usage is used up. */
  #limitResetAtMs: number | undefined

  constructor(options: ClaudeMessagesOptions) {
    this.#options = options
    this.#emit = options.emit
    this.#turns = options.turns
  }

  /** The names of those that are connected, or still connect: once they have, nobody tells. */
  get mcpServers(): readonly string[] {
    return this.#mcpServers.flatMap(({ name, status }) => (name && status && CALLABLE.has(status) ? name : []))
  }

  /** Another process, maybe of another version, speaks from now on. */
  expectNewProcess(): void {
    this.#tellsInputs = false
  }

  /** Resolves when Claude Code has read the input, or never will. */
  whenDecided(input: TurnInput<ClaudeUserMessage>): Promise<void> {
    return new Promise((resolve) => this.#undecided.set(input, resolve))
  }

  receive(message: ClaudeMessage): void {
    this.#read(message)
    for (const [input, decided] of this.#undecided) {
      if (input.isWaiting) continue
      this.#undecided.delete(input)
      decided()
    }
  }

  #read(message: ClaudeMessage): void {
    const isMain = !message.parent_tool_use_id
    if (message.type === 'stream_event') {
      if (isMain && message.event) this.#onStreamEvent(message.event)
    } else if (message.type === 'assistant') this.#onAssistant(message, isMain)
    else if (message.type === 'user') this.#onUser(message)
    else if (message.type === 'system') this.#onSystem(message)
    else if (message.type === 'conversation_reset') this.#onReset()
    else if (message.type === 'command_lifecycle') this.#onInputState(message.command_uuid, message.state)
    else if (message.type === 'rate_limit_event') this.#onRateLimit(message.rate_limit_info ?? {})
    else if (message.type === 'result') this.#onResult(message)
  }

  #onRateLimit({ status, resetsAt }: NonNullable<ClaudeMessage['rate_limit_info']>): void {
    this.#limitResetAtMs = status === 'rejected' && resetsAt ? resetsAt * 1000 : undefined
  }

  #onStreamEvent(event: ClaudeStreamEvent): void {
    if (event.type === 'message_start') {
      this.#onActivity()
      this.#streamed = event.message
    }
    this.#turns.awaitModel()
    this.#options.decoder.streamEvent(event)
    if (event.type === 'message_delta') this.#onAnswered(event.usage)
    const speed = this.#turns.current?.speed
    if (!speed || !this.#speedReader.observe(speed, event)) return
    const { outputTokens, tokenSpeed } = speed
    this.#emit('status', { status: 'Generating...', isRunning: true, outputTokens, tokenSpeed })
  }

  /** Only the end of an answer tells all that it took. */
  #onAnswered(told: ClaudeRequestUsage | undefined): void {
    const usage: ClaudeRequestUsage | undefined = mergeUsage({ ...this.#streamed?.usage }, told)
    if (!this.#streamed || !usage) return
    this.#noteRequest({ message: { ...this.#streamed, usage } })
    this.#tellContextUse(contextTokens(usage))
  }

  #onUser(message: ClaudeMessage): void {
    const { decoder } = this.#options
    // Inputs come back when they are taken up.
    if (message.isReplay) this.#onInputState(message.uuid, 'started')
    decoder.toolResults(message)
    if (this.#turns.current?.stopsAfterTools && !decoder.hasOpenTools) void this.#turns.abort()
  }

  #onInputState(uuid: string | undefined, state: string | undefined): void {
    this.#tellsInputs = true
    const turn = this.#turns.current
    const input = turn?.inputs.find((candidate) => candidate.uuid === uuid)
    if (!turn || !input) return
    if (state === 'cancelled') {
      input.refuse(new DOMException('aborted', 'AbortError'))
      // Most often nothing had begun, and no result will come.
      if (turn.isCancelled) setTimeout(() => this.#turns.finish(turn), CANCELLED_RESULT_LIMIT_MS)
      this.#turns.endWhenNothingWaits(turn)
      return
    }
    input.take(state === 'queued' ? 'queued' : 'started')
    turn.isTaken = true
    if (state === 'started') turn.heldEnd = undefined
    // An interruption that came before the work began was lost.
    if (state === 'started' && turn.isCancelled) this.#turns.interrupt()
    if (state !== 'started') this.#turns.endWhenNothingWaits(turn)
  }

  /** Claude Code also begins turns by itself, for example when something in the background has ended. */
  #onActivity(): void {
    const turn = this.#turns.current ?? this.#turns.begin()
    if (!this.#tellsInputs) for (const input of turn.inputs) input.take('started')
    turn.isTaken = true
    turn.isAnswered = true
    turn.heldEnd = undefined
    this.#options.conversation.noteBegun()
    if (turn.isCancelled) this.#turns.interrupt()
  }

  #onSystem(message: ClaudeMessage): void {
    const { conversation, modes, tasks } = this.#options
    const { subtype, status } = message
    if (subtype === 'init') {
      if (message.session_id) conversation.noteId(message.session_id)
      this.#mcpServers = message.mcp_servers ?? []
    }
    if (subtype === 'init' || subtype === 'status') modes.remember(message.permissionMode)
    if (subtype === 'status') this.#onStatus(status)
    else if (subtype === 'compact_boundary') this.#onCompacted(message.compact_metadata ?? {})
    else if (subtype === 'api_retry') {
      this.#turns.awaitModel()
      if (this.#turns.current) this.#emit('error', retryNotice(message))
    } else tasks.observe(message)
  }

  #onStatus(status: ClaudeMessage['status']): void {
    const turn = this.#turns.current
    if (!turn) return
    if (status === 'compacting') this.#emit('status', { status: 'Compacting...', isRunning: true })
    if (status !== 'requesting') return
    this.#turns.awaitModel()
    if (turn.isCancelled) this.#turns.interrupt()
  }

  #onCompacted({ trigger, pre_tokens: preTokens, post_tokens }: NonNullable<ClaudeMessage['compact_metadata']>): void {
    const turn = this.#turns.current
    if (turn) turn.compacted = { tokensBefore: preTokens, estimatedTokensAfter: post_tokens }
    if (post_tokens) this.#tellContextUse(post_tokens)
    this.#emit('compact_boundary', { ...(trigger && { trigger }), ...(preTokens && { preTokens }) })
  }

  #onReset(): void {
    this.#tellContextUse(0)
    this.#emit('compact_boundary', { trigger: 'clear' })
  }

  #onAssistant(message: ClaudeMessage, isMain: boolean): void {
    if (isMain) this.#onActivity()
    const turn = isMain ? this.#turns.current : undefined
    const error = message.error ?? refusalOfSkill(message)
    if (error) {
      // The result repeats the text as the turn's error.
      if (turn) turn.sdkError = error
      return
    }
    this.#options.decoder.assistant(nameServers(message, this.#mcpServers))
    const isNews = this.#noteRequest(message)
    if (!isMain && isNews) this.#turns.tellUse()
    const { usage, model } = message.message ?? {}
    if (!turn || !usage) return
    turn.model = model
    this.#tellContextUse(contextTokens(usage))
    this.#turns.awaitModel()
  }

  /** The result adds it all up, also what subagents have asked. False for a part of an answer that only repeats it. */
  #noteRequest({
    message: request,
    parent_tool_use_id: subagentCall,
  }: Pick<ClaudeMessage, 'message' | 'parent_tool_use_id'>): boolean {
    if (!request?.id || !request.usage) return false
    const used = { ...readRequestUsage(request), ...this.#ownLogin }
    const unsettled = this.#turns.current?.unsettled
    const isNews = !isDeepStrictEqual(unsettled?.get(request.id), used)
    unsettled?.set(request.id, used)
    if (subagentCall) this.#options.tasks.noteRequest(subagentCall, request.id, used)
    return isNews
  }

  /** Nobody pays for single tokens of a subscription. */
  get #ownLogin() {
    return this.#options.link.current?.usesOwnLogin && { isCostEstimate: true }
  }

  #tellContextUse(tokens: number): void {
    this.#contextTokens = tokens
    const turn = this.#turns.current
    if (!turn) return
    this.#emit('status', {
      status: 'Generating...',
      isRunning: true,
      contextTokens: tokens,
      ...turn.soFar,
      ...(this.#contextWindow && { contextWindow: this.#contextWindow }),
    })
  }

  #onResult(message: ClaudeMessage): void {
    const { conversation, onInvalidResume } = this.#options
    if (isResumeTargetMissing(message)) return void onInvalidResume(message.errors?.join('\n') ?? '')
    const turn = this.#turns.current
    if (!turn) return
    const isError = message.is_error || turn.sdkError === SKILL_COMMAND_REFUSED
    const error = isError ? turnError(message, turn.sdkError, this.#limitResetAtMs) : undefined
    if (error && !turn.isTaken) {
      // It could not even start, and is about to end.
      conversation.forgetPlace()
      this.#turns.breakOff(error)
      return
    }
    for (const input of turn.inputs) {
      if (message.user_message_uuids?.includes(input.uuid)) input.take('started')
    }
    const usage = readUsage(message, turn.model)
    turn.unsettled.clear()
    turn.add({ ...usage, ...this.#ownLogin })
    if (usage.contextWindow && usage.contextWindow !== this.#contextWindow) {
      this.#contextWindow = usage.contextWindow
      this.#tellContextUse(this.#contextTokens)
    }
    conversation.noteWritten()
    turn.heldEnd = () => this.#turns.finish(turn, error, message.result)
    this.#turns.endWhenNothingWaits(turn)
    // A message that came later is still to be answered, and the turn goes on with it.
    if (error && this.#turns.current === turn && !turn.isCancelled) this.#emit('error', { ...error, isTerminal: false })
  }
}
