import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { errorCode } from './errorCode'
import { isProcessAlive, ownProcessStartIdentity } from './processIdentity'

/** A lock this young is never judged, so that a file that is just being written is left alone. */
const LOCK_STALE_MS = 2000

/** The content of a lock file: who holds it. */
export interface LockRecord {
  readonly pid: number
  readonly startedAt: number
  /** Unique for each acquisition. */
  readonly nonce: string
  readonly processStartIdentity: string | null
  readonly state: 'held' | 'released'
}

export type LockFileContent =
  | { readonly kind: 'missing' }
  /** It exists but cannot be read. */
  | { readonly kind: 'unreadable' }
  | { readonly kind: 'malformed'; readonly fileIdentity: string; readonly ageMs: number }
  | { readonly kind: 'record'; readonly record: LockRecord; readonly ageMs: number }

export async function newLockRecord(): Promise<LockRecord> {
  const processStartIdentity = await ownProcessStartIdentity()
  return { pid: process.pid, startedAt: Date.now(), nonce: randomUUID(), processStartIdentity, state: 'held' }
}

export async function readLockFile(file: string): Promise<LockFileContent> {
  try {
    const [status, text] = await Promise.all([
      fs.promises.stat(file, { bigint: true }),
      fs.promises.readFile(file, 'utf8'),
    ])
    // A modification time in the future comes from a clock that was set back.
    const ageMs = Math.abs(Date.now() - Number(status.mtimeMs))
    const record = parseLockRecord(text)
    if (record) return { kind: 'record', record, ageMs }
    const fileIdentity = [status.dev, status.ino, status.size, status.mtimeNs].join(':')
    return { kind: 'malformed', fileIdentity, ageMs }
  } catch (error) {
    return { kind: errorCode(error) === 'ENOENT' ? 'missing' : 'unreadable' }
  }
}

/** Whether the lock may be taken away from its owner. Every doubt keeps it. */
export async function isStaleLock(content: LockFileContent, reclaimMalformed: boolean): Promise<boolean> {
  if (content.kind === 'missing' || content.kind === 'unreadable') return false
  if (content.kind === 'record' && content.record.state === 'released') return true
  if (content.ageMs < LOCK_STALE_MS) return false
  if (content.kind === 'malformed') return reclaimMalformed
  return !(await isRecordOwnerActive(content.record))
}

export function isRecordOwnerActive({ pid, processStartIdentity }: LockRecord): Promise<boolean> {
  return isProcessAlive(pid, processStartIdentity)
}

export function isSameLock(a: LockFileContent, b: LockFileContent): boolean {
  if (a.kind === 'record' && b.kind === 'record') return a.record.nonce === b.record.nonce
  return a.kind === 'malformed' && b.kind === 'malformed' && a.fileIdentity === b.fileIdentity
}

function parseLockRecord(text: string): LockRecord | undefined {
  let parsed: unknown
  try {
    parsed = JSON.parse(text)
  } catch {
    return undefined
  }
  if (typeof parsed !== 'object' || parsed === null) return undefined
  const { pid, startedAt, nonce, processStartIdentity, state } = parsed as Record<string, unknown>
  if (typeof pid !== 'number' || !Number.isSafeInteger(pid) || pid <= 0) return undefined
  if (typeof startedAt !== 'number' || typeof nonce !== 'string' || !nonce) return undefined
  if (processStartIdentity !== null && typeof processStartIdentity !== 'string') return undefined
  if (state !== 'held' && state !== 'released') return undefined
  return { pid, startedAt, nonce, processStartIdentity, state }
}
