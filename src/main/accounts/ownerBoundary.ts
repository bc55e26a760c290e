/*
 * Keeps on disk which owner the shared files are settled for, and runs work on them only while
 * that answer holds. A commit takes the state record from switching to stable under a lock. A
 * second record, the quarantine, is written when an owner was committed but the confirmation
 * failed; a flag in this process covers the case that even this write fails. A boundary counts as
 * stable only if no quarantine is in force and the state record is readable, stable and names the
 * same owner.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode } from '../foundation/errorCode'
import { withSecurityBoundaryLock } from '../foundation/locks'
import type { Logger } from '../foundation/types'
import type { StableOwnerBoundary } from './types'

const MAX_RECORD_BYTES = 16 * 1024
const LOCK_WAIT_MS = 12_000

export interface OwnerBoundaryOptions {
  readonly userDataDir: string
  /** A second instance on the same user data: it looks, and changes nothing. */
  readonly passive: boolean
  readonly log: Logger
}

export interface OwnerBoundary extends StableOwnerBoundary {
  /** Runs an owner commit so that a crash in its middle leaves the boundary unsettled, never settled for the wrong owner. */
  commitOwner(ownerId: string | null, commit: () => void): Promise<void>
}

interface BoundaryState {
  readonly phase: 'stable' | 'switching'
  readonly ownerId: string | null
}

/**
 * Which owner the shared, owner-bound files of this user-data folder are settled for. Several instances can share the
 * folder, so the answer lies in a file and changes only under a lock.
 */
export function createOwnerBoundary({ userDataDir, passive, log }: OwnerBoundaryOptions): OwnerBoundary {
  const stateFile = path.join(userDataDir, 'owner-boundary.json')
  const quarantineFile = path.join(userDataDir, 'owner-boundary-quarantine.json')
  const locked = createStrictLock('ghost-skill-projection-boundary', () =>
    path.join(userDataDir, 'owner-boundary.lock'),
  )
  // True once this process has committed an owner without confirming it on disk. It holds even
  // when the quarantine file couldn't be written, and only a later commit that is confirmed clears
  // it.
  let quarantinedHere = false

  const readState = () => readRecord(stateFile, parseState, log)

  function isQuarantined(): boolean {
    if (quarantinedHere) return true
    const record = readRecord(quarantineFile, parseQuarantine, log)
    // A record that can't be read may be one in force.
    return record.kind === 'invalid' || (record.kind === 'ok' && record.value.phase === 'quarantined')
  }

  // A missing state file is not stable for anyone, not even for null: having no owner must itself
  // be recorded, as stable with ownerId null.
  function isStateStableFor(ownerId: string | null): boolean {
    const state = readState()
    return state.kind === 'ok' && state.value.phase === 'stable' && state.value.ownerId === ownerId
  }

  const isStableFor = (ownerId: string | null) => !isQuarantined() && isStateStableFor(ownerId)

  const writeState = (state: BoundaryState) => writeDurably(stateFile, { version: 1, ...state, updatedAt: Date.now() })
  const writeQuarantine = (phase: 'quarantined' | 'released') =>
    writeDurably(quarantineFile, { version: 1, phase, transitionId: randomUUID(), updatedAt: Date.now() })

  function quarantineForOthers() {
    try {
      writeQuarantine('quarantined')
    } catch (error) {
      // The owner is committed all the same, and this process knows that its files are not settled.
      log.error('owner boundary quarantine could not be written', { error })
    }
  }

  return {
    isGhostSkillProjectionBoundaryStableForOwner: isStableFor,

    async withStableOwnerBoundaryMutation(ownerId, task) {
      if (passive) throw new Error('Passive shared-userData instances cannot mutate stable owner state')
      // The checks run inside the lock, because another instance could commit a different owner
      // between a check made outside and the start of the task.
      return locked(() => {
        if (isQuarantined()) {
          throw new Error(
            'Ghost skill projection is quarantined after an uncertain owner commit; projection is not stable',
          )
        }
        if (!isStateStableFor(ownerId)) throw new Error('Ghost skill projection is not stable for the active owner')
        return task()
      })
    },

    // Open to passive instances too, unlike the mutation above. It needs a real owner, since a
    // stable record can also stand for nobody.
    async withGhostSkillProjectionReadOnlyOwner(ownerId, task) {
      if (ownerId === null) throw new Error('Read-only Ghost projection join requires a committed owner')
      return locked(() => {
        if (!isStableFor(ownerId)) throw new Error('Ghost skill projection is owned by another active session')
        return task()
      })
    },

    commitOwner: (ownerId, commit) =>
      locked(() => {
        // Read before it is overwritten, so that a commit that throws can be undone on disk.
        const before = readState()
        // Must come before the commit. If the process dies in between, the record says switching,
        // which no owner passes as stable, and the next start has to settle the boundary again.
        writeState({ phase: 'switching', ownerId })
        try {
          commit()
        } catch (error) {
          // Only a record that could be read is put back. After a missing or invalid one, the
          // switching record stays, so the boundary remains unsettled.
          if (before.kind === 'ok') writeState(before.value)
          throw error
        }
        try {
          // The stable record goes first and the release second. If the release fails, the old
          // quarantine is still in force, so the new record isn't relied on too early.
          writeState({ phase: 'stable', ownerId })
          if (isQuarantined()) writeQuarantine('released')
          quarantinedHere = false
        } catch (error) {
          // The commit has already happened and can't be taken back, so the error is logged and
          // not thrown, and commitOwner still resolves. The flag is set before the file is tried,
          // so this process refuses shared work whatever the disk does.
          quarantinedHere = true
          log.error('owner commit could not be confirmed on disk', { error })
          quarantineForOthers()
        }
      }),
  }
}

/** One caller at a time, in this process and among all others. */
function createStrictLock(label: string, lockPath: () => string) {
  // The queue orders callers within this process, and the lock file orders processes. A queued
  // caller starts to wait for the file only when its turn has come.
  const inOrder = createWorkQueue()
  return <T>(task: () => T | Promise<T>): Promise<T> =>
    inOrder(() => {
      const file = lockPath()
      fs.mkdirSync(path.dirname(file), { recursive: true })
      return withSecurityBoundaryLock(file, { label, waitMs: LOCK_WAIT_MS }, async (lock) => {
        // The callback can be entered without the lock, so held has to be tested here; otherwise
        // the task would run beside another instance's.
        if (!lock.held) throw new Error('Ghost skill projection boundary lock is busy or unavailable')
        return task()
      })
    })
}

type RecordRead<T> = { readonly kind: 'missing' | 'invalid' } | { readonly kind: 'ok'; readonly value: T }

/**
 * Tells a file that isn't there from one that can't be used. The difference matters for the
 * quarantine: missing means none is in force, while invalid counts as one that is.
 */
function readRecord<T>(file: string, parse: (value: unknown) => T | null, log: Logger): RecordRead<T> {
  let bytes: Uint8Array | null
  try {
    bytes = readBoundedFileNoFollowSync(file, MAX_RECORD_BYTES)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { kind: 'missing' }
    log.error('Ghost skill projection boundary could not be read', { error })
    return { kind: 'invalid' }
  }
  if (!bytes?.length) return { kind: 'invalid' }
  try {
    const value = parse(JSON.parse(Buffer.from(bytes).toString('utf8')))
    return value === null ? { kind: 'invalid' } : { kind: 'ok', value }
  } catch {
    return { kind: 'invalid' }
  }
}

/**
 * The fallback to an empty object lets a JSON null be rejected without throwing. An ownerId of
 * null is valid and means nobody, but an absent one is undefined and makes the record invalid.
 */
function parseState(value: unknown): BoundaryState | null {
  const { phase, ownerId } = (value ?? {}) as Record<string, unknown>
  if (phase !== 'stable' && phase !== 'switching') return null
  return ownerId === null || typeof ownerId === 'string' ? { phase, ownerId } : null
}

interface QuarantineRecord {
  readonly version: 1
  readonly phase: 'quarantined' | 'released'
  readonly transitionId: string
  readonly updatedAt: number
}

/**
 * A record that fails one of these tests becomes invalid, which isQuarantined treats as a
 * quarantine in force, so a damaged file can't lift one.
 */
function parseQuarantine(value: unknown): QuarantineRecord | null {
  const { version, phase, transitionId, updatedAt } = (value ?? {}) as Record<string, unknown>
  if (version !== 1 || (phase !== 'quarantined' && phase !== 'released')) return null
  if (typeof transitionId !== 'string' || !transitionId.trim()) return null
  if (typeof updatedAt !== 'number' || !Number.isFinite(updatedAt) || updatedAt < 0) return null
  return { version, phase, transitionId, updatedAt }
}

/**
 * Flushes the file and then its folder, because the folder entry reaches the disk separately from
 * the contents. Windows skips the second step, as a folder can't be opened this way there. Flags
 * that a platform lacks count as 0.
 */
function writeDurably(file: string, record: unknown): void {
  atomicWriteFileSync(file, JSON.stringify(record))
  const { O_RDWR, O_RDONLY, O_NONBLOCK = 0, O_NOFOLLOW = 0 } = fs.constants
  flush(file, O_RDWR | O_NONBLOCK | O_NOFOLLOW)
  if (process.platform !== 'win32') flush(path.dirname(file), O_RDONLY)
}

function flush(file: string, flags: number): void {
  const handle = fs.openSync(file, flags)
  try {
    fs.fsyncSync(handle)
  } finally {
    fs.closeSync(handle)
  }
}
