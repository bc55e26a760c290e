import { createId } from '@paralleldrive/cuid2'
import { createPageLogger } from '../log'
import {
  type ComposerDocument,
  type ComposerDraft,
  type DraftEntry,
  emptyDraft,
  isEmptyDraft,
  joinDrafts,
  readEntry,
  type SentDraft,
  type SentMessage,
  savedAtOf,
} from './composerDraft'

/** The draft of the session that doesn't exist yet. */
export const NEW_SESSION_DRAFT = 'new'

export interface DraftSend {
  /**
   * To be called before the host hears of the message, or of the session that is made for it. Resolves when a crash can't
   * forget whose message it is.
   */
  leaves(message: SentMessage): Promise<void>
  /** Without a problem the draft is gone for good. */
  end(problem?: string): void
}

export interface DraftStorage extends Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> {
  readonly keys: () => readonly string[]
  /** Resolves once all that was set lies on the disk. */
  readonly flush: () => Promise<void>
}

export interface ComposerDraftOptions {
  readonly storage: DraftStorage
  readonly owner: () => string
  /** The client ids of a session's latest messages, waiting ones included, and this one's if the host has it. */
  readonly listMessages: (sessionId: string, clientId: string) => Promise<readonly string[]>
  readonly removeSession: (sessionId: string) => void
  readonly windowId: number
  readonly wait: (ms: number) => Promise<unknown>
  readonly now?: () => number
  /** Runs the work soon, and once for all calls until then. */
  readonly schedule: (work: () => void) => void
}

const log = createPageLogger('renderer/composer-drafts')
const storedDraftsLimit = 200
const otherWindowMs = 5_000

/** The composer's drafts by session. They survive leaving the session, a reload and a restart of the app. */
export class ComposerDraftStore {
  readonly #options: ComposerDraftOptions
  readonly #entries = new Map<string, DraftEntry>()
  readonly #listeners = new Map<string, Set<() => void>>()
  readonly #unsaved = new Set<string>()
  readonly #moveListeners = new Set<(from: string, to: string) => void>()

  constructor(options: ComposerDraftOptions) {
    this.#options = options
  }

  readonly get = (sessionId: string): ComposerDraft => this.#entry(this.#storageKey(sessionId)).draft

  /** A silent change comes from the view that shows the draft already. */
  readonly setComposerDraft = (sessionId: string, draft: ComposerDraft, { silent = false } = {}): void => {
    const key = this.#storageKey(sessionId)
    this.#change(key, { ...this.#entry(key), draft })
    if (!silent) this.#notify(key)
  }

  readonly updateDraftText = (sessionId: string, text: ComposerDocument | undefined): void => {
    const { text: _, clientId = createId(), ...rest } = this.get(sessionId)
    this.setComposerDraft(sessionId, { ...rest, clientId, ...(text ? { text } : {}) }, { silent: true })
  }

  /** What was begun in one composer goes on in another. */
  readonly move = (from: string, to: string): void => {
    const draft = this.get(from)
    if (!isEmptyDraft(draft)) {
      const { problem } = this.get(to)
      this.setComposerDraft(to, { ...joinDrafts([this.get(to), draft]), ...(problem ? { problem } : {}) })
      this.setComposerDraft(from, emptyDraft)
    }
    for (const listener of this.#moveListeners) listener(from, to)
  }

  /** For who still writes into a draft, as long as the page lives. */
  readonly onMoved = (listener: (from: string, to: string) => void): void => void this.#moveListeners.add(listener)

  /** Empties the composer for a send. */
  readonly beginSend = (sessionId: string): DraftSend => {
    const key = this.#storageKey(sessionId)
    const { draft, inFlight } = this.#entry(key)
    let sent: SentDraft = draft
    this.#change(key, { draft: emptyDraft, inFlight: [...inFlight, sent] })
    this.#notify(key)
    return {
      leaves: (message) => {
        const { draft, inFlight } = this.#entry(key)
        const known = sent
        sent = { ...known, message: { ...message, windowId: this.#options.windowId } }
        this.#change(key, { draft, inFlight: inFlight.map((other) => (other === known ? sent : other)) })
        // A page that crashes doesn't save any more.
        this.save()
        return this.#options.storage.flush().catch((failure) => log.warn('a draft may not outlive a crash', failure))
      },
      end: (problem) => {
        const { draft, inFlight } = this.#entry(key)
        const rest = inFlight.filter((other) => other !== sent)
        if (rest.length === inFlight.length) return
        this.#change(key, { inFlight: rest, draft: problem ? { ...joinDrafts([sent, draft]), problem } : draft })
        if (problem) this.#notify(key)
      },
    }
  }

  /**
   * Has the host take a message out of its conversation. What it said lies on the disk before it goes, and is the composer's
   * once the host has it no more, whoever ends in between.
   */
  readonly takeBack = async <T>(
    { sessionId, clientId }: SentMessage,
    said: ComposerDraft,
    remove: () => Promise<T>,
  ): Promise<T> => {
    const key = this.#storageKey(sessionId)
    const { draft, inFlight } = this.#entry(key)
    const returning = { ...said, message: { sessionId, clientId, windowId: this.#options.windowId } }
    this.#change(key, { draft, inFlight: [...inFlight, returning] })
    this.save()
    try {
      await this.#options.storage.flush()
      return await remove()
    } finally {
      await this.#takeBackRefused(key, [returning])
    }
  }

  readonly subscribe = (sessionId: string, listener: () => void): (() => void) => {
    const key = this.#storageKey(sessionId)
    const listeners = this.#listeners.get(key) ?? new Set()
    this.#listeners.set(key, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (!listeners.size && this.#listeners.get(key) === listeners) this.#listeners.delete(key)
    }
  }

  /** Writes what has changed; the page calls it before it goes. */
  readonly save = (): void => {
    const { storage, now = Date.now } = this.#options
    for (const key of this.#unsaved) {
      const { draft, inFlight } = this.#entry(key)
      const { problem: _, ...kept } = draft
      try {
        if (isEmptyDraft(draft) && !inFlight.length) storage.removeItem(key)
        else storage.setItem(key, JSON.stringify({ draft: kept, inFlight, savedAt: now() }))
      } catch (failure) {
        log.warn('a draft could not be stored', failure)
      }
    }
    this.#unsaved.clear()
  }

  /** Another window has written a draft; what this one is just writing counts more. */
  readonly readAgain = (key: string): void => {
    if (!this.#entries.has(key) || this.#unsaved.has(key)) return
    const { draft } = readEntry(this.#options.storage.getItem(key))
    const { windowId } = this.#options
    const own = this.#entry(key).inFlight.filter(({ message }) => !message || message.windowId === windowId)
    this.#entries.set(key, { draft, inFlight: own })
    this.#notify(key)
  }

  /** Drafts of sessions that are long gone must not fill the storage. */
  readonly removeOldest = (): void => {
    const { storage } = this.#options
    const stored = storage
      .keys()
      .map((key) => ({ key, savedAt: savedAtOf(storage.getItem(key)) }))
      .sort((a, b) => b.savedAt - a.savedAt)
    for (const { key } of stored.slice(storedDraftsLimit)) storage.removeItem(key)
  }

  #storageKey(sessionId: string): string {
    return `${this.#options.owner()}.${sessionId}`
  }

  #entry(key: string): DraftEntry {
    const known = this.#entries.get(key)
    if (known) return known
    const { draft, inFlight } = readEntry(this.#options.storage.getItem(key))
    // The page ended before the host had answered. What never left it is the user's again at once.
    const left = inFlight.filter(({ message }) => message)
    const kept = inFlight.filter(({ message }) => !message)
    const entry = { draft: kept.length ? joinDrafts([...kept, draft]) : draft, inFlight: left }
    this.#entries.set(key, entry)
    void this.#takeBackRefused(key, left)
    if (entry.draft.clientId) void this.#dropTaken(key, entry.draft)
    return entry
  }

  /** After a power cut a draft may stand there that was sent a moment before. */
  async #dropTaken(key: string, draft: ComposerDraft): Promise<void> {
    const sessionId = key.slice(key.lastIndexOf('.') + 1)
    if (sessionId === NEW_SESSION_DRAFT) return
    const { clientId = '' } = draft
    const known: readonly string[] = await this.#options.listMessages(sessionId, clientId).catch(() => [])
    if (!known.includes(clientId) || this.#entry(key).draft !== draft) return
    this.#change(key, { ...this.#entry(key), draft: emptyDraft })
    this.#notify(key)
  }

  async #takeBackRefused(key: string, left: readonly SentDraft[]): Promise<void> {
    const { listMessages, removeSession, windowId, wait } = this.#options
    for (const sent of left.toReversed()) {
      const { sessionId = '', clientId = '', windowId: sender } = sent.message ?? {}
      // Another window may be sending it right now, and tells what became of it.
      if (sender !== windowId) await wait(otherWindowMs)
      if (!this.#entry(key).inFlight.includes(sent)) continue
      const known = await listMessages(sessionId, clientId).catch(() => undefined)
      const isTaken = known?.includes(clientId)
      const { draft, inFlight } = this.#entry(key)
      const rest = inFlight.filter((other) => other !== sent)
      this.#change(key, { inFlight: rest, draft: isTaken ? draft : joinDrafts([sent, draft]) })
      if (!isTaken) this.#notify(key)
      // The session was made for this message, which will make another one.
      if (known?.length === 0 && key === this.#storageKey(NEW_SESSION_DRAFT)) removeSession(sessionId)
    }
  }

  #change(key: string, entry: DraftEntry): void {
    this.#entries.set(key, entry)
    this.#unsaved.add(key)
    this.#options.schedule(this.save)
  }

  #notify(key: string): void {
    for (const listener of [...(this.#listeners.get(key) ?? [])]) {
      try {
        listener()
      } catch (failure) {
        log.error('listener threw:', failure)
      }
    }
  }
}
