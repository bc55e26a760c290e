import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { MANAGED_WORKTREE_DIR_NAMES, projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { gitExec, gitExecBytes } from '../git'
import type { RunArchiveOperation } from '../worktrees/archive'
import { toBytes } from '../worktrees/archive/archivedTree'
import { listFilesInGit } from '../worktrees/filesInGit'
import { detectCwd } from '../worktrees/repositories'
import { findReproducibleFolders } from '../worktrees/reproducibleFolders'
import { PLAIN_LOOK } from '../worktrees/unsavedWork'
import { splitByteNames } from '../worktrees/worktreeFiles'

/** Of so many commits the other computer is asked which it has. */
const ASKED_COMMITS = 2000
const SHOWN_NAMES = 20
const MAX_NAME_CHARS = 80

/** A folder as it is carried: with a repository all of it, whatever part of it the session works in. */
export interface FolderToCarry {
  readonly root: string
  /** Where the session works below the root, with "/"; empty for the root itself. */
  readonly subfolder: string
  readonly name: string
  /** Null for a folder without a repository. The newest commits first, and the first of all at the end. */
  readonly commits: readonly string[] | null
}

/** `isAlone`: the app has made the folder for one session. What lies around it, a repository too, has nothing to do with it. */
export async function findFolderToCarry(folder: string, { isAlone }: { isAlone: boolean }): Promise<FolderToCarry> {
  const real = await realpath(folder)
  const found = (await detectCwd(folder)).repoRoot
  const top = found && (await realpath(found))
  const repoRoot = isAlone && top !== real ? null : top
  const root = repoRoot ?? real
  const name = path.basename(projectFolderOf(root)).slice(0, MAX_NAME_CHARS) || 'files'
  if (!repoRoot) return { root, subfolder: '', name, commits: null }
  const list = async (...args: string[]) =>
    (await gitExec(['rev-list', ...args, 'HEAD', '--'], root).catch(() => ({ stdout: '' }))).stdout.split('\n')
  const commits = [...(await list(`--max-count=${ASKED_COMMITS}`)), ...(await list('--max-parents=0'))]
  const subfolder = path.relative(root, real).replaceAll(path.sep, '/')
  return { root, subfolder, name, commits: [...new Set(commits.filter(Boolean))] }
}

/** Names are bytes, one character each. */
export interface ChosenFiles {
  /** Nobody misses them: tools make them again, or they are folders of other sessions. */
  readonly leftOut: readonly string[]
  /** What git ignores, and what may hold keys or passwords. */
  readonly privateFiles: readonly string[]
  readonly inGit: readonly string[]
  /** All but what git ignores, and without the other private files, too. */
  readonly seen: FilesSize
  readonly open: FilesSize
}

interface FilesSize {
  readonly count: number
  readonly bytes: number
}

/** What of a folder goes along beside the commits. */
export async function chooseFiles(folder: FolderToCarry, run: RunArchiveOperation): Promise<ChosenFiles> {
  const { root, commits } = folder
  if (!commits) {
    const { measured } = await run({ operation: 'measure', root, leftOut: [], inGit: [] })
    const sensitive = measured?.sensitive ?? []
    return { leftOut: [], inGit: [], privateFiles: sensitive.map(({ name }) => name), ...sizes(measured, sensitive) }
  }
  const list = async (...args: string[]) =>
    splitByteNames((await gitExecBytes([...PLAIN_LOOK, 'ls-files', '-z', ...args], root)).stdout)
  const withoutSlash = (name: string) => name.replace(/\/$/, '')
  const modules = (await list('--stage')).flatMap((line) => /^160000 [^\t]*\t(.*)$/s.exec(line)?.[1] ?? [])
  const leftOut = [
    ...MANAGED_WORKTREE_DIR_NAMES,
    ...(await findReproducibleFolders(root)),
    // It names a place in the repository that stays here.
    ...modules.map((module) => `${module}/.git`),
  ]
  const isLeftOut = new Set(leftOut)
  const ignored = (await list('--others', '--ignored', '--exclude-standard', '--directory'))
    .map(withoutSlash)
    .filter((name) => !isLeftOut.has(name))
  const inGit = await listFilesInGit(root)
  const { measured } = await run({ operation: 'measure', root, leftOut: [...leftOut, ...ignored], inGit })
  const tracked = new Set(await list())
  const sensitive = measured?.sensitive.filter(({ name }) => !tracked.has(name)) ?? []
  const privateFiles = [...ignored, ...sensitive.map(({ name }) => name)]
  return { leftOut, inGit, privateFiles, ...sizes(measured, sensitive) }
}

function sizes(
  { count, bytes }: FilesSize = { count: 0, bytes: 0 },
  sensitive: readonly { readonly bytes: number }[],
): Pick<ChosenFiles, 'seen' | 'open'> {
  const closed = sensitive.reduce((sum, file) => sum + file.bytes, 0)
  return { seen: { count, bytes }, open: { count: count - sensitive.length, bytes: bytes - closed } }
}

/** `known`: a commit that the other computer has. */
export async function measureFolder(folder: FolderToCarry, known: string | null, run: RunArchiveOperation) {
  const { leftOut, privateFiles, inGit, seen, open } = await chooseFiles(folder, run)
  const hasIgnored = privateFiles.length > seen.count - open.count
  const { measured: all = seen } = hasIgnored
    ? await run({ operation: 'measure', root: folder.root, leftOut, inGit })
    : {}
  return {
    count: open.count,
    bytes: open.bytes + (folder.commits?.length ? await measureCommits(folder.root, known) : 0),
    privateFiles: {
      names: privateFiles.slice(0, SHOWN_NAMES).map((name) => toBytes(name).toString()),
      count: all.count - open.count,
      bytes: all.bytes - open.bytes,
    },
  }
}

async function measureCommits(root: string, known: string | null): Promise<number> {
  const range = ['HEAD', ...(known ? [`^${known}`] : []), '--']
  const { stdout } = await gitExec(['rev-list', '--objects', '--disk-usage', ...range], root, { timeoutMs: 120_000 })
  return Number.parseInt(stdout, 10) || 0
}
