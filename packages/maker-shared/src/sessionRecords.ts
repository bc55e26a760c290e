import type { StoredAgentKind } from './agentKinds'

export type SessionStatus = 'active' | 'archived' | 'deleted'

/** A stored session as the pages hold it. Times are ISO texts. */
export interface SessionRow {
  readonly id: string
  readonly title: string | null
  readonly workingDir: string
  readonly workspaceKind: 'project' | 'dialogue'
  readonly model: string
  readonly effort: string | null
  readonly permissionMode: string
  readonly providerId: string | null
  readonly status: SessionStatus
  readonly agentKind: StoredAgentKind
  readonly sdkSessionId: string | null
  readonly fastMode: boolean
  readonly planMode: boolean
  readonly source: string
  readonly contextTokens: number
  readonly contextWindow: number
  readonly turnStartedAt: string | null
  readonly turnEndedAt: string | null
  readonly pinnedAt: string | null
  readonly lastUserSendAt: string | null
  readonly createdAt: string
  readonly updatedAt: string
  /** One line of the newest message, for lists. */
  readonly preview: string | null
  readonly messageCount: number
  /** The folders that the agent may read, and those that it may write in, beside its own. */
  readonly extraDirs?: readonly string[]
  readonly writableDirs?: readonly string[]
  /** The session whose conversation this one has gone on with. */
  readonly parentSessionId?: string | null
  /** The computer on which its agent works, where that is another one. */
  readonly agentDeviceId?: string
  /** The SSH host on which agent and folder are, if not on this computer. */
  readonly remoteHostId?: string
  /** No list shows it since then. */
  readonly hiddenAt?: string | null
}

/** Of what a tool has answered, where details are left out: enough to tell how the step ended. */
export const MAX_CUT_RESULT_CHARS = 500

/** A message of a session as the pages hold it; the client id is its identity on both sides. */
export interface SessionMessage {
  readonly clientId: string
  readonly id?: string
  readonly role: string
  readonly content: string
  /** The content is cut, and so long as a whole. */
  readonly fullLength?: number
  readonly createdAt: string
  readonly isStreaming?: boolean
  readonly toolUseId?: string
  readonly parentToolUseId?: string
  readonly agentMeta?: Readonly<Record<string, unknown>>
  /** The JSON text of a `PersistedUserContent`. */
  readonly persistedContent?: string
  /** Shown before the host has stored it. */
  readonly isPendingPersist?: boolean
  /** Sent from this window; a mark of the page. */
  readonly isLocalSend?: boolean
  readonly thinkingFinishedAtMs?: number
  readonly thinkingDurationMs?: number
}
