import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'

/** Where the user's own agents keep their settings and records. */
export type AgentHomes = Readonly<Record<AgentKind, string>> & { readonly user: string }

/** A file in which an agent keeps a conversation, or a part of one. */
export interface RecordFile {
  readonly agent: AgentKind
  /** By which the agent knows the conversation. */
  readonly id: string
  readonly file: string
  readonly size: number
  readonly modifiedAt: number
  /** Null for a file that holds no conversation of the user. */
  readonly summary: RecordSummary | null
}

/** What the beginning and the end of a record tell. */
export interface RecordSummary {
  /** Who led the conversation: the user, this app, or another agent. */
  readonly origin: 'user' | 'app' | 'agent'
  readonly title: string
  readonly workingDir: string
  readonly updatedAt: number
  readonly isArchived: boolean
  /** It belongs to no project. */
  readonly isDialogue: boolean
}

/** What a step of a conversation becomes in a session. */
export interface ImportedRow {
  /** The same at every import. */
  readonly key: string
  readonly role: MessageRole
  readonly content: string
  readonly createdAt: number
  readonly toolUseId?: string
  readonly agentMeta?: AgentMeta
  /** What the user attached. */
  readonly pictures?: readonly ImportedPicture[]
}

export interface ImportedPicture {
  readonly mimeType: string
  readonly bytes: Uint8Array
}

export type ReaderTask = ScanTask | ReadTask

export interface ScanTask {
  readonly kind: 'scan'
  readonly homes: AgentHomes
  /**
   * The files of an earlier scan, as JSON: those that have not changed are not read again. A text goes to the thread in
   * far less time than so many records.
   */
  readonly known: string
}

export interface ReadTask {
  readonly kind: 'read'
  readonly agent: AgentKind
  readonly home: string
  readonly file: string
  /** Leaves out what this app wrote down itself while it led the conversation. */
  readonly withoutOwn: boolean
}

export interface ReadRows {
  readonly rows: readonly ImportedRow[]
  /** How much of the record has been read, from 0 to 1. */
  readonly progress: number
}

/** Does a task beside the host and hands over each part of the outcome before it goes on to the next. */
export interface Reader {
  scan(task: Omit<ScanTask, 'kind'>, take: (files: readonly RecordFile[]) => void, signal: AbortSignal): Promise<void>
  read(task: Omit<ReadTask, 'kind'>, take: (part: ReadRows) => Promise<void>, signal: AbortSignal): Promise<void>
}
