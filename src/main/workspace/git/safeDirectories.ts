import os from 'node:os'
import path from 'node:path'
import { createHook } from '@marnu/maker-shared/hook'
import { withCrossProcessLock } from '../../foundation/locks'
import { GitExecError, runGit } from './gitProcess'

// Git refuses to work in a repository that belongs to another user of the computer, since its configuration can name
// programs to run. The user's own list `safe.directory` says which of them he trusts all the same.

const LOCK_WAIT_MS = 1000

/**
 * Whether git may work in a repository of another user from now on. Without an answer it may not. Supply a function
 * that agrees for worktrees the app made and for the roots of the user's own projects, and asks him about any other.
 */
export const repositoryTrust = createHook<(repository: string) => Promise<boolean>>(async () => false)

/** The repository that git refused to open, or undefined when the run failed for another reason. */
export function refusedRepository(error: GitExecError, cwd: string | undefined): string | undefined {
  if (!/dubious ownership/i.test(error.stderr)) return undefined
  const before = "repository at '"
  const start = error.stderr.indexOf(before) + before.length
  const end = error.stderr.indexOf("'\n", start)
  return start >= before.length && end > start ? error.stderr.slice(start, end) : cwd
}

/** Adds the directory to the user's list unless it stands there already. */
export function ensureGlobalSafeDirectory(directory: string, timeoutMs?: number): Promise<void> {
  const entry = safeDirectoryEntry(directory)
  return withSafeDirectoryLock(async () => {
    const listed = await readSafeDirectories(timeoutMs)
    if (!listed.includes(entry)) await runConfig(['--add', 'safe.directory', entry], timeoutMs)
  })
}

/** Removes the directories from the user's list; those that never stood there count as removed. */
export function removeGlobalSafeDirectories(directories: readonly string[]): Promise<void> {
  return withSafeDirectoryLock(async () => {
    const listed = await readSafeDirectories()
    for (const entry of new Set(directories.map(safeDirectoryEntry))) {
      if (listed.includes(entry)) await runConfig(['--unset-all', '--fixed-value', 'safe.directory', entry])
    }
  })
}

/** Git writes these paths with forward slashes on every system. */
function safeDirectoryEntry(directory: string): string {
  return process.platform === 'win32' ? directory.replaceAll('\\', '/') : directory
}

async function readSafeDirectories(timeoutMs?: number): Promise<readonly string[]> {
  try {
    const listed = await runConfig(['--null', '--get-all', 'safe.directory'], timeoutMs)
    return listed.split('\0')
  } catch (error) {
    if (error instanceof GitExecError && error.exitCode === 1) return [] // no such entry
    throw error
  }
}

async function runConfig(args: readonly string[], timeoutMs?: number): Promise<string> {
  const options = timeoutMs === undefined ? {} : { timeoutMs }
  return (await runGit.call(['config', '--global', ...args], os.homedir(), options)).stdout.toString()
}

function withSafeDirectoryLock(work: () => Promise<void>): Promise<void> {
  const lockPath = path.join(os.tmpdir(), `marnu-git-safe-directory-${process.getuid?.() ?? 0}.lock`)
  return withCrossProcessLock(lockPath, { label: 'git-safe-directory', waitMs: LOCK_WAIT_MS }, (lock) => {
    if (!lock.held) throw new Error('could not acquire the global safe.directory lock')
    return work()
  })
}
