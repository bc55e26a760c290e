import type { HostBridge } from '@marnu/maker-shared/channels'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import { isListedOnDesktop } from '@marnu/maker-shared/sessionSources'
import type { SessionBridge } from '../../host'
import { Store } from '../../ui/Store'

export interface SessionListState {
  /** Newest first. */
  readonly rows: readonly SessionRow[]
  readonly isLoaded: boolean
  /** There are older ones, which only a search finds. */
  readonly isCut?: boolean
  /** Why the latest read brought nothing. */
  readonly failure?: unknown
}

export interface SessionListOptions {
  readonly list: HostBridge['localDb']['sessions']['list']
  readonly sessionsOf: (sessionId: string) => SessionBridge['localDb']['sessions']
  readonly pushes: HostBridge['localDb']['sessionsPush']
  readonly status: 'active' | 'archived'
  /** Between the pages: the first one fills the window, and the others must not keep it from being drawn. */
  readonly untilAtRest: () => Promise<void>
  /** Hundreds of sessions can change at once: what arrives within a moment is shown together. */
  readonly soon: (show: () => void) => void
}

const FIRST_PAGE = 100
const NEXT_PAGE = 500
/** Older ones are found by searching. */
const MAX_ROWS = 10_000
const nothing: SessionListState = { rows: [], isLoaded: false }

/** The sessions of one computer that have one status. */
export class SessionListStore extends Store<SessionListState> {
  readonly #options: SessionListOptions
  /** The latest change of each session, so that an answer that was asked for before it doesn't undo it. */
  readonly #changes = new Map<string, number>()
  #change = 0
  #run = 0
  #reading: Promise<void> | undefined
  /** Where the next page begins. Pushed rows can be older than that. */
  #last: { readonly updatedAt: string; readonly id: string } | undefined
  /** Not shown yet. */
  readonly #arrived = new Map<string, SessionRow>()

  constructor(options: SessionListOptions) {
    super(nothing)
    this.#options = options
  }

  /** Reads the list and keeps it in step until the answer is called, which forgets it. */
  start(): () => void {
    const { pushes } = this.#options
    const stops = [
      pushes.onCreated(({ session }) => this.#putSoon(session)),
      pushes.onPatched(({ sessionId, patch }) => void this.#patch(sessionId, patch)),
    ]
    void this.load()
    return () => {
      for (const stop of stops) stop()
      this.#run++
      this.#reading = undefined
      this.#last = undefined
      this.#changes.clear()
      this.#arrived.clear()
      this.replace(nothing)
    }
  }

  /** Reads the whole list, the newest first. After a failure the next call goes on from there. Never rejects. */
  readonly load = (): Promise<void> => {
    this.#reading ??= this.#read().finally(() => {
      this.#reading = undefined
    })
    return this.#reading
  }

  readonly rename = async (sessionId: string, title: string): Promise<void> => {
    const before = this.#find(sessionId)
    if (!before || before.title === title) return
    this.#put({ ...before, title })
    try {
      this.#put(await this.#options.sessionsOf(sessionId).rename(sessionId, title))
    } catch (failure) {
      const now = this.#find(sessionId)
      if (now?.title === title) this.#put({ ...now, title: before.title })
      throw failure
    }
  }

  readonly setPinned = async (row: SessionRow, isPinned: boolean): Promise<void> => {
    const { pinnedAt } = row
    this.#put({ ...row, pinnedAt: isPinned ? new Date().toISOString() : null })
    try {
      this.#put(await this.#options.sessionsOf(row.id).setPinned(row.id, isPinned))
    } catch (failure) {
      const now = this.#find(row.id)
      if (now) this.#put({ ...now, pinnedAt })
      throw failure
    }
  }

  /** Takes the session out of the list, or back into it. */
  readonly setStatus = async (row: SessionRow, status: SessionStatus): Promise<void> => {
    this.#put({ ...row, status })
    try {
      this.#putSoon(await this.#options.sessionsOf(row.id).setStatus(row.id, status))
    } catch (failure) {
      this.#put(row)
      throw failure
    }
  }

  async #read(): Promise<void> {
    const run = this.#run
    try {
      let isWhole = false
      while (!isWhole && this.getSnapshot().rows.length < MAX_ROWS) {
        const change = this.#change
        const limit = this.#last ? NEXT_PAGE : FIRST_PAGE
        const page = await this.#options.list({
          limit,
          status: this.#options.status,
          ...(this.#last && { before: this.#last }),
        })
        if (run !== this.#run) return
        const end = page.at(-1)
        if (end) this.#last = { updatedAt: end.updatedAt, id: end.id }
        this.#addPage(page.filter(({ id }) => (this.#changes.get(id) ?? 0) <= change))
        isWhole = page.length < limit
        if (!isWhole) await this.#options.untilAtRest()
        if (run !== this.#run) return
      }
      if (!isWhole) this.replace({ ...this.getSnapshot(), isCut: true })
    } catch (failure) {
      if (run === this.#run) this.replace({ ...this.getSnapshot(), failure })
    }
  }

  #addPage(page: readonly SessionRow[]): void {
    const ids = new Set(page.map(({ id }) => id))
    const others = this.getSnapshot().rows.filter(({ id }) => !ids.has(id))
    this.replace({ rows: [...others, ...page].sort(newestFirst), isLoaded: true })
  }

  async #patch(sessionId: string, patch: Partial<SessionRow>): Promise<void> {
    const known = this.#find(sessionId)
    if (known) return this.#putSoon({ ...known, ...patch })
    // Of a session that isn't in the list, only its coming and going matters.
    if (patch.status) this.#changes.set(sessionId, ++this.#change)
    if (patch.status !== this.#options.status) return
    const run = this.#run
    const row = await this.#options
      .sessionsOf(sessionId)
      .get(sessionId)
      .catch(() => null)
    if (row && run === this.#run) this.#putSoon(row)
  }

  /** What the user does shows at once. */
  #put(row: SessionRow): void {
    this.#note(row)
    this.#show()
  }

  #putSoon(row: SessionRow): void {
    const isFirst = !this.#arrived.size
    this.#note(row)
    if (isFirst) this.#options.soon(() => this.#show())
  }

  #note(row: SessionRow): void {
    this.#changes.set(row.id, ++this.#change)
    this.#arrived.set(row.id, row)
  }

  #show(): void {
    if (!this.#arrived.size) return
    const state = this.getSnapshot()
    const listed = [...this.#arrived.values()].filter(
      (row) => row.status === this.#options.status && isListedOnDesktop(row) && !row.hiddenAt,
    )
    const others = state.rows.filter(({ id }) => !this.#arrived.has(id))
    this.#arrived.clear()
    if (!listed.length && others.length === state.rows.length) return
    this.replace({ ...state, rows: [...others, ...listed].sort(newestFirst) })
  }

  #find(sessionId: string): SessionRow | undefined {
    return this.#arrived.get(sessionId) ?? this.getSnapshot().rows.find(({ id }) => id === sessionId)
  }
}

/** The order in which the host's pages come. */
export function newestFirst(a: SessionRow, b: SessionRow): number {
  if (a.updatedAt !== b.updatedAt) return a.updatedAt < b.updatedAt ? 1 : -1
  return a.id < b.id ? 1 : -1
}
