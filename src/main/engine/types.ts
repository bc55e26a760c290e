import type { AgentCapabilities, CapabilityStatus } from '@marnu/maker-shared/agentCapabilities'
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'

/** One per agent kind. Everything the engine knows of an agent comes through it. */
export interface AgentAdapter {
  readonly kind: AgentKind
  readonly capabilities: AgentCapabilities
  /** Starts or resumes one conversation. */
  startSession(options: AgentStartOptions): Promise<AgentSessionHandle>
  listAgentSkills?(options: AgentSkillQuery): Promise<readonly AgentSkill[]>
  dispose?(): Promise<void>
}

export interface AgentStartOptions extends Omit<SessionCreateOptions, 'agentKind'> {
  readonly sessionId: string
  readonly sessionInstanceId: string
  readonly title?: string
  /** A hard read-only session. */
  readonly reviewMode?: boolean
  readonly deviceHosted?: boolean
  readonly remoteHostId?: string
  /** Clears the stored agent session id while it still is the expected one; true when it did. */
  readonly onInvalidResumeSession?: (expectedResumeSessionId: string) => Promise<boolean>
}

export interface AgentSkillQuery {
  readonly workingDir: string
  readonly sessionId?: string
  readonly forceReload?: boolean
}

export interface AgentSkill {
  readonly name: string
  readonly description?: string
  readonly source: 'builtin' | 'user' | 'project' | 'plugin'
  readonly path?: string
}

export type AgentContentBlock =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly path: string; readonly mimeType?: string; readonly managedUrl?: string }
  | { readonly type: 'file'; readonly path: string; readonly mimeType?: string }
  | { readonly type: 'mention'; readonly path: string }

export interface AgentUserMessage {
  readonly type: 'user'
  readonly content: string | readonly AgentContentBlock[]
}

export interface AgentSendOptions {
  /** Aborts this send as long as the agent has not accepted it. */
  readonly signal?: AbortSignal
  readonly toolsDisabled?: boolean
  /** The agent's own id of the stored user entry, once it is known. */
  readonly onTranscriptUserEntry?: (entryId: string) => void
}

export type InteractionResolver = (request: InteractionRequest) => Promise<InteractionDecision>

/** Why a conversation ends or is let go. */
export interface CloseReason {
  readonly reason: string
}

export interface CompactionResult {
  /** Nothing was summarized. */
  readonly noop?: boolean
  readonly tokensBefore?: number | undefined
  readonly estimatedTokensAfter?: number | undefined
}

/**
 * One live conversation of an agent. An absent optional operation makes the session fail with `NotSupportedError`.
 * A terminal error ends the turn, not the handle; `close` and `detach` are idempotent and end the event stream.
 */
export interface AgentSessionHandle {
  /** Marnu's session id. */
  readonly id: string
  readonly agentKind: AgentKind
  readonly model: string
  /** The agent's own id of the conversation, once it is known. */
  readonly requestSessionId: string | undefined
  /** Read by the session alone. */
  readonly events: AsyncIterable<AgentEvent>
  isTurnRunning(): boolean
  /** Starts a turn. Resolves when the agent has taken the input; rejects when it never will. */
  send(message: AgentUserMessage, options?: AgentSendOptions): Promise<void>
  /** Interrupts the running turn; the session stays usable. */
  abort(): Promise<void>
  close(reason: CloseReason): Promise<void>
  setInteractionResolver(resolver: InteractionResolver | undefined): void
  detach?(reason: CloseReason): Promise<void>
  requestGracefulStop?(): Promise<boolean>
  setPermissionMode?(mode: string): Promise<void>
  setPlanMode?(enabled: boolean): Promise<void>
  getExecutionPlanMode?(): boolean | null
  setEffort?(effort: string | null): Promise<void>
  setModel?(model: string, providerId?: string | null): Promise<void>
  setVendorOptions?(patch: Readonly<Record<string, unknown>>): Promise<void>
  setExtraDirs?(dirs: readonly string[]): Promise<void>
  setWritableDirs?(dirs: readonly string[]): Promise<void>
  stopBackgroundTask?(taskId: string): Promise<void>
  compactSession?(instructions?: string): Promise<CompactionResult>
  hasBackgroundTask?(): boolean
}

/** An operation that an agent can't perform. */
export class NotSupportedError extends Error {
  readonly status: Extract<CapabilityStatus, { supported: false }>
  constructor(feature: string, status: CapabilityStatus | undefined) {
    const refusal = status?.supported === false ? status : ({ supported: false, reason: 'not-implemented' } as const)
    super(`${feature} is not supported (${refusal.reason})${refusal.message ? `: ${refusal.message}` : ''}`)
    this.name = 'NotSupportedError'
    this.status = refusal
  }
}

/** The agent has no login and no key. */
export class AgentNotAuthenticatedError extends Error {
  override readonly name = 'AgentNotAuthenticatedError'
}

/** A start that failed before the conversation was dispatched. */
export class AgentStartupStoppedError extends Error {
  override readonly name = 'AgentStartupStoppedError'
}
