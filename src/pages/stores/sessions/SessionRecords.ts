import { type Change, emptyRecord, type SessionRecord } from './record'
import type { SessionState } from './types'

export interface RecordsOptions {
  /** Runs once with the next frame of the page. */
  readonly schedule: (run: () => void) => void
  readonly onChanged: (state: SessionState) => void
}

/**
 * The records of all sessions. What the host pushes is gathered and applied once per frame, in the order in which it came;
 * what the user does is applied at once.
 */
export class SessionRecords {
  readonly #records = new Map<string, SessionRecord>()
  readonly #gathered = new Map<string, Change[]>()
  readonly #listeners = new Map<string, Set<() => void>>()
  /** Records that are being read anew, beside what is shown of them. */
  readonly #anew = new Map<string, SessionRecords>()
  readonly #options: RecordsOptions
  #isScheduled = false
  #generation = 0

  constructor(options: RecordsOptions) {
    this.#options = options
  }

  /** Changes with the owner: an answer that was asked for before belongs to somebody else. */
  get generation(): number {
    return this.#generation
  }

  subscribe(sessionId: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(sessionId) ?? new Set()
    this.#listeners.set(sessionId, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (!listeners.size && this.#listeners.get(sessionId) === listeners) this.#listeners.delete(sessionId)
    }
  }

  get(sessionId: string): SessionRecord {
    const known = this.#records.get(sessionId)
    if (known) return known
    const record = emptyRecord(sessionId)
    this.#records.set(sessionId, record)
    return record
  }

  /** All that happens to a record happens to its copy there, too, until that takes its place or another copy is begun. */
  copyChanges(sessionId: string, to: SessionRecords): void {
    this.#anew.set(sessionId, to)
  }

  /** Undefined when it is not the latest copy. */
  endCopy(sessionId: string, from: SessionRecords): SessionRecord | undefined {
    return this.#anew.get(sessionId) === from && this.#anew.delete(sessionId) ? from.get(sessionId) : undefined
  }

  gather(sessionId: string, change: Change): void {
    this.#anew.get(sessionId)?.apply(sessionId, change)
    const changes = this.#gathered.get(sessionId)
    if (changes) changes.push(change)
    else this.#gathered.set(sessionId, [change])
    if (this.#isScheduled) return
    this.#isScheduled = true
    this.#options.schedule(() => {
      this.#isScheduled = false
      this.#runAll()
    })
  }

  apply(sessionId: string, change: Change): SessionRecord {
    this.gather(sessionId, change)
    this.#run(sessionId)
    return this.get(sessionId)
  }

  /** Every view sees an empty session from now on. */
  clear(): void {
    this.#generation++
    this.forget(() => true)
  }

  /** Views of these see an empty session from now on. */
  forget(isMeant: (recordId: string) => boolean): void {
    const ids = [...this.#records.keys()].filter(isMeant)
    for (const id of ids) for (const all of [this.#records, this.#gathered, this.#anew]) all.delete(id)
    for (const id of ids) this.#notify(id)
  }

  #runAll(): void {
    for (const id of [...this.#gathered.keys()]) this.#run(id)
  }

  #run(sessionId: string): void {
    const changes = this.#gathered.get(sessionId) ?? []
    this.#gathered.delete(sessionId)
    const before = this.get(sessionId)
    const after = changes.reduce((record, change) => change(record), before)
    this.#records.set(sessionId, after)
    if (after.state === before.state) return
    this.#options.onChanged(after.state)
    this.#notify(sessionId)
  }

  #notify(sessionId: string): void {
    for (const listener of [...(this.#listeners.get(sessionId) ?? [])]) listener()
  }
}
