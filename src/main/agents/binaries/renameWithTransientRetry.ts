/*
 * Moves a path and tries again after growing pauses when Windows reports a passing lock; other
 * failures reach the caller at once.
 */
import fs from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { errorCode } from '../../foundation/errorCode'

const TRANSIENT_RENAME_CODES = new Set(['EBUSY', 'EACCES', 'EPERM', 'ENOTEMPTY'])
const DELAYS_MS = [100, 300, 1000, 3000]

interface RenameOptions {
  readonly platform: NodeJS.Platform
  readonly signal: AbortSignal
  readonly delaysMs?: readonly number[]
}

/** On Windows a scanner for viruses holds what has just been unpacked for a moment. */
export async function renameWithTransientRetry(
  from: string,
  to: string,
  { platform, signal, delaysMs = DELAYS_MS }: RenameOptions,
  rename: (from: string, to: string) => Promise<void> = fs.rename,
): Promise<void> {
  // The closing undefined marks the last try, which has no pause after it: four delays give five
  // tries.
  for (const delay of [...delaysMs, undefined]) {
    try {
      return await rename(from, to)
    } catch (error) {
      const isTransient = platform === 'win32' && TRANSIENT_RENAME_CODES.has(errorCode(error) ?? '')
      if (!isTransient || delay === undefined || signal.aborted) throw error
      // An abort ends the pause early and is swallowed here, so one more rename follows; if that
      // fails too, the caller gets its error, not the abort's.
      await wait(delay, undefined, { signal }).catch(() => undefined)
    }
  }
}
