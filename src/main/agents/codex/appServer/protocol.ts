import type { JsonRecord } from '@marnu/maker-shared/records'

// What Marnu reads of the Codex app-server's protocol.

export interface InitializeResult {
  /** The client's name, a slash, the version of Codex, and more. */
  readonly userAgent: string
  readonly codexHome: string
  readonly platformOs: string
}

export interface CodexThread {
  readonly id: string
  /** Of a subagent. */
  readonly parentThreadId?: string | null
  readonly model?: string | null
  /** The file that holds the conversation. */
  readonly path?: string | null
  readonly status?: { readonly type: string }
}

export interface CodexTurn {
  readonly id: string
  readonly status: 'completed' | 'interrupted' | 'failed' | 'inProgress'
  readonly error?: CodexTurnError | null
}

export interface CodexTurnError {
  readonly message: string
  /** A name, or an object whose one key is the name. */
  readonly codexErrorInfo?: unknown
  readonly additionalDetails?: string | null
}

export interface CodexTokenUsage {
  readonly totalTokens: number
  readonly inputTokens: number
  readonly cachedInputTokens: number
  readonly cacheWriteInputTokens?: number
  readonly outputTokens: number
}

export interface CodexFileChange {
  readonly path: string
  readonly kind: { readonly type: string }
  readonly diff: string
}

/** One step of a turn. Which fields there are depends on its type. */
export interface CodexItem {
  readonly type: string
  readonly id: string
  readonly text?: string
  readonly phase?: string | null
  /** Of a user's message: the id that it was sent with. */
  readonly clientId?: string | null
  readonly summary?: readonly string[]
  readonly content?: unknown
  readonly command?: string
  readonly cwd?: string
  readonly commandActions?: readonly { readonly command?: string }[]
  readonly aggregatedOutput?: string | null
  readonly exitCode?: number | null
  readonly durationMs?: number | null
  readonly status?: string
  readonly changes?: readonly CodexFileChange[]
  readonly server?: string
  readonly namespace?: string | null
  readonly tool?: string
  readonly arguments?: unknown
  readonly error?: { readonly message: string } | null
  readonly result?: unknown
  readonly contentItems?: readonly unknown[] | null
  readonly success?: boolean | null
  readonly receiverThreadIds?: readonly string[]
  readonly prompt?: string | null
  readonly model?: string | null
  readonly agentsStates?: Readonly<Record<string, unknown>>
  readonly kind?: string
  readonly agentThreadId?: string
  readonly agentPath?: string
  readonly action?: JsonRecord | null
  readonly query?: string
  readonly path?: string
  readonly savedPath?: string
  readonly delivery?: string | null
  readonly questions?: unknown
}
