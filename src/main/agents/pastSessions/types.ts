import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'

/** Where the user's own agents keep their settings and records. */
export type AgentHomes = Readonly<Record<AgentKind, string>> & {
  readonly user: string
  /** Where Codex may have kept conversations before, or does so for other programs. */
  readonly formerCodex?: readonly string[]
}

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
  /** The memory of an earlier scan: files that have not changed are not read again. */
  readonly memory: Uint8Array | null
}

/** A conversation with an agent. What the user has no part in says that another agent led it. */
export interface Conversation extends RecordSummary, Pick<RecordFile, 'agent' | 'id' | 'file'> {
  readonly key: string
  /** It belongs to no project. */
  readonly isDialogue: boolean
}

export interface ScannedPart {
  readonly conversations: readonly Conversation[]
  /** Comes with the last part. The threads share it: copying thousands of records would hold up the host. */
  readonly memory?: Uint8Array
}

export interface ReadTask {
  readonly kind: 'read'
  readonly agent: AgentKind
  readonly file: string
  /** Leaves out what this app wrote down itself while it led the conversation. */
  readonly withoutOwn: boolean
}

export interface ReadRows {
  readonly rows: readonly ImportedRow[]
  /** How much of the record has been read, from 0 to 1. */
  readonly progress: number
}

export type ReaderReply =
  { readonly kind: 'part'; readonly part: ReadRows | ScannedPart } | { readonly kind: 'end'; readonly error?: string }

/** Does a task beside the host and hands over each part of the outcome before it goes on to the next. */
export interface Reader {
  scan(task: Omit<ScanTask, 'kind'>, take: (part: ScannedPart) => void, signal: AbortSignal): Promise<void>
  read(task: Omit<ReadTask, 'kind'>, take: (part: ReadRows) => Promise<void>, signal: AbortSignal): Promise<void>
  dispose(): void
}
