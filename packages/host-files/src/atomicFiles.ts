import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isUnfinishedWrite } from './durableFiles'
import { errorCode } from './errorCode'

// Small state files are replaced as a whole, so that a crash leaves either the old or the new content. On platforms
// that refuse to rename over a file the old one waits as `<target>.bak` for the moment between two renames.

/** Replaces the target with the content. It does not flush to disk. */
export function atomicWriteFileSync(
  target: string,
  content: string | Uint8Array,
  rename: typeof fs.renameSync = fs.renameSync,
): void {
  fs.mkdirSync(path.dirname(target), { recursive: true })
  const temporary = `${target}.${randomUUID()}.tmp`
  if (restoreBackupIfMainMissing(target) === 'not-needed') rmSyncQuiet(backupOf(target))
  try {
    fs.writeFileSync(temporary, content, { flag: 'wx', mode: 0o600 })
    replaceSync(temporary, target, rename)
  } finally {
    rmSyncQuiet(temporary)
  }
}

/** True for the answers of file systems that know no hard links. */
export function isHardLinkUnsupported(error: unknown): boolean {
  return ['EXDEV', 'EPERM', 'EOPNOTSUPP', 'ENOTSUP', 'ENOSYS'].includes(errorCode(error) ?? '')
}

/** The text of a file written by `atomicWriteFileSync`, or null when there is none. */
export function readAtomicFileSync(target: string): string | null {
  return readIfPresent(target) ?? readIfPresent(backupOf(target)) ?? readIfPresent(target)
}

/** Removes the file and its backup; true when neither exists afterwards. */
export function removeAtomicMarker(target: string, remove: (file: string) => void = fs.unlinkSync): boolean {
  const gone = [target, backupOf(target)].map((file) => removePatiently(file, remove))
  return gone.every(Boolean)
}

function removePatiently(file: string, remove: (file: string) => void): boolean {
  for (let attempt = 1; attempt <= 4; attempt++) {
    try {
      remove(file)
      return true
    } catch (error) {
      const code = errorCode(error)
      if (code === 'ENOENT') return true
      if (attempt === 4 || !isLockedFileError(code)) return false
      sleepSync(20 * attempt)
    }
  }
  return false
}

function replaceSync(temporary: string, target: string, rename: typeof fs.renameSync): void {
  try {
    renameSyncWithRetry(temporary, target, rename)
  } catch (error) {
    const code = errorCode(error)
    if (code !== 'EPERM' && code !== 'EEXIST') throw error
    replaceThroughBackup(temporary, target, rename)
  }
}

function replaceThroughBackup(temporary: string, target: string, rename: typeof fs.renameSync): void {
  const backup = backupOf(target)
  rename(target, backup)
  try {
    rename(temporary, target)
  } catch (error) {
    try {
      rename(backup, target)
    } catch {
      // The backup stays and is put back by the next write; the reader finds it, too.
    }
    throw error
  }
  rmSyncQuiet(backup)
}

/** An earlier replacement may have been interrupted between its two renames. */
function restoreBackupIfMainMissing(target: string): 'restored' | 'not-needed' | 'nothing' {
  if (fs.existsSync(target)) return 'not-needed'
  try {
    fs.renameSync(backupOf(target), target)
    return 'restored'
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return 'nothing'
    throw error
  }
}

/** Virus scanners and indexers on Windows hold a fresh file for a moment. Elsewhere the same codes are final. */
function renameSyncWithRetry(from: string, to: string, rename: typeof fs.renameSync): void {
  for (let attempt = 1; ; attempt++) {
    try {
      rename(from, to)
      return
    } catch (error) {
      if (process.platform !== 'win32' || attempt === 4 || !isLockedFileError(errorCode(error))) throw error
      sleepSync(20 * attempt)
    }
  }
}

function isLockedFileError(code: string | undefined): boolean {
  return code === 'EBUSY' || code === 'EACCES' || code === 'EPERM'
}

function readIfPresent(file: string): string | null {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

function backupOf(target: string): string {
  return `${target}.bak`
}

function rmSyncQuiet(file: string): void {
  try {
    fs.rmSync(file, { force: true })
  } catch {
    // A leftover temporary or backup file harms nothing; the next write tries again.
  }
}

function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}

/** Removes what a process that was killed in the middle of a write has left in a folder that only one process uses. */
export async function removeUnfinishedWrites(folder: string, before: number = performance.timeOrigin): Promise<void> {
  const names = await fs.promises.readdir(folder)
  for (const name of names.filter(isUnfinishedWrite)) {
    const file = path.join(folder, name)
    const stat = await fs.promises.stat(file).catch(() => null) // a write of this process has ended meanwhile
    if (stat && stat.mtimeMs < before) await fs.promises.rm(file, { force: true })
  }
}
