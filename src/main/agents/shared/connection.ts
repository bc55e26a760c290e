/** So long an agent may take to answer a change of its settings. Whoever waits for it gives up a moment later. */
export const SETTINGS_ANSWER_LIMIT_MS = 3000

/** A running program that a conversation speaks to. */
export interface AgentConnection<Message> {
  send(message: Message): void
  /** Asks it to leave the turn. One that is ending may not hear it. */
  interrupt(): Promise<unknown>
  /** Ends it and reports nothing more. One that works writes down first how far it came. */
  close(isWorking?: boolean): Promise<void>
}

/** A program together with what it was started with. */
export interface OpenProcess<Message> {
  readonly connection: AgentConnection<Message>
  /** It was told something that holds no more. */
  isOutdated(): boolean
  /** It may still do what the user has taken back. */
  mayDoTooMuch?(): boolean
}
