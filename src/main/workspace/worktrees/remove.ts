import fs from 'node:fs/promises'
import path from 'node:path'
import { MANAGED_WORKTREE_DIR_NAMES } from '@marnu/maker-shared/managedWorktrees'
import { removeTree } from '../../foundation/removeTree'
import type { Logger } from '../../foundation/types'
import { GitExecError, gitExec, removeGlobalSafeDirectories } from '../git'
import type { Archives } from './archive'
import { listFilesInGit } from './filesInGit'
import type { RecycleJournal, RecycleRecord } from './journal'
import { findReproducibleFolders } from './reproducibleFolders'
import { physicalWorktreeKey } from './resourceLocks'
import { isInPlace, setStraysAside } from './strays'
import type { ManagedWorktree } from './types'
import { KEEP_SENTINEL } from './unsavedWork'
import { exists } from './worktreeFiles'
import type { WorktreeRegistry } from './worktreeRegistry'
import { isInOperation, takeSnapshot } from './worktreeSnapshot'

export interface RemoveDeps {
  readonly journal: RecycleJournal
  readonly archives: Archives
  readonly registry: WorktreeRegistry
  readonly log: Logger
}

/** The worktree stays for a reason that has a name. */
export class WorktreeKeptError extends Error {}

/**
 * Saves a worktree and takes it away. The caller holds its lock and has made sure that no session works in it. May be
 * interrupted at any point: called again with the stored record it goes on.
 */
export async function removeWorktree(
  deps: RemoveDeps,
  record: RecycleRecord,
  signal: AbortSignal,
): Promise<RecycleRecord> {
  const { journal, archives, registry } = deps
  const { meta } = record
  await assertManagedLocation(meta)
  await setStraysAside(meta)
  const { folder, checked } = placesAside(meta)
  let current = record
  // As long as the folder has its name, anybody may have worked there since it was saved.
  if (await exists(meta.path)) current = await save(deps, record, signal)
  else if (current.phase === 'requested') current = await journal.enter(record, 'removing', await saveNotes(meta))
  const { archive } = current
  if (await exists(meta.path)) {
    await fs.mkdir(folder, { recursive: true })
    await fs.rename(meta.path, checked)
  }
  if (await exists(checked)) {
    // Nobody finds it under its old name any more. What was written until then decides.
    if (!archive || !(await archives.isUnchanged(archive, checked))) {
      await fs.rename(checked, meta.path)
      await dropSaved(deps, current)
      throw new Error('worktree changed during archive')
    }
    await fs.rename(checked, condemned(checked))
  }
  await removeCondemned(deps, meta)
  await setModulesAside(meta)
  await forgetInGit(meta)
  // A branch without a commit of its own comes back with its worktree.
  if (current.snapshot) await deleteBranchAt(meta, meta.startCommit)
  await registry.delete(meta)
  return journal.enter(current, 'removed')
}

/** Puts a worktree back that was not deleted yet. True when it stands in its place again. */
export async function undoRemoval(meta: ManagedWorktree): Promise<boolean> {
  const { checked } = placesAside(meta)
  if (!(await exists(meta.path)) && (await exists(checked))) await fs.rename(checked, meta.path)
  return isInPlace(meta)
}

/** For a worktree that nobody wants back. */
export async function discardFolder(deps: Pick<RemoveDeps, 'log'>, meta: ManagedWorktree): Promise<void> {
  const { folder, checked } = placesAside(meta)
  await fs.mkdir(folder, { recursive: true })
  if (await exists(meta.path)) await fs.rename(meta.path, condemned(checked))
  await removeCondemned(deps, meta)
}

/**
 * Deletes what nobody needs, also what earlier tries have left. Some files may be none of the user's, such as containers
 * write them: they take up room, but keep nothing from its way.
 */
export async function removeCondemned({ log }: Pick<RemoveDeps, 'log'>, meta: ManagedWorktree): Promise<void> {
  const { folder } = placesAside(meta)
  for (const name of await fs.readdir(folder).catch(() => [])) {
    const place = path.join(folder, name)
    if (!path.extname(name)) continue
    await removeTree(place).catch((error) => log.warn('a part of a removed worktree stays', { place, error }))
  }
  await fs.rmdir(folder).catch(() => undefined) // it holds others, or was never there
}

/** Until the worktree has gone, what was saved of it is worth nothing. */
export async function dropSaved({ journal, archives }: RemoveDeps, record: RecycleRecord): Promise<RecycleRecord> {
  const { archive, snapshot: _, ...rest } = record
  const requested = await journal.enter(rest, 'requested')
  if (archive) await archives.remove(archive)
  return requested
}

/** Fails when something in a worktree keeps it in its place. */
export async function refuseKept(worktree: string): Promise<void> {
  if (await exists(path.join(worktree, KEEP_SENTINEL))) throw new WorktreeKeptError('keep-sentinel')
  if (await isInOperation(worktree)) throw new WorktreeKeptError('git-operation')
}

async function save(deps: RemoveDeps, last: RecycleRecord, signal: AbortSignal) {
  const { journal, archives } = deps
  const record = last.archive ? await dropSaved(deps, last) : last
  const worktree = record.meta.path
  await refuseKept(worktree)
  const leftOut = await findReproducibleFolders(worktree)
  const stamp = await archives.stampOf(worktree, leftOut)
  const snapshot = await takeSnapshot(record.meta)
  const inGit = await listFilesInGit(worktree)
  const archive = await archives.create(record.meta.generation, worktree, { leftOut, inGit }, signal)
  if (archive.stamp !== stamp) {
    // A file that git had when it was asked may have changed before the others were packed.
    await archives.remove(archive)
    throw new Error('worktree changed during archive')
  }
  return journal.enter(record, 'removing', { snapshot, archive })
}

/** The user has deleted the folder. What git has noted of it can still be kept. */
async function saveNotes(meta: ManagedWorktree): Promise<Pick<RecycleRecord, 'snapshot'>> {
  const { admin } = await notesOf(meta)
  try {
    return admin ? { snapshot: await takeSnapshot(meta, admin) } : {}
  } catch (error) {
    if (error instanceof GitExecError && error.exitCode !== undefined) return {} // the branch is left
    throw error
  }
}

/** Before anything is destroyed: the path lies where the app makes worktrees, and no link leads elsewhere. */
export async function assertManagedLocation({ path: worktree, baseRepo }: ManagedWorktree): Promise<void> {
  const parent = path.dirname(path.resolve(worktree))
  const isManaged = MANAGED_WORKTREE_DIR_NAMES.some((name) => parent === path.join(path.resolve(baseRepo), name))
  if (!isManaged) throw new Error('unmanaged worktree path')
  const expected = path.join(await physicalWorktreeKey(baseRepo), path.basename(parent))
  if ((await physicalWorktreeKey(parent)) !== expected) throw new Error('redirected worktree parent')
}

/** Beside the worktrees, so that moving there is one step. */
function placesAside({ path: worktree, generation }: ManagedWorktree) {
  const folder = path.join(path.dirname(worktree), '.removing')
  return { folder, checked: path.join(folder, generation) }
}

/** The ending says that the folder can go. */
const condemned = (place: string) => `${place}.${Date.now()}`

/** Submodules keep their commits where git keeps its notes on the worktree, which go with it. */
async function setModulesAside(meta: ManagedWorktree): Promise<void> {
  const { admin, modulesAside } = await notesOf(meta)
  const own = admin && path.join(admin, 'modules')
  if (own && (await exists(own)) && !(await exists(modulesAside))) {
    await fs.mkdir(path.dirname(modulesAside), { recursive: true })
    await fs.rename(own, modulesAside)
  }
}

export async function takeModulesBack(meta: ManagedWorktree, gitDir: string): Promise<void> {
  const { modulesAside } = await notesOf(meta)
  const own = path.join(gitDir, 'modules')
  if ((await exists(modulesAside)) && !(await exists(own))) await fs.rename(modulesAside, own)
}

/** For a worktree that will not come back. */
export async function forgetModules(meta: ManagedWorktree): Promise<void> {
  await removeTree((await notesOf(meta)).modulesAside)
}

async function notesOf({ baseRepo, path: worktree, generation }: ManagedWorktree) {
  const common = await gitExec(['rev-parse', '--path-format=absolute', '--git-common-dir'], baseRepo)
  const gitDir = common.stdout.trimEnd()
  return {
    admin: await findAdminFolder(gitDir, worktree),
    modulesAside: path.join(gitDir, 'marnu-modules', generation),
  }
}

/** Where git keeps its notes on a worktree, also when the folder itself is gone. */
async function findAdminFolder(gitDir: string, worktree: string): Promise<string | undefined> {
  const folder = path.join(gitDir, 'worktrees')
  const key = await physicalWorktreeKey(worktree)
  for (const name of await fs.readdir(folder).catch(() => [])) {
    const link = await fs.readFile(path.join(folder, name, 'gitdir'), 'utf8').catch(() => '')
    const linked = path.dirname(path.resolve(folder, name, link.trimEnd()))
    if (link && (await physicalWorktreeKey(linked)) === key) return path.join(folder, name)
  }
  return undefined
}

/** The branch stays. */
export async function forgetInGit({ baseRepo, path: worktree }: ManagedWorktree): Promise<void> {
  try {
    await gitExec(['worktree', 'remove', '--force', '--', worktree], baseRepo)
  } catch (error) {
    if (!(error instanceof GitExecError) || !/is not a working tree/.test(error.stderr)) throw error
  }
  // A later folder of that name may come from somebody else. One that can't be taken off now stands there for nothing.
  await removeGlobalSafeDirectories([worktree]).catch(() => undefined)
}

/** Deletes the branch while nobody has committed to it or works on it elsewhere. */
export async function deleteBranchAt({ baseRepo, branch }: ManagedWorktree, commit: string): Promise<void> {
  const places = ['for-each-ref', '--format=%(worktreepath)', `refs/heads/${branch}`]
  if ((await gitExec(places, baseRepo)).stdout.trim()) return
  try {
    await gitExec(['update-ref', '-d', `refs/heads/${branch}`, commit], baseRepo)
  } catch (error) {
    if (!(error instanceof GitExecError) || error.exitCode === undefined) throw error // it has moved on, or was never made
  }
}
