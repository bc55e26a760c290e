/*
 * Plays an agent whose answers come from a script. Starting a session hands out a handle, and the
 * handles of one agent draw their turns from the same list, in the order of their sends. A send
 * turns its entry into events, which pass through a queue to whoever iterates the handle's stream.
 * The running flag follows the events as they are queued, not as they are read. Ending the queue
 * lets the reader finish what is still waiting before it sees the end or the failure.
 */
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import {
  type AgentEventData,
  type AgentMeta,
  isTerminalTurnEvent,
  type SessionEvent,
} from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'
import { isTurnProgress } from '../session/turnStream'
import {
  type AgentAdapter,
  type AgentSendOptions,
  type AgentSessionHandle,
  type AgentStartOptions,
  type AgentUserMessage,
  type CloseReason,
  type CompactionResult,
  type InteractionResolver,
  SteerRefusedError,
} from '../types'

/** An event as a script writes it; the handle adds the source. */
export type FakeEvent = {
  /**
   * Indexing the mapped type with its own keys makes a union that pairs each type with its own
   * data, so a mismatched pair doesn't compile.
   */
  [T in keyof AgentEventData]: {
    readonly type: T
    readonly data: AgentEventData[T]
    readonly agentMeta?: AgentMeta
    readonly turnScope?: 'background'
  }
}[keyof AgentEventData]

/** What the agent does with one input: the turn's events, or the reason why it doesn't take it. */
export type FakeTurn = readonly FakeEvent[] | { readonly refusal: string }

export interface FakeAgentScript {
  readonly kind?: AgentKind
  readonly capabilities?: Partial<AgentCapabilities>
  /** One entry per input, over all sessions. Past the end a turn stays open until a test ends it. */
  readonly turns?: readonly FakeTurn[]
  /** One entry per start: the reason why it fails, or null. */
  readonly starts?: readonly (string | null)[]
}

/**
 * The text doubles as the message id, so two calls with the same text share an id.
 */
export const say = (text: string): FakeEvent => ({ type: 'text', data: { text, isFinal: true, agentMessageId: text } })
export const done = (result = ''): FakeEvent => ({ type: 'done', data: { status: 'completed', result } })
export const fail = (message: string, reason?: string): FakeEvent => ({
  type: 'error',
  data: { message, isTerminal: true, ...(reason && { reason }) },
})
export const useTool = (toolUseId: string, toolName = 'Bash'): FakeEvent => ({
  type: 'tool_use',
  data: { toolUseId, toolName, input: {} },
})
export const endTool = (toolUseId: string): FakeEvent => ({
  type: 'tool_result',
  data: { summary: 'ok', toolUseIds: [toolUseId] },
})

/** An agent that answers from a script, for tests of everything that stands on a live session. */
export class FakeAgent implements AgentAdapter {
  readonly kind: AgentKind
  readonly capabilities: AgentCapabilities
  readonly handles: FakeHandle[] = []
  readonly #turns: FakeTurn[]
  readonly #starts: (string | null)[]

  constructor(script: FakeAgentScript = {}) {
    this.kind = script.kind ?? 'claude-code'
    // Overrides replace whole entries: a script that gives `availableModels` loses the default
    // model rather than adding to it.
    this.capabilities = {
      permissionModes: PERMISSION_MODES.map((id) => ({ id })),
      availableModels: [{ id: 'fake-model' }],
      setPermissionModeMidSession: { supported: true },
      planMode: { supported: true },
      ...script.capabilities,
    }
    // Copied because `shift` uses the lists up; the script itself can serve another agent.
    this.#turns = [...(script.turns ?? [])]
    this.#starts = [...(script.starts ?? [])]
  }

  /** The handle that was started last. */
  get handle(): FakeHandle {
    const last = this.handles.at(-1)
    if (!last) throw new Error('The fake agent was never started')
    return last
  }

  async startSession(options: AgentStartOptions): Promise<FakeHandle> {
    // Successful starts use up an entry too: with [null, 'x'] the first start works and the second
    // throws 'x'. A failed start leaves no handle behind.
    const refusal = this.#starts.shift()
    if (refusal) throw new Error(refusal)
    const handle = new FakeHandle(this.kind, options, () => this.#turns.shift())
    this.handles.push(handle)
    return handle
  }
}

export class FakeHandle implements AgentSessionHandle {
  readonly id: string
  requestSessionId: string | undefined
  model: string
  readonly events: AsyncIterable<SessionEvent>
  /** Every operation that was called, in order, as "name argument". */
  readonly calls: string[] = []
  /**
   * Holds what the agent took. A refused send or steer appears in `calls` but not here.
   */
  readonly messages: AgentUserMessage[] = []
  /** Lets a named operation fail, or wait for a promise, whenever it is called. */
  readonly faults: Partial<
    Record<'send' | 'steer' | 'abort' | 'close' | 'setPermissionMode' | 'compactSession', () => Promise<void>>
  > = {}
  backgroundTask = false
  /** What a graceful stop answers. */
  confirmsStop = true
  #turnRunning = false
  #resolver: InteractionResolver | undefined
  readonly #stream = new EventQueue()

  constructor(
    readonly agentKind: AgentKind,
    readonly startOptions: AgentStartOptions,
    readonly nextTurn: () => FakeTurn | undefined,
  ) {
    this.id = startOptions.sessionId
    this.model = startOptions.model
    this.requestSessionId = startOptions.resumeSessionId ?? `agent-${startOptions.sessionInstanceId}`
    this.events = this.#stream
  }

  isTurnRunning(): boolean {
    return this.#turnRunning
  }

  async send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    this.calls.push('send')
    // This comes before the turn is drawn, so a send that fails or is aborted here leaves its
    // script entry to the next send.
    await untilAborted(this.faults.send?.(), options.signal)
    const turn = this.nextTurn() ?? []
    // A refusal uses up its entry, but leaves the running flag and the messages as they were.
    if ('refusal' in turn) throw new Error(turn.refusal)
    this.messages.push(message)
    // Set before the events are emitted, so that a turn without events stays open, while a
    // terminal event among them can still clear the flag.
    this.#turnRunning = true
    this.emit(...turn)
  }

  async steer(message: AgentUserMessage): Promise<void> {
    this.calls.push('steer')
    await this.faults.steer?.()
    // Checked after the wait, so a turn that ends while the fault is pending still refuses the
    // message.
    if (!this.#turnRunning) throw new SteerRefusedError('the turn is over')
    this.messages.push(message)
  }

  /** Plays events as the agent would at any time. A progress event begins a turn, a terminal one ends it. */
  emit(...events: readonly FakeEvent[]): void {
    // The loop runs through before a waiting reader wakes. After `emit(say('a'), done())` the
    // reader gets 'a' when `isTurnRunning()` is already false; use separate calls with a wait
    // between them to show a running turn.
    for (const event of events) {
      const sessionEvent = { ...event, source: this.agentKind } as SessionEvent
      if (event.turnScope !== 'background') {
        if (isTerminalTurnEvent(sessionEvent)) this.#turnRunning = false
        else if (isTurnProgress(sessionEvent)) this.#turnRunning = true
      }
      this.#stream.push(sessionEvent)
    }
  }

  /** A terminal error after which the agent's process still works on the turn. */
  failButRunOn(message: string): void {
    this.emit(fail(message))
    // Must follow the emit, whose terminal event has just cleared the flag.
    this.#turnRunning = true
  }

  stopRunning(): void {
    this.#turnRunning = false
  }

  /** The agent's process ends by itself. */
  die(failure?: Error): void {
    // Safe to repeat: the queue keeps its first end, so closing a handle that died with a failure
    // doesn't replace that failure.
    this.#turnRunning = false
    this.#stream.end(failure)
  }

  /** Asks the user, as a running turn does. */
  async ask(request: InteractionRequest): Promise<InteractionDecision> {
    // Without a resolver nothing waits: a question counts as dismissed, and other requests are
    // denied.
    if (this.#resolver) return this.#resolver(request)
    if (request.kind === 'ask_user_question') return { kind: request.kind, answers: {}, dismissed: true }
    return { kind: request.kind, behavior: 'deny', reason: 'no_resolver_attached' }
  }

  async abort(): Promise<void> {
    this.calls.push('abort')
    await this.faults.abort?.()
    // The flag is read after the fault, so a turn that ended meanwhile gets no second terminal
    // event. A fault that rejects leaves the turn running.
    if (this.#turnRunning) this.emit({ type: 'done', data: { status: 'cancelled' } })
  }

  async close({ reason }: CloseReason): Promise<void> {
    this.calls.push(`close ${reason}`)
    // A rejecting fault keeps the stream open, since the handle then never gets to `die`.
    await this.faults.close?.()
    this.die()
  }

  async requestGracefulStop(): Promise<boolean> {
    this.calls.push('requestGracefulStop')
    return this.confirmsStop
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.calls.push(`setPermissionMode ${mode}`)
    await this.faults.setPermissionMode?.()
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.calls.push(`setPlanMode ${enabled}`)
  }

  async compactSession(): Promise<CompactionResult> {
    await this.faults.compactSession?.()
    return {}
  }

  async setModel(model: string, providerId?: string | null): Promise<void> {
    this.calls.push(`setModel ${model}${providerId ? ` of ${providerId}` : ''}`)
    this.model = model
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#resolver = resolver
  }

  hasBackgroundTask(): boolean {
    return this.backgroundTask
  }
}

/**
 * Buffers events for a single reader. Events are removed as they are read and there is one wake
 * slot, so two iterations at once would split the events and overwrite each other's wake-up.
 */
class EventQueue implements AsyncIterable<SessionEvent> {
  readonly #waiting: SessionEvent[] = []
  #ended = false
  #failure: Error | undefined
  #wake: (() => void) | undefined

  push(event: SessionEvent): void {
    // Events pushed after the end are dropped.
    if (!this.#ended) this.#waiting.push(event)
    this.#wake?.()
  }

  end(failure?: Error): void {
    if (this.#ended) return
    this.#ended = true
    this.#failure = failure
    this.#wake?.()
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<SessionEvent> {
    for (;;) {
      // Waiting events come first, so those pushed before a failure are still delivered ahead of
      // it.
      const next = this.#waiting.shift()
      if (next) yield next
      else if (this.#failure) throw this.#failure
      else if (this.#ended) return
      else
        await new Promise<void>((resolve) => {
          // Nothing is awaited between finding the queue empty and storing this, so no push can
          // slip by unnoticed. Calling an old resolver again has no effect.
          this.#wake = resolve
        })
    }
  }
}

async function untilAborted(wait: Promise<void> | undefined, signal: AbortSignal | undefined): Promise<void> {
  // A signal that was aborted beforehand fails the send even when there is no fault to wait for.
  signal?.throwIfAborted()
  if (!wait) return
  await new Promise<void>((resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
    wait.then(resolve, reject)
  })
}
