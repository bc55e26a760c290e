import fs from 'node:fs/promises'
import path from 'node:path'
import { removeTree } from '../../foundation/removeTree'
import { gitExec } from '../git'
import { isolatedGitExec } from '../savepoints/isolatedGit'
import { makeManagedFolder } from './create'
import type { RecycleRecord } from './journal'
import {
  assertManagedLocation,
  dropSaved,
  forgetInGit,
  type RemoveDeps,
  removeWorktree,
  takeModulesBack,
  undoRemoval,
} from './remove'
import { resolveCommit } from './repositories'
import { bringStraysBack, setStraysAside } from './strays'
import type { ManagedWorktree } from './types'
import { copyLocalFiles, exists } from './worktreeFiles'
import { managedBranch } from './worktreeNames'
import type { WorktreeSnapshot } from './worktreeSnapshot'

/**
 * Brings a worktree back to its place with all that was in it. The caller holds its lock. May be interrupted at any point:
 * the next call, with the stored record, begins anew or only finishes.
 */
export async function restoreWorktree(deps: RemoveDeps, record: RecycleRecord): Promise<ManagedWorktree> {
  const { journal, registry, log } = deps
  const { meta } = record
  await assertManagedLocation(meta)
  let current = record
  if (current.phase === 'requested' || current.phase === 'restored') return meta
  await setStraysAside(meta)
  if (current.phase === 'removing') {
    if (await undoRemoval(meta)) {
      await bringStraysBack(meta, log)
      await dropSaved(deps, current).then((requested) => journal.delete(requested))
      return meta
    }
    current = await removeWorktree(deps, current, new AbortController().signal)
  }
  const wasInterrupted = current.phase === 'restoring'
  if (!wasInterrupted) {
    if (await exists(meta.path)) throw new Error(`another folder stands in the place of the worktree: ${meta.path}`)
    current = await journal.enter(current, 'restoring')
  }
  // It gets its name last: what has it is complete.
  if (!(await exists(meta.path))) await rebuild(deps, current)
  await gitExec(['worktree', 'repair', '--', meta.path], meta.baseRepo)
  // Git looks at every file once, or each later command would.
  await gitExec(['update-index', '-q', '--refresh'], meta.path).catch(() => undefined)
  const branch = (await gitExec(['branch', '--show-current'], meta.path)).stdout.trim()
  await bringStraysBack(meta, log)
  const restored = { ...meta, branch: branch || meta.branch }
  await registry.set(restored)
  await journal.enter(current, 'restored')
  return restored
}

async function rebuild({ archives, log }: RemoveDeps, { meta, snapshot, archive }: RecycleRecord): Promise<void> {
  const { baseRepo, name } = meta
  const place = path.join(await makeManagedFolder(baseRepo), '.restoring', name)
  await removeTree(place)
  await forgetInGit({ ...meta, path: place })
  await fs.mkdir(path.dirname(place), { recursive: true })
  const run = async (...args: string[]) => (await gitExec(args, place)).stdout.trimEnd()

  const { options, start, unborn } = await chooseHead(meta, snapshot)
  await gitExec(['worktree', 'add', '--no-checkout', ...options, '--', place, start], baseRepo)
  if (unborn) await run('symbolic-ref', 'HEAD', unborn)
  await run('read-tree', snapshot?.filesTree ?? 'HEAD')
  const writeFiles = ['checkout-index', '--all', '--force']
  if (archive) {
    // It has every file that passes a filter, as it was. So nothing is fetched from a server that may not answer.
    await isolatedGitExec(writeFiles, place)
    await archives.extract(archive, place)
  } else await gitExec(writeFiles, place, { programs: 'allowed' })
  if (snapshot) await run('read-tree', snapshot.stagedTree)
  else await copyLocalFiles(baseRepo, place, { log })
  await takeModulesBack(meta, await run('rev-parse', '--absolute-git-dir'))
  await fs.rename(place, meta.path)
  await fs.rmdir(path.dirname(place)).catch(() => undefined) // another one is on its way
}

/**
 * The branch as it was, where it still is. One that has moved on, or is checked out elsewhere, stays as it is; then the
 * worktree gets a new one.
 */
async function chooseHead(
  { baseRepo, branch, name }: ManagedWorktree,
  snapshot: WorktreeSnapshot | undefined,
): Promise<{ readonly options: readonly string[]; readonly start: string; readonly unborn?: string }> {
  if (snapshot?.headRef === null) return { options: ['--detach'], start: snapshot.head ?? snapshot.commit }
  const wanted = snapshot?.headRef.replace(/^refs\/heads\//, '') ?? branch
  const tip = await findBranch(baseRepo, wanted)
  if (snapshot && !snapshot.head && !tip) {
    return { options: ['--detach'], start: snapshot.commit, unborn: `refs/heads/${wanted}` }
  }
  const start = snapshot?.head ?? tip?.commit ?? (await resolveCommit(baseRepo, `origin/${wanted}`))
  if (!start) throw new Error(`neither the folder nor the branch ${wanted} is there any more`)
  if (!tip) return { options: ['--no-track', '-b', wanted], start }
  if (tip.commit === start && !tip.isCheckedOut) return { options: [], start: wanted }
  for (let number = 2; ; number++) {
    const free = managedBranch(`${name}-${number}`)
    if (!(await findBranch(baseRepo, free))) return { options: ['--no-track', '-b', free], start }
  }
}

async function findBranch(baseRepo: string, branch: string) {
  const format = '--format=%(objectname)%00%(worktreepath)%00%(refname)'
  const refs = (await gitExec(['for-each-ref', format, `refs/heads/${branch}`], baseRepo)).stdout.split('\n')
  const [commit, worktree] =
    refs.map((line) => line.split('\0')).find(([, , ref]) => ref === `refs/heads/${branch}`) ?? []
  return commit ? { commit, isCheckedOut: Boolean(worktree) } : undefined
}
