import fs from 'node:fs/promises'
import { joinBytes } from '@marnu/host-files/bytePaths'
import { gitExec, gitExecBytes } from '../git'
import type { ManagedWorktree } from './types'
import { exists, splitNames } from './worktreeFiles'

/** The user puts such a file into a worktree that the app shall leave alone. */
export const KEEP_SENTINEL = '.worktree-keep'

/** Asks git about the files themselves, not about what a file monitor or an earlier look has noted. */
export const PLAIN_LOOK = ['-c', 'core.fsmonitor=false', '-c', 'core.untrackedCache=false']
export const WITHOUT_LOCKS = { extraEnv: { GIT_OPTIONAL_LOCKS: '0' } }

/** Whether the worktree has anything that neither its branch nor the base repository could give back. In doubt it has. */
export async function holdsUnsavedWork({ path: worktree, baseRepo }: ManagedWorktree): Promise<boolean> {
  try {
    const status = [...PLAIN_LOOK, 'status', '--porcelain', '--untracked-files=no', '--ignore-submodules=none']
    if ((await gitExec(status, worktree, WITHOUT_LOCKS)).stdout) return true
    const { stdout } = await gitExecBytes([...PLAIN_LOOK, 'ls-files', '-z', '--others'], worktree, WITHOUT_LOCKS)
    for (const file of splitNames(stdout)) {
      if (!(await hasEquivalentFileAtBase(worktree, baseRepo, file))) return true
    }
    return await exists(joinBytes(worktree, KEEP_SENTINEL))
  } catch {
    return true
  }
}

export async function hasEquivalentFileAtBase(worktree: string, baseRepo: string, file: Buffer): Promise<boolean> {
  const pair = [joinBytes(worktree, file), joinBytes(baseRepo, file)] as const
  try {
    const [own, twin] = await Promise.all(pair.map((name) => fs.lstat(name)))
    if (!own || !twin) return false
    if (own.isSymbolicLink() && twin.isSymbolicLink()) {
      const [a, b] = await Promise.all(pair.map((name) => fs.readlink(name, 'buffer')))
      return Boolean(a && b?.equals(a))
    }
    if (!own.isFile() || !twin.isFile() || own.size !== twin.size) return false
    const [a, b] = await Promise.all(pair.map((name) => fs.readFile(name)))
    return Boolean(a && b?.equals(a))
  } catch {
    return false
  }
}
