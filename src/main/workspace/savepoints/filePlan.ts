/*
 * Sorts the files that git calls changed into those a savepoint takes in and those it leaves out,
 * each of the latter with a reason. The output of `git status` is cut into entries and capped in
 * number; each entry is then judged by its status letters and paths first, and only afterwards by
 * what lies on the disk. One map of answers about nested repositories goes through a whole plan,
 * so files of the same folder share the lookup. Nothing is written here.
 */
import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { detectSensitivePath } from '../../foundation/sensitivePaths'
import { fileAddress } from '../review/repository'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { MAX_FILE_BYTES, MAX_STATUS_ENTRIES, STATUS_MAX_STDOUT_BYTES } from './limits'

export interface StatusEntry {
  /** The two letters of `git status --porcelain`. */
  readonly code: string
  readonly path: string
  /** Of a rename or copy. */
  readonly oldPath?: string
}

interface PlannedFile {
  readonly path: string
  readonly oldPath?: string
  /** Every path of the entry. */
  readonly pathsForPathspec: readonly string[]
}

export interface IncludedFile extends PlannedFile {
  /** Undefined for a file that was deleted. */
  readonly sizeBytes?: number
}

export interface SkippedFile extends PlannedFile {
  readonly reason:
    | 'conflict'
    | 'scan-failed'
    | 'ignored-os-metadata'
    | 'sensitive-path'
    | 'nested-git-repo'
    | 'large-file'
  /**
   * The base name for OS metadata, `path-traversal` for a path that isn't below the root, else
   * what `detectSensitivePath` answered.
   */
  readonly detector?: string
  readonly sizeBytes?: number
}

export interface SnapshotFilePlan {
  readonly includedFiles: readonly IncludedFile[]
  readonly skippedFiles: readonly SkippedFile[]
  /** There were more changed files than a savepoint takes, so the plan lacks some. */
  readonly statusTruncated: boolean
}

interface PlanOptions {
  readonly maxFileBytes?: number
}

const UNMERGED = new Set(['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU'])
const OS_METADATA = new Set(['.DS_Store', 'Thumbs.db', 'ehthumbs.db', 'desktop.ini', '.directory'])
const READ_AT_ONCE = 64

/** Which of the changed files a savepoint holds. */
export async function buildSnapshotFilePlan(repository: string | IsolatedGit): Promise<SnapshotFilePlan> {
  const git = typeof repository === 'string' ? await isolateGit(repository) : repository
  const untracked = `--untracked-files=${git.showsUntracked ? 'all' : 'no'}`
  // With `-z` names come unquoted and end in a NUL, so odd characters survive. `--no-renames`
  // makes a moved file two entries, a deletion and a new file.
  const status = ['status', '--porcelain', '-z', untracked, '--ignore-submodules=all', '--no-renames']
  const entries = parseStatusPorcelainZ(await git.run(status, { maxOutputBytes: STATUS_MAX_STDOUT_BYTES }))
  const listed = entries.slice(0, MAX_STATUS_ENTRIES)
  const plan = await buildSnapshotFilePlanFromEntries(git.repoRoot, listed)
  // Of 10,001 entries the first 10,000 are planned and the flag is true; exactly 10,000 leave it
  // false.
  return { ...plan, statusTruncated: listed.length < entries.length }
}

export function parseStatusPorcelainZ(text: string): readonly StatusEntry[] {
  const items = text.split('\0').filter(Boolean)
  const entries: StatusEntry[] = []
  for (let at = 0; at < items.length; at++) {
    const item = items[at] ?? ''
    if (item.length < 4) continue
    const entry = { code: item.slice(0, 2), path: item.slice(3) }
    // The old path is an item of its own, so it must be consumed here or it would be read as the
    // next entry. `R  b.ts`, NUL, `a.ts` gives code `R `, path `b.ts` and oldPath `a.ts`.
    const oldPath = /^[RC]/.test(item) ? items[++at] : undefined
    entries.push(oldPath === undefined ? entry : { ...entry, oldPath })
  }
  return entries
}

export async function buildSnapshotFilePlanFromEntries(
  repoRoot: string,
  entries: readonly StatusEntry[],
  options: PlanOptions = {},
): Promise<Omit<SnapshotFilePlan, 'statusTruncated'>> {
  const includedFiles: IncludedFile[] = []
  const skippedFiles: SkippedFile[] = []
  // Holds promises, not results, so that entries judged at the same moment wait for one check of a
  // folder.
  const nested = new Map<string, Promise<boolean>>()
  // 150 entries go in rounds of 64, 64 and 22, which bounds the open file calls. Both lists keep
  // git's order.
  for (let from = 0; from < entries.length; from += READ_AT_ONCE) {
    const some = entries.slice(from, from + READ_AT_ONCE)
    for (const file of await Promise.all(some.map((entry) => classifyEntry(repoRoot, entry, options, nested)))) {
      if ('reason' in file) skippedFiles.push(file)
      else includedFiles.push(file)
    }
  }
  return { includedFiles, skippedFiles }
}

async function classifyEntry(
  repoRoot: string,
  { code, path: file, oldPath }: StatusEntry,
  { maxFileBytes = MAX_FILE_BYTES }: PlanOptions,
  nested: Map<string, Promise<boolean>>,
): Promise<IncludedFile | SkippedFile> {
  const paths = oldPath === undefined ? [file] : [file, oldPath]
  const planned = {
    path: file,
    ...(code.startsWith('R') && oldPath !== undefined && { oldPath }),
    pathsForPathspec: paths,
  }
  if (UNMERGED.has(code)) return { ...planned, reason: 'conflict' }
  // Old and new path are both tested, so a sensitive file stays out under a new name too. This
  // needs no disk access and comes before any.
  for (const one of paths) {
    if (resolveInside(repoRoot, one) === undefined) {
      return { ...planned, reason: 'scan-failed', detector: 'path-traversal' }
    }
    const name = path.posix.basename(one)
    if (OS_METADATA.has(name)) return { ...planned, reason: 'ignored-os-metadata', detector: name }
    const detector = detectSensitivePath(one)
    if (detector) return { ...planned, reason: 'sensitive-path', detector }
  }
  for (const one of paths) {
    if (await isInsideNestedGitRepo(repoRoot, one, nested)) return { ...planned, reason: 'nested-git-repo' }
  }
  try {
    const address = fileAddress(repoRoot, file)
    const stat = await fs.lstat(address)
    // What is there but no regular file, such as a link, is included without a size.
    if (!stat.isFile()) return planned
    // A file of exactly the limit still goes in; one byte more and it is skipped.
    if (stat.size > maxFileBytes) return { ...planned, reason: 'large-file', sizeBytes: stat.size }
    await fs.access(address, constants.R_OK)
    return { ...planned, sizeBytes: stat.size }
  } catch (error) {
    // A missing file is a deletion, which the savepoint must hold as well. Other errors, such as
    // no right to read, skip the file.
    return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '') ? planned : { ...planned, reason: 'scan-failed' }
  }
}

/** Whether a folder between the repository's top and this path is a repository of its own. */
export async function isInsideNestedGitRepo(
  repoRoot: string,
  file: string,
  known: Map<string, Promise<boolean>> = new Map(),
): Promise<boolean> {
  const target = resolveInside(repoRoot, file)
  if (target === undefined) return false
  const isNested = (folder: string): Promise<boolean> => {
    const answer = known.get(folder) ?? check(folder)
    known.set(folder, answer)
    return answer
  }
  const check = async (folder: string): Promise<boolean> => {
    // The climb ends at the top, whose own `.git` doesn't count. For `a/b/c.ts` it asks `a/b`,
    // then `a`, then stops.
    if (folder === repoRoot || resolveInside(repoRoot, path.relative(repoRoot, folder)) === undefined) return false
    return (await isThere(path.join(folder, '.git'))) || isNested(path.dirname(folder))
  }
  // Git ends the names of folders with a slash.
  return isNested(file.endsWith('/') ? target : path.dirname(target))
}

/** The absolute place of a path that git names; undefined when it isn't below the root. */
export function resolveInside(repoRoot: string, file: string): string | undefined {
  const target = path.resolve(repoRoot, file)
  // The separator matters: from `/work/app`, `../app-old/x` becomes `/work/app-old/x`, which
  // begins with `/work/app` but not with `/work/app/`.
  return target.startsWith(repoRoot.endsWith(path.sep) ? repoRoot : repoRoot + path.sep) ? target : undefined
}

const isThere = (file: string) =>
  fs.lstat(file).then(
    () => true,
    () => false,
  )
