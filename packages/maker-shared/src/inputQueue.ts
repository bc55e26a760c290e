import type { AgentKind } from './agentKinds'
import type { Authority, TurnRights } from './authority'
import type { ImChannel } from './im'
import type { MessageSourceDevice } from './references/messageSource'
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

/** How the session is set up is not for a guest to say. */
export const NO_WISHES: SessionCreateOptions = {
  agentKind: 'claude-code',
  workingDir: '',
  model: '',
  effort: null,
  permissionMode: 'ask',
}

/** Who put an input into a session's queue. */
interface QueueOrigin {
  readonly kind: 'desktop' | 'session' | 'orca' | 'scheduler' | 'bot' | 'plugin' | 'im' | 'hook'
  /** Of "hook": the service from which the company's relay has brought it. */
  readonly source?: string
  /** Of "im": the chat app. */
  readonly channel?: ImChannel
  readonly senderSessionId?: string
  readonly senderSessionTitle?: string
  readonly scheduleId?: string
  readonly runId?: string
  readonly label?: string
  readonly displayText?: string
  /** The conversation leaves out what the agent does about it, until it calls the user. */
  readonly isQuiet?: boolean
}

/** What came with a message from a chat app beside the user's own words. */
export interface ImSource {
  readonly channel: ImChannel
  /** The message holds the user's words alone; all else stands here. */
  readonly contentFormat: 'user-text'
  /** Somebody else has written it, and the user has passed it on. */
  readonly isForwarded?: true
  readonly contextSnapshot?: {
    readonly groupContext?: string
    readonly groupMessageCount?: number
    readonly replyContext?: string
    readonly replyMessageCount?: number
  }
}

/** By what the app lets a turn go on that something has interrupted. */
export interface AutoResume {
  /** "usage-limit": until it ends. "interrupted": what broke the turn off may be over soon. */
  readonly kind: 'usage-limit' | 'interrupted'
  /** When it is sent. */
  readonly resumeAtMs: number
  /** Tries without any answer of the agent in between, this one included. */
  readonly attempt: number
  readonly maxAttempts: number
  /** All tries since the user has last said something. */
  readonly sessionTotal: number
  /** What broke the turn off. */
  readonly error: InterruptingError
  /** The conversation says so already. */
  readonly isErrorTold?: boolean
}

export interface InterruptingError {
  /** In English, as the host or the agent says it. */
  readonly message: string
  readonly reason?: string
  readonly sdkError?: string
  readonly errorStatus?: number
  readonly resetAtMs?: number
}

/** What the user may change of an input that waits. */
export type QueuedContent = Pick<
  QueuedAgentInput,
  'text' | 'persistedContent' | 'chatMessage' | 'files' | 'sourceDevice' | 'sharedTaskAuthor'
>

/** An input as a page has it: who wrote it, the host says. */
export type WrittenInput = Omit<QueuedAgentInput, 'authority' | 'sourceDevice'>

export interface SourcePlugin {
  /** Its key. */
  readonly pluginId: string
  readonly name: string
}

/** Somebody with another account, whom the user has let into the session. */
export interface SharedTaskAuthor {
  readonly memberId: string
  readonly displayName: string
}

export interface HeldBack {
  /** Of the plug-in. */
  readonly name: string
  /** In its words; empty where it gives none. */
  readonly reason: string
}

/** An input that waits in a session's queue, or is being dispatched. */
export interface QueuedAgentInput {
  readonly authority: Authority
  readonly clientId: string
  /** What the agent reads. */
  readonly text: string
  /** The JSON text of a `PersistedUserContent`: what the user's message row holds. */
  readonly persistedContent: string
  /** The message as the chat shows it. */
  readonly chatMessage: SessionMessage
  readonly createOpts: SessionCreateOptions
  readonly files?: readonly QueuedFile[]
  /** For display. What the input may do, its `authority` says. */
  readonly origin?: QueueOrigin
  readonly imSource?: ImSource
  /** What the company's relay tells of the chat message beside the user's own words. */
  readonly hookSource?: Readonly<Record<string, unknown>>
  /** The plug-in that has written it, or changed what the user wrote. */
  readonly sourcePlugin?: SourcePlugin
  /** What the user wrote before a plug-in changed it. */
  readonly original?: Pick<QueuedAgentInput, 'authority' | 'persistedContent'>
  /** A plug-in holds it back: it stays until the user has changed it, or lets it go once more. */
  readonly heldBackBy?: HeldBack
  /** The device on which the user wrote it, where that was another one. */
  readonly sourceDevice?: MessageSourceDevice
  /** The guest who has written it. */
  readonly sharedTaskAuthor?: SharedTaskAuthor
  readonly userName?: string
  readonly autoResume?: boolean
  readonly autoResumeInfo?: AutoResume
  /** The conversation was too long for it: it goes out once more, to a new one that is told of the old. */
  readonly needsFreshContext?: boolean
  /** The user holds it back: it stays, and others pass it. */
  readonly isHeld?: boolean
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
  /** Inputs of the queue that join the running turn, as soon as the agent reads them. */
  readonly steeringQueueClientIds: readonly string[]
  /** Inputs that somebody edits, in whatever window. */
  readonly editingClientIds?: readonly string[]
  /** The running turn takes inputs. */
  readonly canSteer?: boolean
  readonly recovery: InputRecovery | null
  readonly error: string | null
  readonly errorReason?: string | null
  readonly clearBoundaryMs: number | null
  /** The input whose turn is being dispatched or runs. */
  readonly activeClientId: string | null
  /** Since when it is no longer one that waits. */
  readonly activeSinceMs?: number
  /** The guest to whom all of the turn belongs that is being dispatched or runs. */
  readonly activeGuestId?: string
  /** The same for another computer or phone of the user. */
  readonly activeDeviceId?: string
  /** Of a guest's view: he has not begun the turn, and can't stop it. */
  readonly isOthersTurn?: true
  /** The plug-in that is still looking at a message before it goes on. */
  readonly heldUpBy?: string
  /** As far as the running turn may go, whatever mode the user has chosen. */
  readonly rights?: TurnRights
}
