import { type HostBridge, MAX_DRAFT_LENGTH } from '@marnu/maker-shared/channels'
import { createPageLogger } from '../log'
import type { DraftStorage } from './ComposerDraftStore'

type HostDrafts = HostBridge['composerDrafts']

const log = createPageLogger('renderer/draft-storage')
/** Before the names of drafts that earlier versions kept in the browser, which stores late. */
const BROWSER_PREFIX = 'marnu.composerDraft.'
/** Begins the names of drafts that were written without an account. */
const LOCAL_PREFIX = 'local.'

/** The drafts as the host has them, with this page's own changes at once. */
export class HostDraftStorage implements DraftStorage {
  readonly #host: HostDrafts
  readonly #windowId: number
  readonly #ownerId: string | null
  readonly #texts: Map<string, string>
  readonly #onTooLong: () => void
  /** Of these the user knows that they are not kept as they are. */
  readonly #tooLong = new Set<string>()

  constructor(host: HostDrafts, windowId: number, browser: Storage, onTooLong: () => void) {
    this.#host = host
    this.#windowId = windowId
    this.#onTooLong = onTooLong
    const { ownerId, texts } = host.readAll()
    this.#ownerId = ownerId
    this.#texts = new Map(Object.entries(texts))
    if (ownerId !== null && ownerId !== 'local') this.#adopt(ownerId)
    void this.#takeOver(browser)
  }

  /** An account that has taken along what was made without one has copies of those drafts, under their old names. */
  #adopt(ownerId: string): void {
    for (const [key, text] of [...this.#texts]) {
      if (!key.startsWith(LOCAL_PREFIX)) continue
      const own = `${ownerId}.${key.slice(LOCAL_PREFIX.length)}`
      // The old one goes last: whenever the app dies, one of the two is there.
      if (!this.#texts.has(own)) this.setItem(own, text)
      this.removeItem(key)
    }
  }

  readonly keys = (): readonly string[] => [...this.#texts.keys()]

  readonly getItem = (key: string): string | null => this.#texts.get(key) ?? null

  readonly setItem = (key: string, text: string): void => {
    this.#texts.set(key, text)
    if (text.length <= MAX_DRAFT_LENGTH) {
      this.#tooLong.delete(key)
      this.#save(key, text)
    } else if (!this.#tooLong.has(key)) {
      this.#tooLong.add(key)
      this.#onTooLong()
    }
  }

  readonly removeItem = (key: string): void => {
    this.#tooLong.delete(key)
    if (this.#texts.delete(key)) this.#save(key, null)
  }

  #save(key: string, text: string | null): void {
    if (this.#ownerId !== null) this.#host.save(key, text, this.#ownerId)
  }

  readonly flush = (): Promise<void> => this.#host.flush()

  readonly onSavedElsewhere = (listener: (key: string) => void): void => {
    this.#host.onSaved(({ key, text, windowId }) => {
      if (windowId === this.#windowId) return
      if (text === null) this.#texts.delete(key)
      else this.#texts.set(key, text)
      listener(key)
    })
  }

  /** They leave the browser only when the host has them for sure. */
  async #takeOver(browser: Storage): Promise<void> {
    const old = Array.from({ length: browser.length }, (_, index) => browser.key(index) ?? '').filter((key) =>
      key.startsWith(`${BROWSER_PREFIX}${this.#ownerId}.`),
    )
    if (!old.length) return
    for (const name of old) {
      const key = name.slice(BROWSER_PREFIX.length)
      if (!this.#texts.has(key)) this.setItem(key, browser.getItem(name) ?? '')
    }
    try {
      await this.#host.flush()
      for (const name of old) browser.removeItem(name)
    } catch (failure) {
      log.warn('the drafts of an earlier version stay in the browser', failure)
    }
  }
}
