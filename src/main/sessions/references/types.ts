export interface ReferenceMessage {
  readonly role: 'user' | 'assistant'
  /** Who said it in the user's place. */
  readonly speaker?: string
  /** Never blank. */
  readonly content: string
  readonly createdAt?: number
  /** The message itself that is referred to. */
  readonly isAnchor?: boolean
}

/** What the agent gets to read of a session that a message refers to. */
export interface ReferenceContext {
  readonly sessionId: string
  readonly title?: string
  readonly messages: readonly ReferenceMessage[]
  /** There is more in the session than these messages, or one of them was shortened. */
  readonly truncated: boolean
  /** Why there is nothing, or not what was referred to. */
  readonly missing?: 'session' | 'message'
}
