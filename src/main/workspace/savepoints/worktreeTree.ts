import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { errorCode } from '../../foundation/errorCode'
import { fileAddress } from '../review/repository'
import { resolveInside } from './filePlan'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { DIFF_MAX_CHARS, DIFF_MAX_STDOUT_BYTES } from './limits'
import { resolveRevisions } from './savepointRefs'

/** A tree that holds these paths as they are in the working tree, and all others as they are in the last commit. */
export async function writeWorktreeTreeForPaths(
  repository: string | IsolatedGit,
  paths: readonly string[],
): Promise<string> {
  const git = typeof repository === 'string' ? await isolateGit(repository) : repository
  const [head] = await resolveRevisions(git, ['HEAD^{tree}'])
  if (head && paths.length === 0) return head
  // An index of its own: the user's stays as it is.
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-savepoint-'))
  try {
    const extraEnv = { GIT_INDEX_FILE: path.join(folder, 'index') }
    const update = async (options: readonly string[], names: readonly string[]) => {
      if (names.length === 0) return
      const input = bytesOfText(names.map((name) => `${name}\0`).join(''))
      await git.run(['update-index', ...options, '-z', '--stdin'], { extraEnv, input })
    }
    const [{ gone, there }] = await Promise.all([
      sortPaths(git.repoRoot, paths),
      git.run(['read-tree', head ?? '--empty'], { extraEnv }),
    ])
    // Gone ones first: a file may have become a folder.
    await update(['--force-remove'], gone)
    await update(['--add', '--remove'], there)
    return (await git.run(['write-tree', '--missing-ok'], { extraEnv })).trim()
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
  }
}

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
export async function collectTreeDiff(git: IsolatedGit, base: string | undefined, tree: string): Promise<TreeDiff> {
  const diff = (...options: string[]) =>
    git.run(['diff', ...options, ...(base ? [base] : []), tree, '--'], { maxOutputBytes: DIFF_MAX_STDOUT_BYTES })
  const [diffStat, text] = await Promise.all([diff('--stat'), diff()])
  const isCut = text.length > DIFF_MAX_CHARS
  return { diffStat, diffText: isCut ? `${text.slice(0, DIFF_MAX_CHARS)}\n...[diff truncated]` : text }
}
