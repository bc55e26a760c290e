import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { JoinAnswer, JoinFailure, JoinOrder } from '@marnu/maker-shared/channels'
import { enqueueGitRepoWrite, GitExecError, gitExec, WITHOUT_HOOKS } from '../../git'
import { isolateGit } from '../../savepoints/isolatedGit'
import { PLAIN_LOOK, WITHOUT_LOCKS } from '../unsavedWork'
import { isInOperation } from '../worktreeSnapshot'
import { findCheckouts } from './checkouts'

/** Nothing has changed. */
class JoinRefused extends Error {
  readonly reason: JoinFailure
  readonly files: readonly string[]

  constructor(reason: JoinFailure, files: readonly string[] = [], message = '') {
    super(message)
    this.reason = reason
    this.files = files
  }
}

/**
 * Merges a branch into the one of a folder, or puts that one on top of it. The work is done aside, on a checkout without
 * files; the folder then takes the result in one step. So it never stands in the middle of a merge, whatever ends the app.
 */
export async function joinBranches(order: JoinOrder, isAgentAtWork: (folder: string) => boolean): Promise<JoinAnswer> {
  try {
    await enqueueGitRepoWrite(order.into, () => join(order, isAgentAtWork))
    return { ok: true }
  } catch (error) {
    if (error instanceof JoinRefused) {
      return { ok: false, reason: error.reason, files: error.files, message: error.message }
    }
    if (!(error instanceof GitExecError)) throw error
    return { ok: false, reason: 'failed', files: [], message: error.stderr.trim() || error.message }
  }
}

async function join({ kind, into, from, seen }: JoinOrder, isAgentAtWork: (folder: string) => boolean): Promise<void> {
  const places = await findCheckouts(into)
  const target = places.find((place) => place.path === into)
  const source = places.find(({ branch }) => branch === from)
  if (target?.head !== seen.into || source?.head !== seen.from) throw new JoinRefused('stale')
  if (isAgentAtWork(into)) throw new JoinRefused('busy')
  if (await isInOperation(into)) throw new JoinRefused('in-progress')
  const status = [...PLAIN_LOOK, 'status', '--porcelain', '--untracked-files=no']
  // A merge leaves alone what it has nothing to do with. After a rebase nobody could tell what was staged.
  if (kind === 'rebase' && (await gitExec(status, into, WITHOUT_LOCKS)).stdout) throw new JoinRefused('changes')

  const message = `Merge branch '${from}' into ${target.branch}`
  const work =
    kind === 'merge'
      ? ['merge', '--no-edit', '--no-autostash', '-m', message, source.head]
      : ['rebase', '--no-autostash', source.head]
  const result = await workAside(into, target.head, work)
  if (result === target.head) return
  await takeResult(kind, into, target, result)
}

/** Runs git on the commit in a folder that holds no file but those that clash. Answers the commit that comes of it. */
async function workAside(repository: string, start: string, work: readonly string[]): Promise<string> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-join-'))
  const aside = path.join(folder, 'tree')
  try {
    await gitExec(['worktree', 'add', '--detach', '--no-checkout', '--', aside, start], repository)
    const git = await isolateGit(aside)
    const run = (...args: string[]) =>
      git.run(['-c', 'core.sparseCheckout=true', '-c', 'rebase.updateRefs=false', ...args])
    const notes = path.join((await run('rev-parse', '--absolute-git-dir')).trimEnd(), 'info')
    await fs.mkdir(notes, { recursive: true })
    await fs.writeFile(path.join(notes, 'sparse-checkout'), '/.no-file-at-all\n')
    await run('read-tree', '-m', '-u', 'HEAD')
    try {
      await run(...work)
    } catch (error) {
      const clashing = (await run('diff', '--name-only', '--diff-filter=U', '-z')).split('\0').filter(Boolean)
      throw clashing.length > 0 ? new JoinRefused('conflict', clashing) : error
    }
    return (await run('rev-parse', 'HEAD')).trim()
  } finally {
    await gitExec(['worktree', 'remove', '--force', '--force', '--', aside], repository).catch(() => undefined)
    await fs.rm(folder, { recursive: true, force: true })
  }
}

/**
 * Git refuses when that would overwrite what was not committed, and then changes nothing. By itself it would not mind files
 * that it ignores, such as the user's keys.
 */
async function takeResult(
  kind: JoinOrder['kind'],
  folder: string,
  { head, branch }: { readonly head: string; readonly branch: string },
  result: string,
): Promise<void> {
  const now = await gitExec(['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'], folder)
  if (now.stdout !== `${head}\nrefs/heads/${branch}\n`) throw new JoinRefused('stale')
  const step =
    kind === 'merge'
      ? ['merge', '--ff-only', '--no-autostash', '--no-overwrite-ignore', result]
      : [...WITHOUT_HOOKS, 'checkout', '--quiet', '--no-track', '--no-overwrite-ignore', '-B', branch, result]
  try {
    await gitExec(step, folder, { extraEnv: { LC_ALL: 'C' }, programs: 'ordered' })
  } catch (error) {
    if (!(error instanceof GitExecError)) throw error
    const files = Array.from(error.stderr.matchAll(/^\t(.+)$/gm), ([, file = '']) => file)
    const isUntracked = /untracked working tree file(?:s| '.+') would be overwritten|would lose untracked files/i
    if (isUntracked.test(error.stderr)) throw new JoinRefused('files-in-the-way', files)
    if (/would be overwritten|not uptodate/.test(error.stderr)) throw new JoinRefused('changes', files)
    throw error
  }
}
