/** The content of a stored user message. The composer writes it, the host reads it. */
export interface PersistedUserContent {
  readonly text: string
  readonly images: readonly PersistedImage[]
  readonly files: readonly PersistedFile[]
  readonly quotesEncoded?: boolean
  readonly pastedTextRanges?: readonly PastedTextRange[]
  readonly slashCommandRanges?: readonly TextRange[]
  readonly sessionReferences?: readonly PersistedSessionReference[]
  readonly agentReferences?: readonly AgentInputReference[]
}

/** UTF-16 code units of the text, start inclusive, end exclusive. */
export interface TextRange {
  readonly start: number
  readonly end: number
}

/** A long pasted text, which the chat shows folded. */
export interface PastedTextRange extends TextRange {
  /** What stands in its place. */
  readonly display: string
}

export interface PersistedImage {
  readonly url: string
  readonly mimeType?: string
  readonly name?: string
}

export interface PersistedFile {
  readonly path: string
  readonly name?: string
  readonly url?: string
  readonly mimeType?: string
}

export interface PersistedSessionReference {
  readonly sessionId: string
  readonly messageClientId?: string
  readonly range: 'recent' | 'around-anchor'
  readonly messageCount: number
  readonly truncated: boolean
}

/** How a bot's host is at the moment of sending. It is not stored. */
export interface BotHostSnapshot {
  readonly availability: 'ready' | 'degraded' | 'failed' | 'unverified' | 'unavailable'
  readonly activity: 'working' | 'idle' | 'unknown'
  readonly activeDelegations: number
  readonly reason?: string
}

export type AgentInputReference = TextRange &
  (
    | { readonly kind: 'session'; readonly sessionId: string; readonly title?: string }
    | { readonly kind: 'message'; readonly sessionId: string; readonly messageClientId: string; readonly text?: string }
    | { readonly kind: 'project'; readonly name: string; readonly workingDir: string }
    | { readonly kind: 'browser-tab'; readonly tabId: string; readonly url: string; readonly title?: string }
    | {
        readonly kind: 'desktop-window'
        readonly pid: number
        readonly windowId: number
        readonly appName: string
        readonly title?: string
      }
    | {
        readonly kind: 'plugin-resource'
        readonly ghostId: string
        readonly tool: string
        readonly resourceId: string
        readonly label: string
      }
    /** The user wants it to be used. */
    | { readonly kind: 'plugin'; readonly ghostKey: string; readonly name: string }
    | { readonly kind: 'bot'; readonly botId: string; readonly name: string; readonly hostSnapshot?: BotHostSnapshot }
  )
