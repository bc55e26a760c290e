import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { errorCode } from './errorCode'
import {
  isRecordOwnerActive,
  isSameLock,
  isStaleLock,
  type LockFileContent,
  newLockRecord,
  readLockFile,
} from './lockRecords'
import { createLogger } from './logger'
import { isProcessAlive } from './processIdentity'

/**
 * What became of a stale lock: "taken" away, "reclaiming" by somebody else, "changed" since it was judged, "retry"
 * when something else was moved and has been put back, "failed" when it could not be moved.
 */
export type ReclaimResult = 'taken' | 'reclaiming' | 'changed' | 'retry' | 'failed'

/**
 * Takes a stale lock file away. One process at a time may do so; it moves the file aside first and looks whether what
 * it moved is what it judged, so that two waiters never steal one lock and a live owner is never robbed.
 */
export async function reclaimStaleLock(
  lockPath: string,
  candidate: LockFileContent,
  reclaimMalformed: boolean,
): Promise<ReclaimResult> {
  const leave = await enterReclaimGate(lockPath)
  if (!leave) return 'reclaiming'
  try {
    const current = await readLockFile(lockPath)
    if (!isSameLock(current, candidate) || !(await isStaleLock(current, reclaimMalformed))) return 'changed'
    const aside = `${lockPath}.reclaim-${process.pid}-${randomUUID()}`
    try {
      await fs.promises.rename(lockPath, aside)
    } catch (error) {
      return errorCode(error) === 'ENOENT' ? 'changed' : 'failed'
    }
    if (!isSameLock(await readLockFile(aside), candidate)) {
      await restoreMovedPathSafely(aside, lockPath)
      return 'retry'
    }
    await fs.promises.rm(aside, { force: true })
    return 'taken'
  } finally {
    await leave()
  }
}

/** Puts a file back without replacing another one that has taken its place. */
async function restoreMovedPathSafely(aside: string, lockPath: string): Promise<void> {
  try {
    await fs.promises.copyFile(aside, lockPath, fs.constants.COPYFILE_EXCL)
    await fs.promises.rm(aside, { force: true })
  } catch (error) {
    createLogger('locks').warn('a lock that was moved aside could not be put back', { aside, error })
  }
}

/**
 * The gate is a directory. Who wants in leaves a file there and then looks for others: of two that come together at
 * least one sees the other and withdraws.
 */
async function enterReclaimGate(lockPath: string): Promise<(() => Promise<void>) | null> {
  const gate = `${lockPath}.reclaim-gate`
  const own = path.join(gate, `gate-${process.pid}-${randomUUID()}.json`)
  await writeGateFile(gate, own)
  const leave = async () => {
    await fs.promises.rm(own, { force: true, maxRetries: 5, retryDelay: 20 }).catch(() => undefined)
    await fs.promises.rmdir(gate).catch(() => undefined) // Not empty: somebody else is at the gate.
  }
  const others = (await fs.promises.readdir(gate)).map((name) => path.join(gate, name)).filter((file) => file !== own)
  const alive = await Promise.all(others.map(isGateOwnerActive))
  if (alive.includes(true)) {
    await leave()
    return null
  }
  await Promise.all(others.map((file) => fs.promises.rm(file, { force: true })))
  return leave
}

async function writeGateFile(gate: string, own: string): Promise<void> {
  const record = JSON.stringify(await newLockRecord())
  for (let attempt = 1; ; attempt++) {
    try {
      await fs.promises.mkdir(gate, { recursive: true })
      return await fs.promises.writeFile(own, record, { flag: 'wx', mode: 0o600 })
    } catch (error) {
      // Somebody left the gate and removed the empty directory in between.
      if (!['ENOENT', 'EEXIST'].includes(errorCode(error) ?? '') || attempt === 20) throw error
    }
  }
}

/** A gate file that is still being written is judged by the process id in its name. */
async function isGateOwnerActive(file: string): Promise<boolean> {
  const content = await readLockFile(file)
  if (content.kind === 'missing') return false
  if (content.kind === 'record') return content.record.state === 'held' && (await isRecordOwnerActive(content.record))
  const pid = Number(/^gate-(\d+)-[0-9a-f-]+\.json$/i.exec(path.basename(file))?.[1])
  return Number.isSafeInteger(pid) && pid > 0 ? await isProcessAlive(pid, null) : true
}
