import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Clock } from '../../foundation/clock'
import type { Logger } from '../../foundation/types'
import type { SessionHostCreateOptions } from '../contracts'
import type { ToolLoopMonitorFactory } from '../session/turnControl'
import type { AgentAdapter, AgentSessionHandle, AgentStartOptions } from '../types'

/** What the host must know of a session apart from its creation options. */
interface SessionMeta {
  readonly workDir: string
  readonly agentKind: AgentKind
  /** The agent's own id of the conversation. */
  readonly sdkSessionId: string | null
}

/** The stored metadata of the sessions. The session records implement it. */
export interface SessionMetaStore {
  get(sessionId: string): Promise<SessionMeta | null>
  update(sessionId: string, patch: { readonly sdkSessionId: string }): Promise<void>
  /** Clears the stored id while it still is the given one; true when it did. */
  compareAndClearSdkSessionId(sessionId: string, sdkSessionId: string): Promise<boolean>
}

export interface SessionHostDeps {
  readonly adapters: readonly AgentAdapter[]
  readonly storage: SessionMetaStore
  readonly logger?: Logger
  readonly clock?: Clock
  /** How long a running turn may be silent before its session is closed; zero switches the watchdog off. */
  readonly turnStallMs?: number
  readonly createToolLoopMonitor?: ToolLoopMonitorFactory
}

/** Starts an agent on another device. Its files, tools and questions are those of the session here. */
export type StartElsewhere = (
  deviceId: string,
  kind: AgentKind,
  options: AgentStartOptions,
) => Promise<AgentSessionHandle>

/** Null: nothing. */
export type TellAtStart = (options: SessionHostCreateOptions) => Promise<string | null>

/**
 * "requested" and "runtime-refresh": somebody closed the session through the host.
 * "unexpected": it ended by itself, or supervision gave it up.
 */
export type SessionCloseReason = 'requested' | 'runtime-refresh' | 'unexpected'

export interface SessionStartFailure {
  readonly sessionId: string
  readonly options: SessionHostCreateOptions
  readonly stage: 'prepare' | 'start' | 'storage'
  readonly error: unknown
  readonly runtimeMayBeAlive: boolean
}

/** What other subsystems do around the life of a session. Only `onBeforeStart` can fail a start. */
export interface SessionLifecycleHooks {
  onBeforeStart?(start: {
    readonly agentKind: AgentKind
    readonly workingDir: string
    readonly remoteHostId?: string
  }): Promise<void> | void
  onStartSucceeded?(sessionId: string, options: SessionHostCreateOptions): Promise<void> | void
  onStartFailed?(failure: SessionStartFailure): Promise<void> | void
  /** A handle that outlived its failed start is closed at last. */
  onStartCleanupSucceeded?(sessionId: string, options: SessionHostCreateOptions): Promise<void> | void
  /** Once per live session, with the options it was started with. */
  onClose?(sessionId: string, options: SessionHostCreateOptions, reason: SessionCloseReason): Promise<void> | void
}
