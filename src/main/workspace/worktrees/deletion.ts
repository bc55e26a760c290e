import { createHash } from 'node:crypto'
import path from 'node:path'
import type { WorktreeLoss } from '@marnu/maker-shared/channels'
import { gitExec, gitExecBytes } from '../git'
import { toBytes } from './archive/archivedTree'
import type { RecycleRecord } from './journal'
import {
  assertManagedLocation,
  deleteBranchAt,
  discardFolder,
  forgetInGit,
  forgetModules,
  type RemoveDeps,
  undoRemoval,
} from './remove'
import { findReproducibleFolders } from './reproducibleFolders'
import { forgetStrays, isInPlace, listStrays, setStraysAside } from './strays'
import type { ManagedWorktree } from './types'
import { hasEquivalentFileAtBase, PLAIN_LOOK, WITHOUT_LOCKS } from './unsavedWork'
import { exists, splitNames } from './worktreeFiles'
import { forgetSnapshot, unlessRefused } from './worktreeSnapshot'

const MAX_NAMED_FILES = 200

/** What goes for good with a worktree: changes that were never committed, and commits that no branch holds. */
export async function readLoss(meta: ManagedWorktree, record: RecycleRecord | undefined): Promise<WorktreeLoss> {
  const { baseRepo, path: worktree } = meta
  // With the repository went all but an archive that nobody can put anywhere.
  if (!(await exists(baseRepo))) return { files: [], fileCount: 0, commitCount: 0, hasUnlisted: true, version: 'gone' }
  const isThere = await isInPlace(meta)
  const { snapshot, archive } = record ?? {}
  const head = isThere ? await readHead(worktree) : snapshot?.head
  const names = isThere
    ? await listUncommitted(meta, head || (await makeEmptyTree(baseRepo)))
    : snapshot
      ? await listChanged(baseRepo, head || (await makeEmptyTree(baseRepo)), snapshot.filesTree)
      : []
  const unnamed = ['rev-list', '--count', head ?? '', '--not', '--branches', '--tags', '--remotes', '--']
  const commitCount = head ? Number((await gitExec(unnamed, baseRepo)).stdout) : 0
  const strays = (await listStrays(meta)).map(toBytes)
  const files = [...new Set([...names, ...strays].map((name) => name.toString()))].sort()
  const version = createHash('sha256')
    .update(JSON.stringify([head, commitCount, files]))
    .digest('base64url')
  // Submodules keep their commits with the worktree.
  const gitDir = isThere && (await gitExec(['rev-parse', '--absolute-git-dir'], worktree)).stdout.trimEnd()
  const hasUnlisted = gitDir ? await exists(path.join(gitDir, 'modules')) : archive !== undefined
  return { files: files.slice(0, MAX_NAMED_FILES), fileCount: files.length, commitCount, hasUnlisted, version }
}

/** Empty while nothing was committed on a new branch. */
const readHead = (worktree: string) =>
  gitExec(['rev-parse', '--verify', '--quiet', 'HEAD'], worktree).then(({ stdout }) => stdout.trim(), unlessRefused)

const makeEmptyTree = async (repo: string) => (await gitExec(['mktree'], repo, { input: '' })).stdout.trim()

const listChanged = (cwd: string, ...trees: readonly string[]) =>
  listNames([...PLAIN_LOOK, 'diff', '--name-only', '--no-renames', ...trees, '--'], cwd)

async function listUncommitted(meta: ManagedWorktree, head: string): Promise<readonly Buffer[]> {
  const { baseRepo, path: worktree } = meta
  const changed = await listChanged(worktree, head)
  const others = await listNames([...PLAIN_LOOK, 'ls-files', '--others', '--exclude-standard'], worktree)
  const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory']
  const again = new Set((await findReproducibleFolders(worktree)).map((name) => `${name}/`))
  const own: Buffer[] = []
  for (const name of await listNames([...PLAIN_LOOK, ...ignored], worktree)) {
    if (!again.has(name.toString('latin1')) && !(await hasEquivalentFileAtBase(worktree, baseRepo, name)))
      own.push(name)
  }
  return [...changed, ...others, ...own]
}

async function listNames([...args]: readonly string[], cwd: string): Promise<readonly Buffer[]> {
  // Behind the command, and before the paths.
  const at = args.includes('--') ? args.indexOf('--') : args.length
  args.splice(at, 0, '-z')
  return splitNames((await gitExecBytes(args, cwd, WITHOUT_LOCKS)).stdout)
}

/**
 * Removes a worktree, or what was saved of it, without any way back. The caller holds its lock and has asked the user.
 * Where a session may still return, its branch stays, from which the worktree can be made anew.
 */
export async function deleteWorktree(
  deps: RemoveDeps,
  meta: ManagedWorktree,
  { record, mayReturn }: { readonly record: RecycleRecord | undefined; readonly mayReturn: boolean },
): Promise<void> {
  const { journal, archives, registry } = deps
  const hasRepository = await exists(meta.baseRepo)
  if (hasRepository) await removeFromRepository(deps, meta, record, mayReturn)
  else await registry.delete(meta)
  // First what says that there is something to bring back.
  if (record) await journal.delete(record)
  if (record?.archive) await archives.remove(record.archive)
  if (!hasRepository) return
  await forgetSnapshot(meta)
  await forgetModules(meta)
  await forgetStrays(meta)
}

async function removeFromRepository(
  { registry, log }: RemoveDeps,
  meta: ManagedWorktree,
  record: RecycleRecord | undefined,
  mayReturn: boolean,
): Promise<void> {
  await assertManagedLocation(meta)
  await setStraysAside(meta)
  if (record?.phase === 'removing') await undoRemoval(meta)
  await discardFolder({ log }, meta)
  await forgetInGit(meta)
  if (mayReturn) {
    const { snapshot } = record ?? {}
    // Without commits of its own it went with its folder.
    const branch = ['update-ref', `refs/heads/${meta.branch}`, snapshot?.head ?? meta.startCommit, '']
    await gitExec(branch, meta.baseRepo).catch(() => undefined) // it is still there
    await registry.set(meta)
  } else {
    await deleteBranchAt(meta, meta.startCommit)
    await registry.delete(meta)
  }
}
