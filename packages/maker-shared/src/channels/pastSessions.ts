import type { AgentKind } from '../agentKinds'
import { push, request } from './define'

/** A conversation that the user had with an agent outside the app. */
export interface PastSession {
  readonly key: string
  readonly agent: AgentKind
  readonly title: string
  /** A dialogue belongs to no project. */
  readonly sidebarBucket: 'project' | 'dialogue'
  /** The folder in which the agent worked; it may be gone. */
  readonly projectDir: string
  /** ISO text. */
  readonly updatedAt: string
  /** What it has become here, once it is imported. */
  readonly sessionId: string | null
  /** It went on outside after it was imported. */
  readonly hasNews: boolean
}

/** A part of the list: the whole of it at once would hold up everybody. */
export interface PastSessionScan {
  /** Newest first. */
  readonly candidates: readonly PastSession[]
  /** Where the next part begins, or null. */
  readonly next: number | null
  /** How many records were left out: those without a conversation of the user, and what began in this app. */
  readonly rejected: Readonly<Record<'claude' | 'codex' | 'pi' | 'existing', number>>
}

/** With what the agent goes on. */
export interface PastSessionModel {
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly permissionMode: string
}

export interface PastSessionImportRequest {
  readonly keys: readonly string[]
  readonly models: Readonly<Partial<Record<AgentKind, PastSessionModel>>>
}

export interface PastSessionProgress {
  readonly total: number
  readonly done: number
  /** The one that is read now. */
  readonly title: string
  /** How much of it has been read, from 0 to 1. */
  readonly part: number
}

export interface PastSessionImportResult {
  readonly inserted: number
  readonly updated: number
  /** The keys of those that could not be read or stored. */
  readonly failed: readonly string[]
  readonly isCancelled: boolean
}

/** Conversations that the agents' own programs have kept, listed and imported. */
export const pastSessionChannels = {
  pastSessions: {
    /** From 0 it looks at the agents' records anew. */
    scan: request<(from: number) => PastSessionScan>('past-sessions:scan'),
    /** Ends with the last of them. One import runs at a time. */
    importSessions: request<(request: PastSessionImportRequest) => PastSessionImportResult>(
      'past-sessions:import-sessions',
    ),
    /** Keeps what is complete, and nothing of the one that is being read. */
    cancelImport: request<() => void>('past-sessions:cancel-import'),
    /** Of the import that runs, or null. */
    readProgress: request<() => PastSessionProgress | null>('past-sessions:read-progress'),
    onProgress: push<PastSessionProgress | null>('past-sessions:progress'),
  },
}
