import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CreateSessionRequest, SendOutcome, SessionSettingsPatch } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type {
  InteractionDecision,
  PermissionRequest,
  PlanReviewRequest,
  UserQuestionRequest,
} from '@marnu/maker-shared/interactions'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'

/** One session as its views see it. Replaced as a whole on every change. */
export interface SessionState {
  readonly sessionId: string
  /** The stored row, null until it is known. */
  readonly row: SessionRow | null
  readonly agentKind: AgentKind | null
  readonly status: SessionTurnStatus
  /** Oldest first, unique by client id. */
  readonly messages: readonly SessionMessage[]
  readonly streamingClientId: string | null
  readonly historyLoaded: boolean
  readonly hasMoreMessages: boolean
  readonly isLoadingMore: boolean
  readonly pendingQueue: readonly QueuedAgentInput[]
  readonly queuePaused: boolean
  readonly queueAbortPending: boolean
  readonly error: SessionError | null
  /** Open questions of the running turn, oldest first. */
  readonly interactions: readonly (PermissionRequest | UserQuestionRequest | PlanReviewRequest)[]
  /** Background tasks by their id. */
  readonly tasks: Readonly<Record<string, AgentTaskUpdate>>
}

export interface SessionTurnStatus {
  readonly isRunning: boolean
  readonly startedAtMs: number | null
  /** What the agent says that it does now. */
  readonly label: string
  readonly contextTokens: number
  readonly contextWindow: number
  readonly outputTokens: number
}

/** The reason of an error that `retry` mends by reading the conversation again. */
export const HISTORY_NOT_LOADED = 'HISTORY_NOT_LOADED'

export interface SessionError {
  /** In English, as the host or the agent says it. */
  readonly message: string
  readonly reason: string | null
  /** The failed input can be tried again. */
  readonly canRetry: boolean
}

/** The page's one store of sessions: `src/pages/stores/sessions/index.ts` exports it as `sessionStore`. */
export interface SessionStore {
  /** A view of this session: its history loads, its pushes count. The answer releases it. */
  activate(sessionId: string): () => void
  subscribe(sessionId: string, listener: () => void): () => void
  getSnapshot(sessionId: string): SessionState
  loadMore(sessionId: string): Promise<void>
  create(request: CreateSessionRequest): Promise<string>
  send(sessionId: string, input: QueuedAgentInput): Promise<SendOutcome>
  stop(sessionId: string): Promise<void>
  dropQueued(sessionId: string, clientId: string): Promise<boolean>
  resumeQueue(sessionId: string): Promise<void>
  retry(sessionId: string): Promise<void>
  clearError(sessionId: string): Promise<void>
  answer(sessionId: string, requestId: string, decision: InteractionDecision): Promise<void>
  changeSettings(sessionId: string, patch: SessionSettingsPatch): Promise<void>
}
