import fs from 'node:fs/promises'
import { joinBytes } from '@marnu/host-files/bytePaths'
import { gitExec, gitExecBytes } from '../git'
import { toBytes } from './archive/archivedTree'
import { listFilesInGit } from './filesInGit'
import { findReproducibleFolders } from './reproducibleFolders'
import type { ManagedWorktree } from './types'
import { hasEquivalentFileAtBase, PLAIN_LOOK, WITHOUT_LOCKS } from './unsavedWork'
import { exists, splitByteNames } from './worktreeFiles'

const MAX_FILES_OF_FOLDER = 20_000

/** What a hand-over takes along that git doesn't have. Names are bytes, one character each. */
export interface CarriedFiles {
  readonly ignored: readonly string[]
  /** Tracked files of which git has only a part, and which the checkout writes anew. */
  readonly converted: readonly string[]
  /** The main folder has its own files or folders under these names. */
  readonly leftBehind: readonly string[]
}

export async function chooseCarriedFiles(
  worktree: ManagedWorktree,
  isWritten: (file: string) => boolean,
): Promise<CarriedFiles> {
  const ignored = await sortIgnored(worktree)
  const converted: string[] = []
  const leftBehind = [...ignored.leftBehind]
  const inGit = new Set(await listFilesInGit(worktree.path))
  for (const file of await list(worktree.path)) {
    const place = joinBytes(worktree.path, toBytes(file))
    if (inGit.has(file)) continue
    if ((await exists(joinBytes(place, '.git'))) && (await holdsOwnWork(place.toString()))) leftBehind.push(file)
    if (!(await isFile(place))) continue
    if (isWritten(file)) converted.push(file)
    else if (!(await isAtBase(worktree, file))) leftBehind.push(file)
  }
  return { ignored: ignored.carried, converted, leftBehind }
}

/** A folder that both have stays as it is: what lies in it, say installed packages, may belong together. */
async function sortIgnored(worktree: ManagedWorktree) {
  const ignored = ['--others', '--ignored', '--exclude-standard']
  const entries = new Map((await list(worktree.path, ...ignored, '--directory')).map((name) => [name, [] as string[]]))
  for (const file of await list(worktree.path, ...ignored)) {
    const folders = [...file.matchAll(/\//g)].map(({ index }) => file.slice(0, index + 1))
    for (const name of new Set([...folders, file])) entries.get(name)?.push(file)
  }
  const reproducible = new Set((await findReproducibleFolders(worktree.path)).map((name) => `${name}/`))
  const carried: string[] = []
  const leftBehind: string[] = []
  for (const [name, files] of entries) {
    if (reproducible.has(name)) continue
    const isFree = !(await exists(joinBytes(worktree.baseRepo, toBytes(name.replace(/\/$/, '')))))
    // A name with a slash at its end is a repository of its own.
    const canGo = files.length <= MAX_FILES_OF_FOLDER && files.every((file) => !file.endsWith('/'))
    if (canGo && (isFree || (await areAtBase(worktree, files)))) carried.push(...files)
    else leftBehind.push(name)
  }
  return { carried, leftBehind }
}

async function areAtBase(worktree: ManagedWorktree, files: readonly string[]): Promise<boolean> {
  for (const file of files) if (!(await isAtBase(worktree, file))) return false
  return true
}

const isAtBase = (worktree: ManagedWorktree, file: string) =>
  hasEquivalentFileAtBase(worktree.path, worktree.baseRepo, toBytes(file))

/** A submodule is a repository of its own, and the main folder has another one. In doubt it does. */
async function holdsOwnWork(module: string): Promise<boolean> {
  const unpushed = ['rev-list', '--max-count=1', 'HEAD', '--branches', '--not', '--remotes', '--tags', '--']
  try {
    const changes = await gitExec([...PLAIN_LOOK, 'status', '--porcelain'], module, WITHOUT_LOCKS)
    return Boolean(changes.stdout || (await gitExec(unpushed, module)).stdout)
  } catch {
    return true
  }
}

const isFile = (file: Buffer) =>
  fs.lstat(file).then(
    (found) => found.isFile(),
    () => false,
  )

async function list(worktree: string, ...options: readonly string[]): Promise<string[]> {
  const { stdout } = await gitExecBytes([...PLAIN_LOOK, 'ls-files', '-z', ...options], worktree)
  return splitByteNames(stdout)
}
