import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isHardLinkUnsupported } from '@marnu/host-files/atomicFiles'
import { errorCode, errorText } from './errorCode'
import { isStaleLock, type LockFileContent, type LockRecord, newLockRecord, readLockFile } from './lockRecords'
import { createLogger } from './logger'
import { reclaimStaleLock } from './staleLocks'

// A lock file gives one process at a time the use of a resource. It names its owner, and it is taken over only when
// that owner is provably gone.

const DEFAULT_WAIT_MS = 5000
const FIRST_POLL_MS = 20
const LONGEST_POLL_MS = 250

/** Why a lock was not acquired: somebody else has it, the wait was aborted, or its file cannot be written. */
type LockRefusal = 'busy' | 'aborted' | 'unavailable'
export type LockHandle =
  { readonly held: true; readonly reason: null } | { readonly held: false; readonly reason: LockRefusal }

export interface LockOptions {
  /** Names the lock in log lines. */
  readonly label: string
  readonly waitMs?: number
}

/**
 * Runs the task with the lock and releases it when the task has settled. The task also runs when the lock could not be
 * had; it looks at `held` and then fails with an error of its own.
 */
export function withCrossProcessLock<T>(
  lockPath: string,
  options: LockOptions,
  task: (lock: LockHandle) => T | Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  return withLock(lockPath, { ...options, reclaimMalformed: true }, task, signal)
}

/** Like `withCrossProcessLock`, but a lock file that names no owner stays in force until somebody removes it. */
export function withSecurityBoundaryLock<T>(
  lockPath: string,
  options: LockOptions,
  task: (lock: LockHandle) => T | Promise<T>,
): Promise<T> {
  return withLock(lockPath, { ...options, reclaimMalformed: false }, task)
}

interface AcquireOptions extends LockOptions {
  readonly reclaimMalformed: boolean
}

async function withLock<T>(
  lockPath: string,
  options: AcquireOptions,
  task: (lock: LockHandle) => T | Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  const acquired = await acquire(lockPath, options, signal)
  if (typeof acquired === 'string') return await task({ held: false, reason: acquired })
  try {
    return await task({ held: true, reason: null })
  } finally {
    await release(lockPath, options.label, acquired)
  }
}

/** The open lock file of this process. The handle lets it change its record without touching a successor's. */
interface OwnLock {
  readonly file: fs.promises.FileHandle
  readonly record: LockRecord
}

async function acquire(
  lockPath: string,
  options: AcquireOptions,
  signal?: AbortSignal,
): Promise<OwnLock | LockRefusal> {
  const deadline = performance.now() + (options.waitMs ?? DEFAULT_WAIT_MS)
  let triesWithoutWaiting = 5
  for (let poll = FIRST_POLL_MS; ; poll = Math.min(poll * 1.5, LONGEST_POLL_MS)) {
    if (signal?.aborted) return 'aborted'
    try {
      await removeOwnLeftover(lockPath)
      const own = await publishLockRecord(lockPath)
      if (own) return own
      const isFree = await takeStaleLockAway(lockPath, options)
      if (isFree && triesWithoutWaiting-- > 0) continue
    } catch (error) {
      createLogger('locks').warn(`${options.label} lock cannot be written`, errorText(error))
      return 'unavailable'
    }
    const left = deadline - performance.now()
    if (left <= 0) return 'busy'
    // Waiters that began together must not stay in step.
    await pause(Math.min(left, poll * (0.5 + Math.random())), signal)
  }
}

/** True when there is no lock file any more. */
async function takeStaleLockAway(lockPath: string, { reclaimMalformed }: AcquireOptions): Promise<boolean> {
  const candidate = await readLockFile(lockPath)
  if (!(await isStaleLock(candidate, reclaimMalformed))) return candidate.kind === 'missing'
  return (await reclaimStaleLock(lockPath, candidate, reclaimMalformed)) === 'taken'
}

/** Puts a complete record at the lock path, or answers null when there is one already. */
async function publishLockRecord(lockPath: string): Promise<OwnLock | null> {
  await fs.promises.mkdir(path.dirname(lockPath), { recursive: true })
  if (fs.existsSync(lockPath)) return null
  const record = await newLockRecord()
  const candidate = `${lockPath}.candidate-${process.pid}-${randomUUID()}.tmp`
  const file = await fs.promises.open(candidate, 'wx+', 0o600)
  try {
    await file.writeFile(JSON.stringify(record))
    await file.sync()
    await fs.promises.link(candidate, lockPath)
    return { file, record }
  } catch (error) {
    await file.close()
    if (errorCode(error) === 'EEXIST') return null
    if (isHardLinkUnsupported(error)) return await publishByCopy(candidate, lockPath, record)
    throw error
  } finally {
    await fs.promises.rm(candidate, { force: true })
  }
}

async function publishByCopy(candidate: string, lockPath: string, record: LockRecord): Promise<OwnLock | null> {
  try {
    await fs.promises.copyFile(candidate, lockPath, fs.constants.COPYFILE_EXCL)
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return null
    throw error
  }
  return { file: await fs.promises.open(lockPath, 'r+'), record }
}

/** Locks that could be neither removed nor marked released, by path. Only this process may remove them. */
const leftovers = new Map<string, string>()

async function removeOwnLeftover(lockPath: string): Promise<void> {
  const nonce = leftovers.get(lockPath)
  if (nonce === undefined) return
  if (isRecordWithNonce(await readLockFile(lockPath), nonce)) await fs.promises.unlink(lockPath)
  leftovers.delete(lockPath)
}

/** Never fails: the task's result counts. While the record says "held", nobody else touches the file of a live owner. */
async function release(lockPath: string, label: string, { file, record }: OwnLock): Promise<void> {
  const log = createLogger('locks')
  try {
    if (isRecordWithNonce(await readLockFile(lockPath), record.nonce)) await fs.promises.unlink(lockPath)
    else log.warn(`${label} lock was taken over; leaving it to its new owner`)
  } catch (removeError) {
    try {
      await markReleased(file, record)
    } catch (markError) {
      leftovers.set(lockPath, record.nonce)
      log.warn(`${label} lock could not be released; it is removed later`, { removeError, markError })
    }
  } finally {
    await file.close().catch((error) => log.warn(`${label} lock file could not be closed`, errorText(error)))
  }
}

/** From then on anybody may take the lock over at once. */
async function markReleased(file: fs.promises.FileHandle, record: LockRecord): Promise<void> {
  const write = async (next: LockRecord) => {
    const text = JSON.stringify(next)
    await file.write(text, 0)
    await file.truncate(Buffer.byteLength(text))
    await file.sync()
  }
  try {
    await write({ ...record, state: 'released' })
  } catch (error) {
    await write(record).catch(() =>
      createLogger('locks').warn('lock release record could not be restored after a short write'),
    )
    throw error
  }
}

function isRecordWithNonce(content: LockFileContent, nonce: string): boolean {
  return content.kind === 'record' && content.record.nonce === nonce
}

function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', done)
      resolve()
    }
    const timer = setTimeout(done, milliseconds)
    signal?.addEventListener('abort', done)
  })
}
