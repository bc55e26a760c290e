/*
 * Keeps the list of worktrees in one JSON file, with at most one entry put in per session by
 * `set`. Reads go straight to the file and take no lock. Changes pass through a queue and a lock,
 * and write the whole list anew.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'
import { withCrossProcessLock } from '../../foundation/locks'
import { userLockFile } from './resourceLocks'
import { type ManagedWorktree, managedWorktree } from './types'

const WAIT_MS = 10_000
const storedRegistry = z.object({ version: z.literal(1), worktrees: z.array(managedWorktree) })

/** Which worktree belongs to which session. */
export class WorktreeRegistry {
  readonly #file: string
  readonly #lockFile: string
  readonly #inOrder = createKeyedQueue()

  constructor(folder: string) {
    this.#file = path.join(folder, 'registry.json')
    // The lock's name comes from the registry's path, so processes that use the same file meet at
    // the same lock.
    const id = createHash('sha256').update(this.#file).digest('hex').slice(0, 16)
    this.#lockFile = userLockFile(`worktree-registry-${id}`)
  }

  /** Fails when there is a file that can't be read: it may name worktrees that hold work. */
  async getAll(): Promise<readonly ManagedWorktree[]> {
    try {
      return storedRegistry.parse(JSON.parse(await fs.readFile(this.#file, 'utf8'))).worktrees
    } catch (error) {
      // No file yet means no worktrees yet. Any other failure also stops `#change` before it
      // writes, so an unreadable list is not replaced by an empty one.
      if (errorCode(error) === 'ENOENT') return []
      throw new Error(`the list of worktrees cannot be read: ${this.#file}`, { cause: error })
    }
  }

  async get(sessionId: string): Promise<ManagedWorktree | undefined> {
    return (await this.getAll()).find((worktree) => worktree.sessionId === sessionId)
  }

  set(worktree: ManagedWorktree): Promise<void> {
    return this.#change((all) => [...all.filter(({ sessionId }) => sessionId !== worktree.sessionId), worktree])
  }

  /** Forgets this worktree; a later one of the same session stays. */
  delete({ generation }: ManagedWorktree): Promise<void> {
    return this.#change((all) => all.filter((worktree) => worktree.generation !== generation))
  }

  #change(change: (all: readonly ManagedWorktree[]) => readonly ManagedWorktree[]): Promise<void> {
    const lock = { label: 'worktree-registry', waitMs: WAIT_MS }
    // The one key '' puts all changes of this instance in a row; the lock holds off other
    // processes. The list is read only once the lock is held, or a change made meanwhile elsewhere
    // would be lost.
    return this.#inOrder('', () =>
      withCrossProcessLock(this.#lockFile, lock, async ({ held }) => {
        if (!held) throw new Error('worktree registry is busy')
        const next = { version: 1, worktrees: change(await this.getAll()) }
        await fs.mkdir(path.dirname(this.#file), { recursive: true })
        await replaceFileDurably(this.#file, JSON.stringify(next, null, 2))
        await syncFolder(path.dirname(this.#file))
      }),
    )
  }
}
