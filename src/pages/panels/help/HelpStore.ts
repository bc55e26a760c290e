/*
 * Holds the help conversation as a snapshot and copies its messages to the storage. A question is
 * kept first and then sent through the bridge with those before it; its answer counts only if the
 * number in #asked is still the one the question took. On construction the stored messages are
 * read back, without any waiting or failure.
 */
import type { HelpAnswer, HelpFailure, HelpMessage } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { createId } from '@paralleldrive/cuid2'
import { Store } from '../../ui/Store'

const MAX_MESSAGES = 100

export interface HelpConversation {
  readonly messages: readonly HelpMessage[]
  /** An answer is awaited. */
  readonly pending: boolean
  /** Why the last question has none. */
  readonly failure?: HelpFailure
}

export interface HelpStoreOptions {
  /** The entry of the local storage that keeps the conversation. */
  readonly key: string
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  readonly bridge: {
    ask(conversation: readonly Omit<HelpMessage, 'id'>[]): Promise<HelpAnswer>
    stop(): Promise<void>
  }
  readonly warn: (text: string, reason: string) => void
}

const EMPTY: HelpConversation = { messages: [], pending: false }

/** The conversation with the help. It outlives the page. */
export class HelpStore extends Store<HelpConversation> {
  readonly #options: HelpStoreOptions
  /** An answer to an earlier conversation is none to this one. */
  #asked = 0

  constructor(options: HelpStoreOptions) {
    super(EMPTY)
    this.#options = options
    this.#restore()
  }

  readonly ask = (text: string): Promise<void> => {
    const { messages } = this.getSnapshot()
    return this.#ask([...messages, { id: createId(), role: 'user', text }])
  }

  /** Asks the last question again. */
  readonly askAgain = (): Promise<void> => this.#ask(this.getSnapshot().messages)

  readonly stop = (): void => {
    // Outdates the running question, so that its answer is dropped when it comes. The waiting ends
    // here, whatever the host does.
    this.#asked++
    this.replace({ ...this.getSnapshot(), pending: false })
    this.#options.bridge.stop().catch(() => {}) // a host that is ending
  }

  readonly startNew = (): void => {
    // Without this, an answer still on its way would land in the new conversation.
    if (this.getSnapshot().pending) this.stop()
    this.#keep(EMPTY)
  }

  async #ask(messages: readonly HelpMessage[]): Promise<void> {
    // A question that took 3 finds 4 after a stop or a further question, and leaves the
    // conversation alone.
    const own = ++this.#asked
    // With 100 messages kept, a new question makes 101, and the oldest falls out.
    this.#keep({ messages: messages.slice(-MAX_MESSAGES), pending: true })
    const answer = await this.#options.bridge
      .ask(messages.map(({ role, text }) => ({ role, text })))
      .catch((): HelpAnswer => ({ ok: false, reason: 'failed' }))
    if (own !== this.#asked) return
    const known = this.getSnapshot().messages
    if (answer.ok) {
      const said: HelpMessage = { id: createId(), role: 'assistant', text: answer.text }
      this.#keep({ messages: [...known, said].slice(-MAX_MESSAGES), pending: false })
    } else {
      const { reason } = answer
      // A stop isn't shown as a failure. Either way the question stays last in the list, where
      // askAgain finds it.
      this.#keep({ messages: known, pending: false, ...(reason !== 'stopped' && { failure: reason }) })
    }
  }

  /**
   * Only messages are stored, so a question that was waiting comes back after a restart as one
   * that isn't. An empty conversation removes the entry.
   */
  #keep(conversation: HelpConversation): void {
    this.replace(conversation)
    const { key, storage } = this.#options
    const { messages } = conversation
    try {
      if (messages.length) storage.setItem(key, JSON.stringify({ messages }))
      else storage.removeItem(key)
    } catch {
      // A full storage costs the conversation its next start, not the answer now.
    }
  }

  /**
   * Unreadable JSON or a storage that throws leads to a warning, a wrong shape to none; in both
   * cases the conversation stays empty.
   */
  #restore(): void {
    const { key, storage, warn } = this.#options
    try {
      const text = storage.getItem(key)
      if (text === null) return
      const stored: unknown = JSON.parse(text)
      if (!isRecord(stored) || !Array.isArray(stored.messages)) return
      const messages = stored.messages.flatMap(readMessage).slice(-MAX_MESSAGES)
      if (messages.length) this.replace({ messages, pending: false })
    } catch (error) {
      warn('hydrate failed', error instanceof Error ? error.message : String(error))
    }
  }
}

/**
 * Gives a list for flatMap, where an empty one drops the entry. A sound message without an id gets
 * a new one.
 */
function readMessage(value: unknown): HelpMessage[] {
  if (!isRecord(value)) return []
  const { id, role, text } = value
  if ((role !== 'user' && role !== 'assistant') || typeof text !== 'string' || !text.trim()) return []
  return [{ id: typeof id === 'string' && id ? id : createId(), role, text }]
}
