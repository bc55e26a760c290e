import type { CanUseTool, Options } from '@anthropic-ai/claude-agent-sdk'
import type { RewindFilesResult } from '../../engine/types'

// What the adapter reads of Claude Code's messages. They come from a process that we started; every field may be missing.

export interface ClaudeMessage {
  readonly type: string
  readonly subtype?: string
  readonly uuid?: string
  readonly session_id?: string
  /** Set on everything that a subagent says. */
  readonly parent_tool_use_id?: string | null
  readonly message?: ClaudeModelMessage
  readonly event?: ClaudeStreamEvent

  // assistant
  readonly parentUuid?: string
  readonly parent_uuid?: string
  readonly error?: string
  readonly thinking_duration_ms?: number

  // command_lifecycle: what becomes of an input
  readonly command_uuid?: string
  readonly state?: string
  readonly isReplay?: boolean

  // system
  readonly status?: string | null
  readonly permissionMode?: string
  readonly mcp_servers?: readonly { readonly name?: string; readonly status?: string }[]
  readonly compact_metadata?: {
    readonly trigger?: 'manual' | 'auto'
    readonly pre_tokens?: number
    readonly post_tokens?: number
  }
  readonly attempt?: number
  readonly max_retries?: number
  readonly retry_delay_ms?: number
  readonly error_status?: number | null

  /** user: what a tool tells programs about its result. */
  readonly tool_use_result?: unknown

  // system: tasks
  readonly task_id?: string
  readonly tool_use_id?: string
  /** The subagent that began this task. */
  readonly parent_task_id?: string
  readonly task_type?: string
  readonly description?: string
  readonly summary?: string
  readonly tasks?: readonly { readonly task_id: string; readonly ambient?: boolean }[]
  /** Another one each time that a task is resumed. */
  readonly run_id?: string
  /** What a subagent was told. */
  readonly prompt?: string
  readonly last_tool_name?: string
  readonly workflow_progress?: unknown
  /** Housekeeping of Claude Code, unless a skill runs in it. */
  readonly ambient?: boolean
  readonly patch?: { readonly status?: string; readonly description?: string; readonly error?: string }

  // rate_limit_event: of a subscription
  readonly rate_limit_info?: ClaudeRateLimit

  // result
  readonly is_error?: boolean
  readonly result?: string
  readonly errors?: readonly string[]
  readonly api_error_status?: number | null
  readonly startup_failure_reason?: string
  /** The inputs that this turn has answered. */
  readonly user_message_uuids?: readonly string[]
  readonly duration_ms?: number
  /** Of the main agent, or of a task. */
  readonly usage?: ClaudeRequestUsage & ClaudeTaskUsage
  /** Sums over the conversation. */
  readonly modelUsage?: Readonly<Record<string, ClaudeModelUsage>>
  readonly model_usage_since_last_result?: Readonly<Record<string, ClaudeModelUsage>>
}

export interface ClaudeRateLimit {
  readonly status?: string
  /** In seconds. */
  readonly resetsAt?: number
  readonly rateLimitType?: string
  /** A part of one. */
  readonly utilization?: number
}

interface ClaudeModelMessage {
  readonly id?: string
  readonly model?: string
  readonly stop_reason?: string | null
  readonly usage?: ClaudeRequestUsage
  readonly content?: string | readonly ClaudeBlock[]
}

export interface ClaudeRequestUsage {
  readonly input_tokens?: number
  readonly output_tokens?: number
  readonly cache_read_input_tokens?: number
  readonly cache_creation_input_tokens?: number
}

interface ClaudeTaskUsage {
  readonly total_tokens?: number
  readonly tool_uses?: number
  readonly duration_ms?: number
}

export interface ClaudeModelUsage {
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly cacheReadInputTokens?: number
  readonly cacheCreationInputTokens?: number
  readonly contextWindow?: number
  readonly costUSD?: number
  /** "unknown": Claude Code has no price for this model and took another one's. */
  readonly costBasis?: string
}

export interface ClaudeBlock {
  readonly type: string
  readonly text?: string
  readonly thinking?: string
  readonly id?: string
  readonly name?: string
  readonly input?: unknown
  readonly tool_use_id?: string
  readonly content?: string | readonly ClaudeBlock[]
  readonly is_error?: boolean
  readonly source?: { readonly type?: string; readonly media_type?: string; readonly data?: string }
}

export interface ClaudeStreamEvent {
  readonly type: string
  readonly index?: number
  readonly message?: ClaudeModelMessage
  readonly content_block?: ClaudeBlock
  readonly delta?: {
    readonly type?: string
    readonly text?: string
    readonly thinking?: string
    readonly partial_json?: string
  }
  readonly usage?: ClaudeRequestUsage
}

/** The operations of a running conversation that the adapter uses. */
export interface ClaudeQuery extends AsyncIterable<ClaudeMessage> {
  /** Resolves when it answers requests. */
  initializationResult(): Promise<unknown>
  /** `cancelQueued`: also what was sent and not begun. Otherwise that runs afterwards. */
  interrupt(options?: { readonly cancelQueued?: boolean }): Promise<unknown>
  setPermissionMode(mode: ClaudePermissionMode): Promise<unknown>
  setModel(model: string): Promise<void>
  applyFlagSettings(settings: {
    effortLevel?: ClaudeEffort | null
    fastMode?: boolean
    claudeMdExcludes?: string[]
    /** They take the place of all that were told before. */
    permissions?: { allow: string[]; deny: string[]; ask?: string[]; additionalDirectories: string[] }
  }): Promise<void>
  rewindFiles(userMessageId: string, options: { dryRun: boolean }): Promise<RewindFilesResult>
  stopTask(taskId: string): Promise<void>
  /** The end of what a command in the background has written, also when it has just ended. */
  getTaskOutput?(taskId: string): Promise<ClaudeTaskOutput>
  supportedModels(): Promise<readonly ClaudeModelInfo[]>
  /** What "/usage" shows. Newer versions may name it otherwise. */
  usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET?(options: { skipBehaviors: boolean }): Promise<unknown>
  supportedCommands(): Promise<readonly ClaudeCommand[]>
  close(): void
}

export interface ClaudeTaskOutput {
  readonly output: string
  readonly total_bytes: number
  readonly truncated: boolean
}

/** What can be called by its name after "/". */
export interface ClaudeCommand {
  readonly name: string
  /** Other names that lead to it. */
  readonly aliases?: readonly string[]
  readonly description: string
  /** It is Claude Code's own. */
  readonly builtin?: boolean
  /** Where its file lies. Other kinds of commands have other words here, or none. */
  readonly source?: string
  /** What Claude Code adds to the description, to tell the same. */
  readonly descriptionEnding?: string
}

/** A model in Claude Code's own list. */
export interface ClaudeModelInfo {
  /** An id, or a name such as "opus" or "default". */
  readonly value: string
  /** What the name stands for now. */
  readonly resolvedModel?: string
  readonly displayName: string
  readonly supportedEffortLevels?: readonly string[]
  readonly supportsFastMode?: boolean
}

export interface ClaudeUserMessage {
  readonly type: 'user'
  readonly uuid: `${string}-${string}-${string}-${string}-${string}`
  readonly parent_tool_use_id: null
  readonly message: {
    readonly role: 'user'
    readonly content: string | ClaudeInputBlock[]
  }
}

export type ClaudeInputBlock =
  | { readonly type: 'text'; readonly text: string }
  | {
      readonly type: 'image'
      readonly source: {
        readonly type: 'base64'
        readonly media_type: 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'
        readonly data: string
      }
    }

/** Starts a conversation that takes its messages from `prompt` until that ends. */
export type StartClaudeQuery = (request: {
  readonly prompt: AsyncIterable<ClaudeUserMessage>
  readonly options: Options
}) => ClaudeQuery

/** The modes that we use; what they don't cover the adapter answers itself. */
export type ClaudePermissionMode = 'default' | 'acceptEdits' | 'plan'
export type ClaudeEffort = 'low' | 'medium' | 'high' | 'xhigh' | 'max'

export type { CanUseTool as ClaudeCanUseTool }
