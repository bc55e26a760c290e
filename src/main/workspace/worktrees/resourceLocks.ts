import { AsyncLocalStorage } from 'node:async_hooks'
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorCode } from '../../foundation/errorCode'
import { withCrossProcessLock } from '../../foundation/locks'

const WAIT_MS = 10_000

interface Hold {
  readonly key: string
  isActive: boolean
}

const holds = new AsyncLocalStorage<readonly Hold[]>()
const inOrder = createKeyedQueue()

/**
 * Runs the work while nobody else, in this process or another one, changes the worktree. Work that holds the lock may ask
 * for it again; what it leaves running behind itself holds nothing.
 */
export async function withWorktreeResourceLock<T>(worktree: string, work: () => Promise<T>): Promise<T> {
  const key = await physicalWorktreeKey(worktree)
  const held = holds.getStore() ?? []
  if (held.some((hold) => hold.isActive && hold.key === key)) return work()
  const hold = { key, isActive: true }
  const lock = { label: 'worktree-resource', waitMs: WAIT_MS }
  return inOrder(key, () =>
    withCrossProcessLock(userLockFile(`worktree-${resourceIdOf(key)}`), lock, async ({ held: isHeld }) => {
      if (!isHeld) throw new Error('worktree resource is busy')
      try {
        return await holds.run([...held, hold], work)
      } finally {
        hold.isActive = false
      }
    }),
  )
}

/** One name for the folder, however it is written. It need not exist. */
export async function physicalWorktreeKey(worktree: string): Promise<string> {
  const absolute = path.resolve(worktree)
  try {
    return await fs.realpath(absolute)
  } catch (error) {
    const parent = path.dirname(absolute)
    if (errorCode(error) !== 'ENOENT' || parent === absolute) throw error
    return path.join(await physicalWorktreeKey(parent), path.basename(absolute))
  }
}

/** Names what is kept of a worktree outside of it. */
const resourceIdOf = (key: string) => createHash('sha256').update(key).digest('hex')

/** All instances of the app that a user runs meet at the same files. */
export const userLockFile = (name: string) => path.join(os.tmpdir(), `marnu-${process.getuid?.() ?? 0}-${name}.lock`)
