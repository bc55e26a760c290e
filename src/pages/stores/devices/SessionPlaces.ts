import type { LocalPreference } from '../LocalPreference'

type Opened = readonly (readonly [sessionId: string, deviceId: string])[]

/** A window that is loaded anew, or opened for one of these, has to know where it lives before anybody has told it. */
const MOST_OPENED = 100
const MOST_PLACES = 50_000

/** On which other computer a session lives. What isn't known here lives on this one. */
export class SessionPlaces {
  readonly #opened: () => Pick<LocalPreference<Opened>, 'getSnapshot' | 'set'>
  #places: Map<string, string> | undefined
  /** An id that this computer has, too, means its own session: no other one can take its place. */
  #isOwn: (sessionId: string) => boolean = () => false
  readonly #planned = new Map<string, () => string | undefined>()

  constructor(opened: () => Pick<LocalPreference<Opened>, 'getSnapshot' | 'set'>) {
    this.#opened = opened
  }

  knowOwn(isOwn: (sessionId: string) => boolean): void {
    this.#isOwn = isOwn
  }

  readonly deviceOf = (sessionId: string): string | undefined => {
    const planned = this.#planned.get(sessionId)
    return planned ? planned() : this.#known().get(sessionId)
  }

  /** For the draft of a session that is yet to begin: the user can still choose where. */
  plan(draftId: string, deviceOf: () => string | undefined): void {
    this.#planned.set(draftId, deviceOf)
  }

  /** A session is about to begin there. A page that ends in between still knows where to look for it. */
  begin(deviceId: string, sessionId: string): void {
    this.claim(deviceId, sessionId)
    this.noteOpened(sessionId)
  }

  /** A device tells something of a session. False when it isn't its to tell. */
  claim(deviceId: string, sessionId: string): boolean {
    const places = this.#known()
    if (this.#isOwn(sessionId)) places.delete(sessionId)
    else if (!places.has(sessionId) && places.size < MOST_PLACES) places.set(sessionId, deviceId)
    return places.get(sessionId) === deviceId
  }

  /** Somebody looks at it. */
  noteOpened(sessionId: string): void {
    const deviceId = this.deviceOf(sessionId)
    const opened = this.#opened()
    if (!deviceId || opened.getSnapshot().at(-1)?.[0] === sessionId) return
    const others = opened.getSnapshot().filter(([id]) => id !== sessionId)
    opened.set([...others.slice(-MOST_OPENED + 1), [sessionId, deviceId]])
  }

  #known(): Map<string, string> {
    this.#places ??= new Map(this.#opened().getSnapshot())
    return this.#places
  }
}

export const parseOpened = (stored: unknown): Opened =>
  Array.isArray(stored)
    ? stored.filter(
        (entry) => Array.isArray(entry) && entry.length === 2 && entry.every((id) => typeof id === 'string'),
      )
    : []
