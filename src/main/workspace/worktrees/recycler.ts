import { isWithin } from '@marnu/host-files/places'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { newRecycleRecord, type RecycleRecord } from './journal'
import { deferRecycle } from './recyclePolicy'
import { type RemoveDeps, removeWorktree, WorktreeKeptError } from './remove'
import { withWorktreeResourceLock } from './resourceLocks'
import type { ManagedWorktree } from './types'

/** Who archives a session by mistake brings it back within this time, and nothing was moved. */
export const REST_MS = 60_000

export interface RecyclerDeps extends RemoveDeps {
  readonly log: Logger
  /** Whether a session works in the folder, or may want to. Fails when that can't be told. */
  readonly isInUse: (folder: string) => Promise<boolean>
  readonly now?: () => number
}

/** Saves and removes the worktrees of sessions that were archived or deleted, one at a time, behind the user's back. */
export class WorktreeRecycler {
  readonly #deps: RecyclerDeps
  readonly #now: () => number
  #current: { readonly generation: string; readonly abort: AbortController; readonly done: Promise<void> } | undefined
  #round: Promise<void> | undefined
  #timer: NodeJS.Timeout | undefined
  #isStopped = true
  #hasEnded = false

  constructor(deps: RecyclerDeps) {
    this.#deps = deps
    this.#now = deps.now ?? Date.now
  }

  start(): void {
    if (this.#hasEnded) return
    this.#isStopped = false
    this.#plan(0)
  }

  async request(worktree: ManagedWorktree): Promise<void> {
    const { journal } = this.#deps
    await withWorktreeResourceLock(worktree.path, async () => {
      const present = await journal.get(worktree)
      if (present && present.phase !== 'restored') return
      await journal.write(newRecycleRecord(worktree, this.#now(), this.#now() + REST_MS))
      // What its last absence has left is worth nothing any more.
      if (present?.archive) await this.#deps.archives.remove(present.archive)
    })
    this.#plan(REST_MS)
  }

  /** A session that kept a worktree may have left it. */
  async notifyOpportunity(folder: string): Promise<void> {
    for (const record of await this.#deps.journal.list()) {
      if (record.phase !== 'requested' || record.state !== 'waiting' || record.nextAttemptAt) continue
      if (isWithin(record.meta.path, folder)) {
        await this.#deps.journal.write({ ...record, nextAttemptAt: this.#now() + REST_MS })
        this.#plan(REST_MS)
      }
    }
  }

  /** Ends work on this worktree, so that its lock is free at once. */
  async release({ generation }: ManagedWorktree): Promise<void> {
    if (this.#current?.generation !== generation) return
    this.#current.abort.abort()
    await this.#current.done
  }

  /** Tries all that are due, and those that wait for something when `all` is set. */
  run(all = false): Promise<void> {
    this.#round = (this.#round ?? Promise.resolve()).then(() => this.#runRound(all))
    return this.#round
  }

  async stop(): Promise<void> {
    this.#hasEnded = true
    this.#isStopped = true
    clearTimeout(this.#timer)
    this.#current?.abort.abort()
    await this.#round
  }

  async #runRound(all: boolean): Promise<void> {
    const { journal, log } = this.#deps
    try {
      const isOpen = ({ phase, state }: RecycleRecord) =>
        (phase === 'requested' && state !== 'paused') || phase === 'removing'
      for (const record of (await journal.list()).filter(isOpen)) {
        if (this.#isStopped) return
        const isDue = record.nextAttemptAt ? record.nextAttemptAt <= this.#now() : all || record.phase === 'removing'
        if (isDue) await this.#attempt(record)
      }
      const planned = (await journal.list()).filter(isOpen).flatMap(({ nextAttemptAt }) => nextAttemptAt || [])
      if (planned.length) this.#plan(Math.max(1000, Math.min(...planned) - this.#now()))
    } catch (error) {
      log.warn('worktrees are recycled later', { error })
    }
  }

  async #attempt({ meta }: RecycleRecord): Promise<void> {
    const { journal, log, isInUse } = this.#deps
    const abort = new AbortController()
    const startedAt = this.#now()
    const work = withWorktreeResourceLock(meta.path, async () => {
      // Since the list was read, the session may have come back.
      const record = await journal.get(meta)
      if (record?.phase !== 'requested' && record?.phase !== 'removing') return
      try {
        if (await isInUse(meta.path).catch(() => true)) throw new WorktreeKeptError('in-use')
        await removeWorktree(this.#deps, record, abort.signal)
        log.info('a worktree was saved and removed', { worktree: meta.path })
      } catch (error) {
        const reason = abort.signal.aborted ? 'cancelled' : errorText(error)
        if (!(error instanceof WorktreeKeptError))
          log.warn('a worktree was not recycled', { worktree: meta.path, reason })
        const current = (await journal.get(meta)) ?? record
        await journal.write(deferRecycle(current, reason, this.#now() - startedAt, this.#now()))
      }
    })
    const done = work.catch((error) => log.warn('a worktree is recycled later', { worktree: meta.path, error }))
    this.#current = { generation: meta.generation, abort, done }
    await done
    this.#current = undefined
  }

  #plan(delay: number): void {
    if (this.#isStopped) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.run(), delay).unref()
  }
}
