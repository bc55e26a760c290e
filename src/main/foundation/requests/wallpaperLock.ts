import path from 'node:path'
import { withCrossProcessLock } from '../locks'

const LONGEST_WAIT_MS = 12_000

/** One process at a time changes the wallpaper files that all of them share. */
export function withClientWallpaperLock<T>(userDataDir: string, operation: () => T | Promise<T>): Promise<T> {
  const lockFile = path.join(userDataDir, 'client-wallpaper-operation.lock')
  return withCrossProcessLock(lockFile, { label: 'client-wallpaper', waitMs: LONGEST_WAIT_MS }, (lock) => {
    if (!lock.held) throw new Error('Client wallpaper is being changed in another process')
    return operation()
  })
}
