import type { AgentKind } from './agentKinds'

/** One record of a running turn, the same for all three agents. */
export type AgentEvent = {
  [T in keyof AgentEventData]: {
    readonly type: T
    readonly data: AgentEventData[T]
    readonly source: AgentKind
    /** Metadata of the agent's own message: uuid, sdkSessionId, parentUuid, model, requestId, usage … */
    readonly agentMeta?: AgentMeta
  }
}[keyof AgentEventData]

export type AgentEventType = keyof AgentEventData

export interface AgentEventData {
  text: {
    readonly text: string
    /** The complete final text of the message: it replaces what was streamed. */
    readonly isFinal?: boolean
    /** `text` is the whole message so far, not a piece of it. */
    readonly isFullText?: boolean
    readonly agentMessageId?: string
    readonly phase?: string
  }
  thinking: {
    readonly stage: 'delta' | 'final'
    readonly blockId: string
    readonly text: string
    readonly durationMs?: number
  }
  tool_use: {
    readonly toolUseId?: string
    readonly toolName: string
    readonly input: Readonly<Record<string, unknown>>
    /** A record that restates state and does not start a tool. */
    readonly runtimeActivity?: 'snapshot'
  }
  tool_result_full: { readonly toolUseId: string; readonly fullText: string; readonly isError?: boolean }
  tool_result: {
    readonly summary: string
    readonly toolUseIds: readonly string[]
    /** The turn ends without them; they work on in the background. */
    readonly runOn?: true
  }
  image: { readonly url?: string; readonly mimeType?: string; readonly toolUseId?: string }
  status: AgentStatusData
  error: AgentErrorData
  done: {
    readonly status?: 'completed' | 'cancelled'
    /** Why a cancelled turn broke off before the agent came to rest. */
    readonly reason?: string
    readonly result?: string
    readonly usage?: TurnTokenUsage
    readonly durationMs?: number
    /** A schedule has looked after something here, and has nothing for the user. */
    readonly isQuiet?: boolean
  }
  interaction_dismissed: {
    readonly requestId: string
    readonly reason: string
    readonly resolvedAs?: 'allow' | 'deny'
    readonly deferred?: boolean
  }
  /** Of what came before, the agent knows only a summary, and after "clear" nothing at all. */
  compact_boundary: { readonly trigger?: 'manual' | 'auto' | 'clear'; readonly preTokens?: number }
  agent_task_update: AgentTaskUpdate
  /** All that a turn has changed, from an agent that keeps count itself. The paths begin in `cwd`. */
  turn_diff: { readonly turnId: string; readonly diff: string; readonly cwd: string; readonly isComplete?: boolean }
}

export interface AgentStatusData {
  readonly status: string
  readonly isRunning: boolean
  readonly contextTokens?: number
  readonly contextWindow?: number
  /** What the turn has written so far, and how many tokens in a second just now. */
  readonly outputTokens?: number
  readonly tokenSpeed?: number
}

export interface AgentErrorData {
  readonly message: string
  /** Missing together with `willRetry`, or true: the turn has ended with this error. */
  readonly isTerminal?: boolean
  readonly willRetry?: boolean
  readonly reason?: string
  readonly sdkError?: string
  readonly errorStatus?: number
  /** When a usage limit ends. */
  readonly resetAtMs?: number
  readonly toolLoop?: { readonly kind: string; readonly count: number }
  /** The agent never took the turn's input, or lost it: it has to be told again. */
  readonly mustRepeatInput?: boolean
  /** What the turn has used until it failed. */
  readonly usage?: TurnTokenUsage
  readonly durationMs?: number
}

export interface TurnTokenUsage {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens?: number
  readonly cacheCreationTokens?: number
  readonly contextWindow?: number
  readonly costUsd?: number
  /** Nothing was charged for it: a subscription covers it. */
  readonly isCostEstimate?: boolean
}

export interface AgentTaskUpdate {
  readonly agentKind: AgentKind
  readonly taskId: string
  readonly toolUseId?: string
  readonly parentToolUseId?: string
  readonly status: string
  readonly title?: string
  readonly description?: string
  readonly summary?: string
  readonly model?: string | null
  readonly taskType?: string
  readonly createdAt?: string
  readonly updatedAt?: string
}

export type AgentMeta = Readonly<Record<string, unknown>>

/** An event as a live session passes it on. */
export type SessionEvent = AgentEvent & {
  /** Work that belongs to no turn. Turn control ignores it. */
  readonly turnScope?: 'background'
  readonly sessionInstanceId?: string
  readonly sessionTurnGeneration?: number
  readonly runtimeRecovery?: boolean
  /** The id of the row that begins with it, where the same event can come again. */
  readonly rowId?: string
}

/** Whether an event is the one terminal record of its turn. */
export function isTerminalTurnEvent(event: Pick<AgentEvent, 'type' | 'data'>): boolean {
  return event.type === 'done' || isTerminalTurnErrorEvent(event)
}

export function isTerminalTurnErrorEvent(event: Pick<AgentEvent, 'type' | 'data'>): boolean {
  if (event.type !== 'error') return false
  const { isTerminal, willRetry } = event.data as AgentErrorData
  return isTerminal === true || willRetry === false || (isTerminal === undefined && willRetry === undefined)
}
