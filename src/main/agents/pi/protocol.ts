import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { partInlineThinking } from '@marnu/model-bridges/responsesToChat/inlineThinking'

// What pi says and hears in its RPC mode, as far as it is read here. Every field may be missing.

export interface PiUsage {
  readonly input?: number
  readonly output?: number
  readonly cacheRead?: number
  readonly cacheWrite?: number
  readonly cost?: { readonly total?: number }
}

export interface PiContentBlock {
  readonly type: string
  readonly text?: string
  readonly thinking?: string
  readonly name?: string
  /** Of an image: base64. */
  readonly data?: string
  readonly mimeType?: string
}

export interface PiMessage {
  readonly role?: string
  readonly content?: string | readonly PiContentBlock[]
  readonly model?: string
  readonly usage?: PiUsage
  readonly stopReason?: string
  readonly timestamp?: number
  readonly errorMessage?: string
  /** Of a message that an extension has written. */
  readonly customType?: string
  readonly details?: JsonRecord
}

export interface PiStreamEvent {
  readonly type: string
  readonly contentIndex?: number
  readonly delta?: string
  readonly content?: string
  readonly toolName?: string
}

/** An entry of a session's record. */
export interface PiEntry {
  readonly type?: string
  readonly id?: string
  readonly parentId?: string | null
  readonly timestamp?: string
  readonly message?: PiMessage
  readonly summary?: string
  readonly customType?: string
  readonly data?: unknown
}

export interface PiEvent {
  readonly type: string
  readonly message?: PiMessage
  readonly assistantMessageEvent?: PiStreamEvent
  readonly toolCallId?: string
  readonly toolName?: string
  readonly args?: unknown
  readonly result?: unknown
  readonly isError?: boolean
  /** The messages that wait for the end of a step. */
  readonly steering?: readonly string[]
  readonly willRetry?: boolean
  readonly aborted?: boolean
  readonly reason?: string
  readonly errorMessage?: string
  readonly attempt?: number
  readonly maxAttempts?: number
  readonly delayMs?: number
  /** Of an extension that failed. */
  readonly extensionPath?: string
  readonly event?: string
  readonly error?: string
}

/** The methods that wait for an answer. */
export const DIALOGS: readonly string[] = ['select', 'confirm', 'input', 'editor']

/** What an extension wants of the user. Only dialogs wait for an answer. */
export interface PiUiRequest {
  readonly type: 'extension_ui_request'
  readonly id: string
  readonly method: string
  readonly title?: string
  readonly message?: string
  readonly options?: readonly string[]
  readonly placeholder?: string
  /** The text that an editor begins with. */
  readonly prefill?: string
  /** After so many milliseconds pi goes on without an answer. */
  readonly timeout?: number
  readonly statusKey?: string
  readonly statusText?: string
}

export interface PiCommand {
  readonly type: string
  readonly [field: string]: unknown
}

export interface PiResponse {
  readonly type: 'response'
  readonly id?: string
  readonly command?: string
  readonly success: boolean
  readonly error?: string
  readonly data?: JsonRecord
}

export interface PiImage {
  readonly type: 'image'
  readonly data: string
  readonly mimeType: string
}

/** One message of the user on its way to pi. */
export interface PiPrompt {
  readonly inputId: string
  readonly text: string
  readonly images: readonly PiImage[]
}

export type PiDialogAnswer = { readonly value: string } | { readonly confirmed: boolean } | { readonly cancelled: true }

/** The text of a message or of a tool's result. */
export function textOfContent(content: unknown): string {
  if (typeof content === 'string') return content
  return blocksOf(content)
    .flatMap(({ type, text }) => (type === 'text' && text ? text : []))
    .join('\n')
}

/** What an answer says, without the thinking that some services write into it. */
export function answerOf(content: unknown): string {
  return textOfContent(
    blocksOf(content).map((block) => (block.text ? { ...block, text: partInlineThinking(block.text).said } : block)),
  )
}

export const blocksOf = (content: unknown): readonly PiContentBlock[] =>
  Array.isArray(content) ? (content.filter(isRecord) as unknown as PiContentBlock[]) : []
