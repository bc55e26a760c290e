import fs from 'node:fs/promises'
import path from 'node:path'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { quoteGitPath } from '@marnu/maker-shared/diffs/gitPaths'
import { errorCode } from '../../foundation/errorCode'
import type { GitOptions } from '../git'
import { fileAddress } from '../review/repository'
import { buildSnapshotFilePlan, resolveInside, type SkippedFile } from './filePlan'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { DIFF_MAX_CHARS, DIFF_MAX_STDOUT_BYTES, MAX_SAVEPOINT_BYTES } from './limits'
import { resolveRevisions } from './savepointRefs'
import { inTemporaryFolder } from './temporaryFolder'
import { listTreeChanges } from './treeChanges'

/** The files of a repository at one moment. */
export interface KeptFiles {
  readonly tree: string
  /** Those that are not as in the last commit. */
  readonly changed: readonly string[]
  /** Changed ones that it lacks: the tree has them as they are in the last commit. */
  readonly skipped: readonly SkippedFile[]
}

/**
 * Undefined when there is too much to keep. Half of the changes would be worse than none: whoever restores them would
 * believe in the whole.
 */
export async function keepFiles(git: IsolatedGit): Promise<KeptFiles | undefined> {
  const { includedFiles, skippedFiles, statusTruncated } = await buildSnapshotFilePlan(git)
  const size = includedFiles.reduce((sum, { sizeBytes = 0 }) => sum + sizeBytes, 0)
  if (statusTruncated || size > MAX_SAVEPOINT_BYTES) return undefined
  const paths = includedFiles.flatMap(({ pathsForPathspec }) => pathsForPathspec)
  return { tree: await writeWorktreeTreeForPaths(git, paths), changed: paths, skipped: skippedFiles }
}

/** A tree that holds these paths as they are in the working tree, and all others as they are in the last commit. */
export async function writeWorktreeTreeForPaths(
  repository: string | IsolatedGit,
  paths: readonly string[],
): Promise<string> {
  const git = typeof repository === 'string' ? await isolateGit(repository) : repository
  const [head] = await resolveRevisions(git, ['HEAD^{tree}'])
  if (head && paths.length === 0) return head
  // An index of its own: the user's stays as it is.
  return inTemporaryFolder(async (folder) => {
    const extraEnv = { GIT_INDEX_FILE: path.join(folder, 'index') }
    const update = async (options: readonly string[], names: readonly string[]) => {
      if (names.length === 0) return
      await git.run(['update-index', ...options, '-z', '--stdin'], { extraEnv, input: listed(names, '\0') })
    }
    const [{ gone, there }] = await Promise.all([
      sortPaths(git.repoRoot, paths),
      git.run(['read-tree', head ?? '--empty'], { extraEnv }),
    ])
    // Gone ones first: a file may have become a folder. Below a folder that became a file, some may not be kept.
    await update(['--force-remove'], gone)
    await update(['--add', '--remove', '--replace'], there)
    const tree = (await git.run(['write-tree', '--missing-ok'], { extraEnv })).trim()
    return there.length > 0 ? withOwnBytes(git, head, tree, { extraEnv }) : tree
  })
}

/** On the way in git may change line ends and more. Whoever goes back wants what lay there. */
async function withOwnBytes(
  git: IsolatedGit,
  head: string | undefined,
  tree: string,
  options: Pick<GitOptions, 'extraEnv'>,
): Promise<string> {
  const changes = await listTreeChanges(git, head, tree)
  const files = changes.filter(({ newMode }) => newMode.startsWith('100'))
  const names = files.map(({ file }) => file)
  const ids = await hashFiles(git, names, { areStored: true })
  const others = files.flatMap(({ file, newMode, newId }) => {
    const id = ids.get(file)
    return id === undefined || id === newId ? [] : `${newMode} ${id}\t${file}`
  })
  if (others.length === 0) return tree
  await git.run(['update-index', '-z', '--index-info'], { ...options, input: listed(others, '\0') })
  return (await git.run(['write-tree', '--missing-ok'], options)).trim()
}

/** The ids of the very bytes of these files, links and folders left out. Nothing when one of them has just gone. */
export async function hashFiles(
  git: IsolatedGit,
  names: readonly string[],
  { areStored }: { readonly areStored: boolean },
): Promise<ReadonlyMap<string, string>> {
  const areRegular = await Promise.all(
    names.map((file) =>
      fs.lstat(fileAddress(git.repoRoot, file)).then(
        (stat) => stat.isFile(),
        () => false,
      ),
    ),
  )
  const files = names.filter((_, at) => areRegular[at])
  if (files.length === 0) return new Map()
  const hash = ['hash-object', ...(areStored ? ['-w'] : []), '--no-filters', '--stdin-paths']
  const ids = await git.run(hash, { input: listed(files.map(quoteGitPath), '\n') }).catch(() => '')
  const found = ids.split('\n').filter(Boolean)
  return new Map(found.length === files.length ? files.map((file, at) => [file, found[at] ?? '']) : [])
}

const listed = (names: readonly string[], end: string) => bytesOfText(names.map((name) => name + end).join(''))

async function sortPaths(repoRoot: string, paths: readonly string[]) {
  const root = await fs.realpath(repoRoot)
  const folders = new Map<string, Promise<boolean>>()
  const gone: string[] = []
  const there: string[] = []
  const isFolderInside = (file: string) => {
    const folder = path.posix.dirname(file)
    const known = folders.get(folder) ?? isRealPathInside(root, fileAddress(repoRoot, folder))
    folders.set(folder, known)
    return known
  }
  for (const file of new Set(paths)) {
    if (resolveInside(repoRoot, file) === undefined) continue
    const isThere = (await isFile(fileAddress(repoRoot, file))) && (await isFolderInside(file))
    if (isThere) there.push(file)
    else gone.push(file)
  }
  return { gone, there }
}

/** A link counts as the file that it is. */
export async function isFile(address: Buffer): Promise<boolean> {
  try {
    return !(await fs.lstat(address)).isDirectory()
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return false
    throw error
  }
}

/** False when a link leads out of the repository. */
async function isRealPathInside(root: string, folder: Buffer): Promise<boolean> {
  const real = await fs.realpath(folder).catch(() => '')
  return real === root || real.startsWith(root + path.sep)
}

export interface TreeDiff {
  readonly diffStat: string
  readonly diffText: string
}

/** What one tree or commit has that the other lacks. */
export async function collectTreeDiff(git: IsolatedGit, base: string, tree: string): Promise<TreeDiff> {
  const diff = (...options: string[]) =>
    git.run(['diff', '--ignore-cr-at-eol', ...options, base, tree, '--'], { maxOutputBytes: DIFF_MAX_STDOUT_BYTES })
  const [diffStat, text] = await Promise.all([diff('--stat'), diff()])
  const isCut = text.length > DIFF_MAX_CHARS
  return { diffStat, diffText: isCut ? `${text.slice(0, DIFF_MAX_CHARS)}\n...[diff truncated]` : text }
}
