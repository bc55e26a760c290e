import type { AgentCapabilities, CapabilityStatus } from '@marnu/maker-shared/agentCapabilities'
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import type { TaskOutput } from '@marnu/maker-shared/subagents'

/** One per agent kind. Everything the engine knows of an agent comes through it. */
export interface AgentAdapter {
  readonly kind: AgentKind
  readonly capabilities: AgentCapabilities
  /** Starts or resumes one conversation. */
  startSession(options: AgentStartOptions): Promise<AgentSessionHandle>
  /** It heeds `deviceHosted`. */
  readonly worksForDevices?: true
  /** What a session on an SSH host can do otherwise than one on this computer. */
  readonly capabilitiesOnSshHost?: Partial<AgentCapabilities>
  /** Copies the agent's own record of a conversation, up to one message or whole. */
  forkConversation?(request: ForkRequest): Promise<ForkedConversation>
  /**
   * Writes what the agent itself has kept of a conversation into an empty folder, for it to go on elsewhere. False when it has
   * kept nothing.
   */
  packConversation?(sdkSessionId: string, folder: string): Promise<boolean>
  /** Takes over what was packed anywhere: its ids and its files are a stranger's. False when there is nothing to go on with. */
  unpackConversation?(packed: PackedConversation): Promise<boolean>
  /** Puts the agent's own record of a conversation away, or takes it back; false when it has none. */
  archiveConversation?(request: { readonly sdkSessionId: string; readonly isArchived: boolean }): Promise<boolean>
  /** Changes the title that the agent's own list shows for a conversation. */
  renameConversation?(sdkSessionId: string, title: string): Promise<void>
  /** The session was deleted: removes what only it could go on with. `sdkSessionId`: this agent's conversation, if any. */
  forgetSession?(sessionId: string, sdkSessionId: string | null): Promise<void>
  /** The agent's own record of a conversation, if the user has gone on with it outside the app. */
  findContinuedRecord?(sdkSessionId: string): Promise<string | undefined>
  listAgentSkills?(options: AgentSkillQuery): Promise<readonly AgentSkill[]>
  dispose?(): Promise<void>
}

export interface AgentStartOptions extends Omit<SessionCreateOptions, 'agentKind'> {
  readonly sessionId: string
  readonly sessionInstanceId: string
  readonly title?: string
  /** A hard read-only session. */
  readonly reviewMode?: boolean
  readonly deviceHosted?: DeviceHosted
  readonly remoteHostId?: string
  /** Aborted when the app ends: the start, and a download for it, need not come to an end then. */
  readonly signal?: AbortSignal
  /** Clears the stored agent session id while it still is the expected one; true when it did. */
  readonly onInvalidResumeSession?: (expectedResumeSessionId: string) => Promise<boolean>
  /**
   * Takes a Codex thread for this session alone; throws while another live session has it. The session host always
   * gives it; whoever took a claim releases it when the conversation closes.
   */
  readonly claimCodexThread?: (threadId: string) => CodexThreadClaim
}

/** The agent works for another computer: whatever its tools do is done there, and nothing here. */
export interface DeviceHosted {
  /** The folder there. */
  readonly workingDir: string
  /** Leads to Codex' own program there, which runs commands and changes files. */
  readonly execAddress?: string
  /** What the agent and its subagents have to know of the place where they work. */
  readonly note: string
  readonly servers: readonly { readonly name: string; readonly url: string; readonly isTrusted: boolean }[]
  readonly token: string
  /** The server with the tools that take the place of the agent's own, under the names that those have. */
  readonly ownTools: { readonly server: string; readonly names: readonly string[] }
  readonly limitSeconds: number
}

/** A session's hold on one Codex thread. It moves with the session when its thread changes. */
export interface CodexThreadClaim {
  moveTo(threadId: string): void
  release(): void
}

export interface ForkRequest {
  /** The agent's own id of the conversation. */
  readonly sdkSessionId: string
  /** The agent's own id of the last message that the copy holds; without one it holds all. */
  readonly lastMessageId?: string
  readonly workingDir: string
  readonly model: string
  readonly providerId: string | null
}

export interface ForkedConversation {
  readonly sdkSessionId: string
  /** Where the agent gave the messages of the copy new ids: from the old to the new one. */
  readonly messageIds?: ReadonlyMap<string, string>
  /** Removes the copy again, for a caller that could not store it. */
  discard?(): Promise<void>
}

export interface PackedConversation {
  readonly folder: string
  /** The agent's own id of the conversation, there and from now on. */
  readonly packedId: string
  readonly sdkSessionId: string
  readonly workingDir: string
}

export interface AgentSkillQuery {
  readonly workingDir: string
  readonly sessionId?: string
  readonly forceReload?: boolean
}

export interface AgentSkill {
  readonly name: string
  readonly description?: string
  readonly source: 'builtin' | 'user' | 'project' | 'plugin' | 'server'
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
  /** How far the turn may go. The permission mode says so, too, but for "words": then the agent gets no tools. */
  readonly rights?: TurnRights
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

/** What going back to before a message does, or did, to the files. */
export interface RewindFilesResult {
  readonly canRewind: boolean
  readonly error?: string
  readonly filesChanged?: readonly string[]
  readonly insertions?: number
  readonly deletions?: number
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
  /** The adapter ends turns that call tools in a loop by itself. */
  readonly endsToolLoops?: boolean
  /** The agent has questions of its own that don't hold the turn. */
  readonly asksWithoutHolding?: boolean
  /** A narrower permission mode would end something that the agent does in the background just now. */
  readonly endsWorkWhenNarrowed?: boolean
  /** Read by the session alone. */
  readonly events: AsyncIterable<AgentEvent>
  isTurnRunning(): boolean
  /** Nobody can tell what the agent does: the line to its computer is down. Its silence means nothing then. */
  isOutOfReach?(): boolean
  /** Starts a turn. Resolves when the agent has taken the input; rejects when it never will. */
  send(message: AgentUserMessage, options?: AgentSendOptions): Promise<void>
  /**
   * Gives a message to the running turn. Resolves when the agent reads it, which can be after a long command; rejects
   * with `SteerRefusedError` when it never will, at the latest as the turn ends.
   */
  steer?(message: AgentUserMessage): Promise<void>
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
  setFastMode?(enabled: boolean): Promise<void>
  /** Merges engine options into the conversation. An undefined value removes its key. */
  setVendorOptions?(patch: Readonly<Record<string, unknown>>): Promise<void>
  setExtraDirs?(dirs: readonly string[]): Promise<void>
  setWritableDirs?(dirs: readonly string[]): Promise<void>
  hasBackgroundTask?(): boolean
  stopBackgroundTask?(taskId: string): Promise<void>
  /** The end of what a command in the background has written; null when the agent doesn't know it. */
  readTaskOutput?(taskId: string): Promise<TaskOutput | null>
  /** Lets a subagent that has ended go on with a new prompt. Answers null when there is nothing to resume. */
  resumeBackgroundTask?(taskId: string, prompt: string, options?: Readonly<Record<string, unknown>>): Promise<unknown>
  compactSession?(instructions?: string): Promise<CompactionResult>
  previewRewindFiles?(userMessageId: string): Promise<RewindFilesResult>
  /** Restores the files and lets the conversation go on after this message of the agent, or anew without one. */
  commitRewindFiles?(userMessageId: string, priorAssistantId: string | null): Promise<RewindFilesResult>
  /** Answers the path of the written file. */
  exportSessionHtml?(outputPath?: string): Promise<string>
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

/** A message did not get into the running turn: the agent has not read it, and never will by itself. */
export class SteerRefusedError extends Error {
  override readonly name = 'SteerRefusedError'
}

/** The agent has no login and no key. */
export class AgentNotAuthenticatedError extends Error {
  override readonly name = 'AgentNotAuthenticatedError'
}

/** A start that failed before the conversation was dispatched. */
export class AgentStartupStoppedError extends Error {
  override readonly name = 'AgentStartupStoppedError'
}
