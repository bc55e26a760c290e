import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { CreateSessionRequest, SendOutcome, SessionSettingsPatch } from '@marnu/maker-shared/channels'
import type { AutoResume, QueuedContent, WrittenInput } from '@marnu/maker-shared/inputQueue'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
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
  /** The message that this page sent last and that began at once: its sender wants to see what comes of it. */
  readonly lastSentId: string | null
  readonly historyLoaded: boolean
  readonly hasMoreMessages: boolean
  readonly isLoadingMore: boolean
  /** Where the reader was led to a message so far up that the ones between it and `messages` are missing. */
  readonly excerpt: Excerpt | null
  readonly pendingQueue: readonly WrittenInput[]
  /** Those of them that join the running turn, as soon as the agent reads them. */
  readonly steeringIds: readonly string[]
  /** Those of them that somebody edits, in whatever window. */
  readonly editingIds: readonly string[]
  /** The agent takes messages while it works. */
  readonly canSteer: boolean
  /** What the running turn is held to, whatever mode is chosen, and whether the user has begun it. */
  readonly turnLimit: { readonly rights: TurnRights; readonly isUsersOwn: boolean } | null
  /** The user is a guest, and somebody else has begun the running turn. */
  readonly isOthersTurn: boolean
  /** By what an interrupted turn goes on by itself. */
  readonly continuation: Continuation | null
  readonly queuePaused: boolean
  readonly queueAbortPending: boolean
  readonly error: SessionError | null
  /** Open questions of the running turn, oldest first. */
  readonly interactions: readonly InteractionRequest[]
  /** What the user has written for them and not sent, by request id. */
  readonly answerDrafts: Readonly<Record<string, AnswerDraft>>
  /** Subagents and commands that work now, also beside the turns, by their id. */
  readonly tasks: Readonly<Record<string, AgentTaskUpdate>>
}

/** A stretch of a conversation, and whether it goes on above. */
export type Excerpt = Pick<SessionState, 'messages' | 'hasMoreMessages'>

export interface Continuation extends AutoResume {
  readonly clientId: string
}

export interface AnswerDraft {
  /** Why a tool may not run, or what should change about a plan. */
  readonly reason?: string | undefined
  /** The question that is shown, and what was chosen and typed for each. */
  readonly step?: number
  readonly questions?: readonly QuestionDraft[]
}

export interface QuestionDraft {
  readonly chosen: readonly string[]
  readonly typed: string
}

export interface ReadingAnchor {
  readonly clientId: string
  readonly offset: number
  /** A search has led to this message. */
  readonly isFound?: boolean
}

/** How the reader left a session. */
export interface ReadingPlace {
  /** The first message in sight and how far it had been scrolled; null at the end. */
  readonly anchor: ReadingAnchor | null
  /** What was opened or closed, by the view's own names. */
  readonly openStates: Map<string, boolean>
}

export interface SessionTurnStatus {
  readonly isRunning: boolean
  readonly startedAtMs: number | null
  /** What the agent says that it does now. */
  readonly label: string
  /** The plug-in for which a message still waits. */
  readonly heldUpBy?: string | undefined
  readonly contextTokens: number
  readonly contextWindow: number
  readonly outputTokens: number
  /** How many tokens the agent writes in a second just now. */
  readonly tokenSpeed: number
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
  /** Where the reader was when the last view of the session closed. */
  placeOf(sessionId: string): ReadingPlace | undefined
  notePlace(sessionId: string, place: ReadingPlace): void
  subscribe(sessionId: string, listener: () => void): () => void
  getSnapshot(sessionId: string): SessionState
  /** Reads on above what the reader sees, or below it. */
  loadMore(sessionId: string, side?: 'before' | 'after'): Promise<void>
  /** Puts a message before the reader, however far up it stands. False when there is no such message. */
  reveal(sessionId: string, clientId: string): Promise<boolean>
  /** Back to the latest messages. */
  leaveExcerpt(sessionId: string): void
  /** Reads the rest of a message that came cut. */
  complete(sessionId: string, clientId: string): Promise<void>
  create(request: CreateSessionRequest & { readonly id: string }): Promise<void>
  send(sessionId: string, input: WrittenInput): Promise<SendOutcome>
  stop(sessionId: string): Promise<void>
  dropQueued(sessionId: string, clientId: string): Promise<boolean>
  /** Changes what a waiting message says; false when it was on its way already. */
  editQueued(sessionId: string, clientId: string, content: QueuedContent): Promise<boolean>
  /** To a place among the waiting messages, counted before it is taken out. */
  moveQueued(sessionId: string, clientId: string, position: number): Promise<void>
  holdQueued(sessionId: string, clientId: string, isHeld: boolean): Promise<void>
  /** The message stays while it is edited. To be said again now and then. */
  lockQueued(sessionId: string, clientId: string, isLocked: boolean): Promise<void>
  /** Gives the message to the running turn, or lets it come next. False when it was on its way already. */
  sendQueuedNow(sessionId: string, clientId: string): Promise<boolean>
  /** Also ends the wait before an interrupted turn goes on. */
  resumeQueue(sessionId: string): Promise<void>
  retry(sessionId: string): Promise<void>
  clearError(sessionId: string): Promise<void>
  /** The agent summarizes what it remembers. False when that did not work; the conversation says why. */
  compact(sessionId: string): Promise<boolean>
  stopTask(sessionId: string, taskId: string): Promise<void>
  answer(sessionId: string, requestId: string, decision: InteractionDecision): Promise<void>
  /** Keeps an unfinished answer until its request is closed. */
  draftAnswer(sessionId: string, requestId: string, patch: AnswerDraft): void
  changeSettings(sessionId: string, patch: SessionSettingsPatch): Promise<void>
}
