import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { SavepointPreview, SavepointReturn, SavepointReturnResult } from '@marnu/maker-shared/channels'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { createLogger } from '../../foundation/logger'
import { gitExec, QUIET } from '../git'
import { PLAIN_LABEL } from './changeLabels'
import { lookAtPlace, removeFile, replaceFile } from './filePlaces'
import { buildSnapshotFilePlan } from './filePlan'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { MAX_SAVEPOINT_BYTES } from './limits'
import { type ListedSnapshot, listShadowSavepoints } from './savepointRefs'
import { createShadowSavepoint } from './shadowSavepoints'
import { parseSnapshotCommit } from './trailers'
import { writeWorktreeTreeForPaths } from './worktreeTree'

const UNDO_LABEL = '回到较早的工作区之前'
const SUBMODULE = '160000'
/** Here files are written, on the disk where they belong, before they take their places. */
const UNFINISHED = '.marnu-return'

/** What it would do to the files to go back to before the turn that this message began. */
export async function previewReturn(repoRoot: string, sessionId: string, anchor: string): Promise<SavepointPreview> {
  const git = await isolateGit(repoRoot)
  const entries = await listShadowSavepoints(git, sessionId)
  const savepoint = entries.find((entry) => entry.kind === 'turn-start' && entry.anchor === anchor)
  if (!savepoint) return { kind: 'none', reason: 'missing' }
  const planned = await planReturn(git, savepoint.commit)
  if (!planned) return { kind: 'none', reason: 'too-large' }
  return { kind: 'found', turns: labelsOf(entries.slice(0, entries.indexOf(savepoint))), ...planned }
}

/** What was done since the files last went back, the newest first. */
function labelsOf(newest: readonly ListedSnapshot[]): readonly string[] {
  const back = newest.findIndex(({ kind }) => kind === 'rollback-undo')
  const turns = newest.slice(0, back < 0 ? undefined : back).filter(({ kind }) => kind === 'turn-end')
  return turns.flatMap(({ label }) => (label === PLAIN_LABEL ? [] : label))
}

/** A return that has begun to change files. */
export interface BegunReturn {
  readonly repoRoot: string
  /** The savepoint that it leads to, and the one that holds the files from before. */
  readonly commit: string
  readonly before: string
}

/**
 * Gives the files what they held. Call it in the repository's write queue. What they hold now is kept first, so there is a
 * way back. `note` hears of it before the first file changes.
 */
export async function returnToSavepoint(
  repoRoot: string,
  sessionId: string,
  { commit, seen }: Pick<SavepointReturn, 'commit' | 'seen'>,
  note: (begun: BegunReturn) => Promise<void> = async () => {},
): Promise<SavepointReturnResult> {
  const git = await isolateGit(repoRoot)
  const entries = await listShadowSavepoints(git, sessionId)
  if (!entries.some((entry) => entry.commit === commit)) return { kind: 'refused', reason: 'stale' }
  const plan = await planReturn(git, commit)
  if (plan?.seen !== seen) return { kind: 'refused', reason: plan ? 'stale' : 'too-large' }
  const meta = { kind: 'rollback-undo', rollbackTarget: commit } as const
  const before = await createShadowSavepoint(repoRoot, { sessionId, label: UNDO_LABEL, meta })
  const keptTree = before && (await git.run(['rev-parse', `${before}^{tree}`])).trim()
  if (!before || keptTree !== seen) return { kind: 'refused', reason: before ? 'stale' : 'too-large' }
  await note({ repoRoot, commit, before })
  try {
    await setFiles(git, commit, plan)
  } catch (error) {
    createLogger('savepoints').warn('files could not be given back what they held', { repoRoot, commit, before, error })
    const back = await planReturn(git, before)
    if (back) await setFiles(git, before, back)
    return { kind: 'refused', reason: 'failed' }
  }
  const after = await readTree(git)
  return { kind: 'done', undo: { commit: before, seen: after?.tree ?? '' } }
}

/** Ends a return that was cut off. Files that somebody has changed since then stay as they are. */
export async function finishReturn({ repoRoot, commit, before }: BegunReturn): Promise<void> {
  await removeUnfinished(repoRoot)
  const git = await isolateGit(repoRoot)
  const plan = await planReturn(git, commit)
  if (!plan) return
  const names = await git.run(['diff-tree', '-r', '-z', '--name-only', '--no-renames', before, plan.seen])
  const changed = new Set(names.split('\0'))
  const left = (files: readonly string[]) => files.filter((file) => !changed.has(file))
  await setFiles(git, commit, { ...plan, restored: left(plan.restored), removed: left(plan.removed) })
}

async function planReturn(git: IsolatedGit, commit: string): Promise<SavepointReturn | undefined> {
  const now = await readTree(git)
  if (!now) return undefined
  const diff = await git.run(['diff-tree', '-r', '--raw', '-z', '--no-renames', now.tree, `${commit}^{tree}`])
  const items = diff.split('\0')
  const plan = { restored: [] as string[], removed: [] as string[], staying: [] as string[] }
  for (let at = 0; at + 1 < items.length; at += 2) {
    const [oldMode = '', newMode, , , letter] = (items[at] ?? '').slice(1).split(' ')
    const file = items[at + 1] ?? ''
    const place = await lookAtPlace(git.repoRoot, file)
    // Where a file stands that no savepoint has, it would be lost.
    const isKept = !now.unprotected.has(file) && (place === 'free' || (place === 'file' && letter !== 'A'))
    if (!isKept || oldMode === SUBMODULE || newMode === SUBMODULE) plan.staying.push(file)
    else plan[letter === 'D' ? 'removed' : 'restored'].push(file)
  }
  return { commit, seen: now.tree, ...plan }
}

/** The files as a savepoint would keep them now; undefined when it would not. */
async function readTree(git: IsolatedGit) {
  const { includedFiles, skippedFiles, statusTruncated } = await buildSnapshotFilePlan(git)
  const size = includedFiles.reduce((sum, { sizeBytes = 0 }) => sum + sizeBytes, 0)
  if (statusTruncated || size > MAX_SAVEPOINT_BYTES) return undefined
  const pathsOf = (files: typeof includedFiles | typeof skippedFiles) =>
    files.flatMap(({ pathsForPathspec }) => pathsForPathspec)
  const tree = await writeWorktreeTreeForPaths(git, pathsOf(includedFiles))
  return { tree, unprotected: new Set(pathsOf(skippedFiles)) }
}

async function setFiles(git: IsolatedGit, commit: string, { restored, removed }: SavepointReturn): Promise<void> {
  for (const file of removed) await removeFile(git.repoRoot, file)
  if (restored.length === 0) return
  const changed = await listChangedThen(git, commit)
  // An index of its own: what the user has staged stays staged.
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-savepoint-'))
  try {
    const extraEnv = { GIT_INDEX_FILE: path.join(folder, 'index') }
    await git.run(['read-tree', commit], { extraEnv })
    const write = ['checkout-index', '--force', `--prefix=${UNFINISHED}/`, '-z', '--stdin']
    const inputOf = (files: readonly string[]) => bytesOfText(files.map((file) => `${file}\0`).join(''))
    // A savepoint holds changed files as they lay there. Of all others it has what git has, say the name of a large file.
    const [own, ofGit] = [restored.filter((file) => changed.has(file)), restored.filter((file) => !changed.has(file))]
    if (own.length) await git.run(write, { extraEnv, input: inputOf(own) })
    for (const file of own) await replaceFile(git.repoRoot, file, UNFINISHED)
    if (ofGit.length) await gitExec([...QUIET, ...write], git.repoRoot, { extraEnv, input: inputOf(ofGit) })
    for (const file of ofGit) await replaceFile(git.repoRoot, file, UNFINISHED)
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
    await removeUnfinished(git.repoRoot)
  }
}

const removeUnfinished = (repoRoot: string) => fs.rm(path.join(repoRoot, UNFINISHED), { recursive: true, force: true })

/** The files that were not as in the last commit when the savepoint was made. */
export async function listChangedThen(git: IsolatedGit, commit: string): Promise<ReadonlySet<string>> {
  const { baseHead } = parseSnapshotCommit(await git.run(['log', '-1', '--format=%B', commit, '--'])) ?? {}
  const base = baseHead ?? (await git.run(['mktree'], { input: '' })).trim()
  const diff = ['diff-tree', '-r', '-z', '--name-only', '--no-renames', base, commit]
  const names = await git.run(diff).catch(() => '') // git has thrown that commit away
  return new Set(names.split('\0').filter(Boolean))
}
