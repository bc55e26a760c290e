import type { AgentKind } from './agentKinds'
import type { SessionMessage } from './sessionRecords'

/** What the engine needs to build the live session of an input when there is none. */
export interface SessionCreateOptions {
  readonly agentKind: AgentKind
  readonly workingDir: string
  readonly model: string
  readonly providerId?: string | null
  readonly effort: string | null
  readonly permissionMode: string
  readonly fastMode?: boolean
  readonly planMode?: boolean
  /** The agent's own session id to resume. */
  readonly resumeSessionId?: string
  readonly userPrompt?: string
  readonly extraDirs?: readonly string[]
  readonly writableDirs?: readonly string[]
  readonly vendorOptions?: Readonly<Record<string, unknown>>
}

/** Who put an input into a session's queue. */
interface QueueOrigin {
  readonly kind: 'desktop' | 'session' | 'orca' | 'scheduler' | 'bot' | 'plugin'
  readonly senderSessionId?: string
  readonly senderTitle?: string
  readonly label?: string
  readonly displayText?: string
}

/** An input that waits in a session's queue, or is being dispatched. */
export interface QueuedAgentInput {
  readonly clientId: string
  /** What the agent reads. */
  readonly text: string
  /** The JSON text of a `PersistedUserContent`: what the user's message row holds. */
  readonly persistedContent: string
  /** The message as the chat shows it. */
  readonly chatMessage: SessionMessage
  readonly createOpts: SessionCreateOptions
  readonly files?: readonly QueuedFile[]
  readonly origin?: QueueOrigin
  readonly userName?: string
  readonly autoResume?: boolean
  /** The input that this one tries again. */
  readonly retrySourceClientId?: string
  readonly supersedesUserClientId?: string
  readonly originalSyntheticTrigger?: string
}

export interface QueuedFile {
  readonly kind: 'image' | 'file'
  readonly path?: string
  readonly url?: string
  readonly name?: string
  readonly mimeType?: string
}

export type InputRecovery =
  | { readonly kind: 'queue-head'; readonly clientId: string }
  | { readonly kind: 'active-turn'; readonly clientId: string; readonly item: QueuedAgentInput }

/** A session's queue as windows see it. */
export interface InputQueueProjection {
  readonly sessionId: string
  readonly pendingQueue: readonly QueuedAgentInput[]
  readonly queuePaused: boolean
  readonly queueAbortPending: boolean
  readonly steeringQueueClientIds: readonly string[]
  readonly recovery: InputRecovery | null
  readonly error: string | null
  readonly errorReason?: string | null
  readonly clearBoundaryMs: number | null
  /** The input whose turn is being dispatched or runs. */
  readonly activeClientId: string | null
}
