import type { AgentCapabilities } from '../agentCapabilities'
import type { AgentTaskUpdate, SessionEvent } from '../agentEvents'
import type { AgentKind } from '../agentKinds'
import type { InputQueueProjection, QueuedContent, SessionCreateOptions, WrittenInput } from '../inputQueue'
import type { InteractionDecision, InteractionRequest } from '../interactions'
import type { SessionMessage, SessionRow, SessionStatus } from '../sessionRecords'
import { forDevices, forGuests, listForGuests, push, request } from './define'

export interface CreateSessionRequest extends SessionCreateOptions {
  /** Chosen by the page, so that it can show the session before the host has answered. */
  readonly id?: string
  readonly workspaceKind: 'project' | 'dialogue'
  readonly title?: string
  /** Another device of the account, on which the agent works. Its files, tools and questions are those of this computer. */
  readonly agentDeviceId?: string
  /** An SSH host: the working folder is one of that, and the agent works there. */
  readonly remoteHostId?: string
}

/** What became of a send. A refused one says why; its text stays with the page. */
export type SendOutcome =
  | { readonly accepted: true; readonly clientId: string; readonly queued: boolean }
  | { readonly accepted: false; readonly code: HostSendFailureCode; readonly message: string }

export type HostSendFailureCode =
  | 'SESSION_NOT_FOUND'
  | 'SESSION_RUNNING'
  | 'CREDENTIAL_SWITCH_BUSY'
  | 'WORKDIR_MISSING'
  | 'LAZY_CREATE_FAILED'
  | 'REHYDRATE_FAILED'
  | 'HOST_NOT_READY'
  | 'SEND_FAILED'

export interface SessionEventPush {
  readonly sessionId: string
  readonly event: SessionEvent
  /** The client id of the row that holds, or will hold, what this event says. */
  readonly persistId?: string
  /** When that row was begun, so that a window puts the message where the row will stand. */
  readonly createdAt?: string
  /** Where a piece of streaming text begins in its whole text, so that a window knows a piece that it has already. */
  readonly textOffset?: number
}

export interface ActiveSession {
  readonly sessionId: string
  readonly agentKind: AgentKind
  readonly isTurnRunning: boolean
  readonly turnStartedAtMs: number | null
  /** Subagents and commands that work now, also beside the turns. */
  readonly runningTasks: readonly AgentTaskUpdate[]
  /** Assistant text that is streaming now and under which client id it will be stored. */
  readonly openText: { readonly persistId: string; readonly text: string } | null
}

export interface PendingInteraction {
  readonly request: InteractionRequest
  readonly persistId?: string
}

export interface MessagePage {
  /** Oldest first. */
  readonly messages: readonly SessionMessage[]
  readonly hasMore: boolean
  /** There are later ones than these. */
  readonly hasNewer: boolean
}

export interface MessagePageRequest {
  readonly limit: number
  /** The client id of the message that ends the page, begins it, or stands in its middle. Without one the newest come. */
  readonly before?: string
  readonly after?: string
  readonly around?: string
  /** In place of one of these: the first messages of the conversation. */
  readonly fromStart?: boolean
  /** Long results of tools come shortened; `fullLength` marks them, and `getMany` has them whole. */
  readonly cutsResults?: boolean
  /** The call whose subagent has said them; without it those of the agent itself. */
  readonly parentToolUseId?: string
}

/** A patch of what the user may change on a session. */
export interface SessionSettingsPatch {
  readonly model?: string
  readonly providerId?: string | null
  readonly effort?: string | null
  readonly permissionMode?: string
  readonly fastMode?: boolean
  readonly planMode?: boolean
}

/** A session that ends in an error, and the client id of the message that tells it. */
export interface ErrorTail {
  readonly sessionId: string
  readonly clientId: string
}

export interface AgentStatus {
  readonly binaryReady: boolean
  readonly version: string | null
  /** 0 to 100 while the program is being fetched. */
  readonly downloadPercent: number | null
  readonly login: 'logged-in' | 'logged-out' | 'unknown'
  readonly error?: string
}

export interface AgentBinaryVersion {
  readonly kind: AgentKind
  readonly binaryPath: string | null
  readonly version: string | null
  /** "binary_not_ready", or why the program did not answer. */
  readonly error?: string
  /** The newest that this app works with; null unless it was asked for. */
  readonly latestVersion: string | null
  readonly updateAvailable: boolean
  readonly latestCheckFailed: boolean
}

/** A point of the screen with the part of that screen on which windows may lie, as only a page knows them. */
export interface ScreenPlace {
  readonly x: number
  readonly y: number
  readonly workArea: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
}

/** Sessions, their turns and their messages. */
export const sessionChannels = {
  maker: {
    createSession: request<(options: CreateSessionRequest) => { sessionId: string }>(
      'maker:create-session',
      forDevices,
    ),
    send: request<(sessionId: string, input: WrittenInput) => SendOutcome>('maker:send', forGuests),
    /** Stops the running turn; what waits in the queue stays there, paused. */
    stopTurn: request<(sessionId: string) => InputQueueProjection>('maker:stop-turn', forGuests),
    stopAgentTask: request<(sessionId: string, taskId: string) => { ok: true }>('maker:stop-agent-task', forDevices),
    stopSessionBackgroundTasks: request<(sessionId: string) => { ok: true }>(
      'maker:stop-session-background-tasks',
      forDevices,
    ),
    /** The agent summarizes what it remembers, to make room in its context. False when that did not work. */
    compact: request<(sessionId: string) => { compacted: boolean; projection: InputQueueProjection }>(
      'maker:compact',
      forDevices,
    ),
    listActive: request<() => readonly ActiveSession[]>('maker:list-active', listForGuests),
    /** Shows the session in a window of its own, near this place; one that shows it already comes forward. */
    openSessionInNewWindow: request<(sessionId: string, place: ScreenPlace) => void>(
      'maker:open-session-in-new-window',
    ),
    /** The same for a session that was dropped at this place. False when a window of the app lies there. */
    openSessionInNewWindowIfDroppedOutside: request<(sessionId: string, place: ScreenPlace) => boolean>(
      'maker:open-session-in-new-window-if-dropped-outside',
    ),
    getCapabilities: request<(agentKind: AgentKind) => AgentCapabilities>('maker:get-capabilities', forDevices),
    listAvailableAgents: request<() => readonly AgentKind[]>('maker:list-available-agents', forDevices),
    onAgentsChanged: push('maker:agents:changed', { topics: ['sessions'] }),
    agent: {
      getStatus: request<(agentKind: AgentKind) => AgentStatus>('maker:agent:get-status', forDevices),
      binaryVersion: request<
        (agentKind: AgentKind, options?: { checkLatest?: boolean; bypassCache?: boolean }) => AgentBinaryVersion
      >('maker:agent:binary-version', forDevices),
      /** Fetches the agent's program when this computer has none, or an old one. */
      install: request<(agentKind: AgentKind) => AgentStatus>('maker:agent:install', forDevices),
      onStatusChanged: push<{ agentKind: AgentKind; status: AgentStatus }>('maker:agent:status-changed', {
        topics: ['sessions'],
      }),
    },
    setSessionSettings: request<(sessionId: string, patch: SessionSettingsPatch) => SessionRow>(
      'maker:set-session-settings',
      forDevices,
    ),
    /** The folders that the agent may read, and those that it may write in, beside its own. */
    setExtraDirs: request<(sessionId: string, directories: readonly string[]) => readonly string[]>(
      'maker:set-extra-dirs',
      forDevices,
    ),
    setWritableDirs: request<(sessionId: string, directories: readonly string[]) => readonly string[]>(
      'maker:set-writable-dirs',
      forDevices,
    ),
    resolveInteraction: request<(sessionId: string, requestId: string, decision: InteractionDecision) => void>(
      'maker:resolve-interaction',
      forGuests,
    ),
    listPendingInteractions: request<(sessionId: string) => readonly PendingInteraction[]>(
      'maker:list-pending-interactions',
      forGuests,
    ),
    onInteractionRequest: push<{ sessionId: string; request: InteractionRequest; persistId?: string }>(
      'maker:interaction-request',
      { ...forGuests, topics: ['sessions', 'session'] },
    ),
    onInteractionDismissed: push<{
      sessionId: string
      requestId: string
      reason?: string
      resolvedAs?: 'allow' | 'deny'
    }>('maker:interaction-dismissed', { ...forGuests, topics: ['sessions', 'session'] }),
    onEvent: push<SessionEventPush>('maker:event', { ...forGuests, topics: ['session'] }),
    input: {
      getProjection: request<(sessionId: string) => InputQueueProjection>('maker:input:get-projection', forGuests),
      /** Takes a waiting input out of the queue; false when it was on its way already. */
      drop: request<(sessionId: string, clientId: string) => { dropped: boolean; projection: InputQueueProjection }>(
        'maker:input:drop',
        forGuests,
      ),
      /** Changes what a waiting input says; false when it is on its way already. */
      updateContent: request<
        (
          sessionId: string,
          clientId: string,
          content: QueuedContent,
        ) => { updated: boolean; projection: InputQueueProjection }
      >('maker:input:update-content', forGuests),
      /** To a place among the waiting inputs, counted before it is taken out. */
      move: request<(sessionId: string, clientId: string, position: number) => InputQueueProjection>(
        'maker:input:move',
        forDevices,
      ),
      /** Holds an input back, so that others pass it. */
      setHeld: request<(sessionId: string, clientId: string, isHeld: boolean) => InputQueueProjection>(
        'maker:input:set-held',
        forDevices,
      ),
      /** Somebody edits the input, so it stays. The lock ends by itself unless it is renewed. */
      setEditLock: request<(sessionId: string, clientId: string, isLocked: boolean) => InputQueueProjection>(
        'maker:input:set-edit-lock',
        forDevices,
      ),
      /** Gives an input to the running turn, or lets it begin the next one. False when it is not in the queue. */
      steer: request<(sessionId: string, clientId: string) => { found: boolean; projection: InputQueueProjection }>(
        'maker:input:steer',
        forDevices,
      ),
      resume: request<(sessionId: string) => { projection: InputQueueProjection }>('maker:input:resume', forDevices),
      clearError: request<(sessionId: string) => InputQueueProjection>('maker:input:clear-error', forDevices),
      retryLastError: request<(sessionId: string) => { projection: InputQueueProjection }>(
        'maker:input:retry-last-error',
        forDevices,
      ),
      onProjection: push<InputQueueProjection>('maker:input:projection', {
        ...forGuests,
        topics: ['sessions', 'session'],
      }),
    },
  },
  localDb: {
    sessions: {
      get: request<(sessionId: string) => SessionRow | null>('local-db:sessions:get', forGuests),
      getMany: request<(sessionIds: readonly string[]) => readonly SessionRow[]>(
        'local-db:sessions:get-many',
        forDevices,
      ),
      list: request<
        (options: {
          limit: number
          status: SessionStatus
          before?: { updatedAt: string; id: string }
        }) => readonly SessionRow[]
      >('local-db:sessions:list', listForGuests),
      rename: request<(sessionId: string, title: string) => SessionRow>('local-db:sessions:rename', forDevices),
      setStatus: request<(sessionId: string, status: SessionStatus) => SessionRow>(
        'local-db:sessions:set-status',
        forDevices,
      ),
      setPinned: request<(sessionId: string, isPinned: boolean) => SessionRow>(
        'local-db:sessions:set-pinned',
        forDevices,
      ),
      /** Interrupted turns are among them: the next start of the app ends them with an error. */
      errorTailPending: request<() => readonly ErrorTail[]>('local-db:sessions:error-tail-pending', forDevices),
    },
    sessionsPush: {
      onCreated: push<{ sessionId: string; session: SessionRow }>('local-db:sessions:created', {
        topics: ['sessions'],
      }),
      onPatched: push<{ sessionId: string; patch: Partial<SessionRow> }>('local-db:sessions:patched', {
        ...forGuests,
        topics: ['sessions', 'session'],
      }),
    },
    messages: {
      list: request<(sessionId: string, options: MessagePageRequest) => MessagePage>(
        'local-db:messages:list',
        forGuests,
      ),
      getMany: request<(sessionId: string, clientIds: readonly string[]) => readonly SessionMessage[]>(
        'local-db:messages:get-many',
        forGuests,
      ),
      /** The user has read the error; null when there is none. */
      dismissError: request<(sessionId: string, clientId: string) => SessionMessage | null>(
        'local-db:messages:dismiss-error',
        forDevices,
      ),
      onCreated: push<{ sessionId: string; message: SessionMessage }>('local-db:messages:created', {
        ...forGuests,
        topics: ['session'],
      }),
      onDeleted: push<{ sessionId: string; clientId: string; clientIds: readonly string[] }>(
        'local-db:messages:deleted',
        { ...forGuests, topics: ['session'] },
      ),
    },
    recentWorkdirs: {
      list: request<() => readonly string[]>('local-db:recent-workdirs:list', forDevices),
      remove: request<(workdir: { path: string }) => { deleted: boolean }>(
        'local-db:recent-workdirs:remove',
        forDevices,
      ),
    },
  },
}
