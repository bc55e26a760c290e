import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { joinBytes } from '@marnu/host-files/bytePaths'
import { removeFileAndFolders } from '@marnu/host-files/emptyFolders'
import { gitExec, gitExecBytes } from '../git'
import { toBytes } from './archive/archivedTree'
import type { HandOver, ManagedWorktree } from './types'
import { PLAIN_LOOK } from './unsavedWork'
import { exists, splitByteNames } from './worktreeFiles'
import { unlessRefused } from './worktreeSnapshot'

/**
 * Brings the main folder back to its branch, wherever the hand-over ended, and gives the worktree its own again. Files
 * that are neither as they were nor as the hand-over wrote them are the user's, and stay.
 */
export async function undoHandOver({ path: worktree, baseRepo }: ManagedWorktree, handOver: HandOver): Promise<void> {
  const { baseRef, baseHead, headRef, head, commit, added } = handOver
  const run = async (cwd: string, ...args: string[]) => (await gitExec([...PLAIN_LOOK, ...args], cwd)).stdout.trimEnd()
  const headOf = (folder: string) => run(folder, 'symbolic-ref', '--quiet', 'HEAD').catch(unlessRefused)
  if (await isAsLeft(baseRepo, handOver)) {
    const written = await listWritten(baseRepo, baseHead, commit)
    await run(
      baseRepo,
      ...(baseRef ? ['symbolic-ref', 'HEAD', baseRef] : ['update-ref', '--no-deref', 'HEAD', baseHead]),
    )
    await run(baseRepo, 'read-tree', baseHead)
    for (const file of written) await removeFileAndFolders(baseRepo, toBytes(file))
    for (const file of added)
      if (await isCopy(worktree, baseRepo, file)) await removeFileAndFolders(baseRepo, toBytes(file))
    await writeMissing(baseRepo, await listChangedFiles(baseRepo, commit, baseHead, '--diff-filter=d'))
    await run(baseRepo, 'update-index', '-q', '--refresh').catch(() => undefined) // it only says that there are changes
  }
  if (!(await exists(worktree)) || (await headOf(worktree)) || (await headOf(baseRepo)) === headRef) return
  const tips = await Promise.all([run(worktree, 'rev-parse', 'HEAD'), run(baseRepo, 'rev-parse', headRef)])
  if (tips.every((tip) => tip === head)) await run(worktree, 'symbolic-ref', 'HEAD', headRef)
}

/** The names of files that differ between two commits; bytes, one character each. */
export async function listChangedFiles(
  repo: string,
  from: string,
  to: string,
  ...options: string[]
): Promise<string[]> {
  const diff = ['diff-tree', '-r', '-z', '--no-renames', '--name-only', ...options, from, to]
  return splitByteNames((await gitExecBytes(diff, repo)).stdout)
}

/** False when the user has gone on there by himself since: he has committed, staged or checked out something. */
async function isAsLeft(baseRepo: string, { baseHead, head, commit, stagedTree }: HandOver): Promise<boolean> {
  const ask = async (...args: string[]) => (await gitExec([...PLAIN_LOOK, ...args], baseRepo)).stdout.trim()
  const trees = await ask('rev-parse', `${baseHead}^{tree}`, `${commit}^{tree}`)
  return (
    [baseHead, head, commit].includes(await ask('rev-parse', 'HEAD')) &&
    [...trees.split('\n'), stagedTree].includes(await ask('write-tree').catch(unlessRefused))
  )
}

/** The changed files that lie there as the hand-over wrote them. */
async function listWritten(baseRepo: string, baseHead: string, commit: string): Promise<string[]> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-worktree-index-'))
  try {
    const options = { extraEnv: { GIT_INDEX_FILE: path.join(folder, 'index') } }
    const run = (...args: string[]) => gitExecBytes([...PLAIN_LOOK, ...args], baseRepo, options)
    await run('read-tree', commit)
    await run('update-index', '-q', '--refresh').catch(() => undefined) // it only says that there are changes
    const isOther = new Set(splitByteNames((await run('diff-files', '-z', '--name-only')).stdout))
    const changed = await listChangedFiles(baseRepo, baseHead, commit, '--diff-filter=d')
    return changed.filter((file) => !isOther.has(file))
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
  }
}

async function writeMissing(baseRepo: string, files: readonly string[]): Promise<void> {
  const missing: Buffer[] = []
  for (const file of files) if (!(await exists(joinBytes(baseRepo, toBytes(file))))) missing.push(toBytes(`${file}\0`))
  if (missing.length) await gitExec(['checkout-index', '-z', '--stdin'], baseRepo, { input: Buffer.concat(missing) })
}

/** Whether the file is the one of the worktree, or the beginning of it: the copy may have been cut short. */
async function isCopy(worktree: string, baseRepo: string, file: string): Promise<boolean> {
  const [source, copy] = [worktree, baseRepo].map((folder) => joinBytes(folder, toBytes(file)))
  const read = async (place: Buffer | undefined) =>
    place && ((await fs.lstat(place)).isSymbolicLink() ? fs.readlink(place, 'buffer') : fs.readFile(place))
  const [whole, part] = await Promise.all([read(source), read(copy)]).catch(() => [])
  return Boolean(whole && part && whole.subarray(0, part.length).equals(part))
}
