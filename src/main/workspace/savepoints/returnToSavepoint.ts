import fs from 'node:fs/promises'
import path from 'node:path'
import type { SavepointPreview, SavepointReturn, SavepointReturnResult } from '@marnu/maker-shared/channels'
import { createLogger } from '../../foundation/logger'
import { PLAIN_LABEL } from './changeLabels'
import { listSkippedSince, lookAtPlace, removeFile, replaceFile } from './filePlaces'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { type ListedSnapshot, listShadowSavepoints } from './savepointRefs'
import { createShadowSavepoint } from './shadowSavepoints'
import { listTreeChanges, SUBMODULE_MODE, type TreeChange } from './treeChanges'
import { hashFiles, keepFiles } from './worktreeTree'
import { findFilesThen, writeFilesThen } from './writeFilesThen'

const UNDO_LABEL = '回到较早的工作区之前'
/** Here files are written, on the disk where they belong, before they take their places. */
const UNFINISHED = '.marnu-return'

/** What it would do to the files to go back to before the turn that this message began. */
export async function previewReturn(repoRoot: string, sessionId: string, anchor: string): Promise<SavepointPreview> {
  const git = await isolateGit(repoRoot)
  const entries = await listShadowSavepoints(git, sessionId)
  const savepoint = entries.find((entry) => entry.kind === 'turn-start' && entry.anchor === anchor)
  if (!savepoint) return { kind: 'none', reason: 'missing' }
  const planned = await planReturn(git, savepoint)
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
  const savepoint = entries.find((entry) => entry.commit === commit)
  if (!savepoint) return { kind: 'refused', reason: 'stale' }
  const { rollbackTarget } = savepoint
  const plan = await planReturn(git, { commit, rollbackTarget })
  if (plan?.seen !== seen) return { kind: 'refused', reason: plan ? 'stale' : 'too-large' }
  const meta = { kind: 'rollback-undo', rollbackTarget: commit } as const
  const kept = await createShadowSavepoint(repoRoot, { sessionId, label: UNDO_LABEL, meta })
  const before = kept?.commit
  if (!before || kept.tree !== seen) return { kind: 'refused', reason: before ? 'stale' : 'too-large' }
  await note({ repoRoot, commit, before })
  try {
    await setFiles(git, commit, plan)
  } catch (error) {
    createLogger('savepoints').warn('files could not be given back what they held', { repoRoot, commit, before, error })
    const back = await planReturn(git, { commit: before, rollbackTarget: commit })
    if (back) await setFiles(git, before, back)
    return { kind: 'refused', reason: 'failed' }
  }
  const after = await keepFiles(git)
  return { kind: 'done', undo: { commit: before, seen: after?.tree ?? '' } }
}

/** Ends a return that was cut off. Files that somebody has changed since then stay as they are. */
export async function finishReturn({ repoRoot, commit, before }: BegunReturn): Promise<void> {
  await removeUnfinished(repoRoot)
  const git = await isolateGit(repoRoot)
  const plan = await planReturn(git, { commit })
  if (!plan) return
  const changed = new Set((await listTreeChanges(git, before, plan.seen)).map(({ file }) => file))
  const left = (files: readonly string[]) => files.filter((file) => !changed.has(file))
  await setFiles(git, commit, { ...plan, restored: left(plan.restored), removed: left(plan.removed) })
}

async function planReturn(
  git: IsolatedGit,
  { commit, time, rollbackTarget }: Pick<ListedSnapshot, 'commit' | 'rollbackTarget'> & { readonly time?: string },
): Promise<SavepointReturn | undefined> {
  const now = await keepFiles(git)
  if (!now) return undefined
  const changes = await listTreeChanges(git, now.tree, `${commit}^{tree}`)
  const changed = changes.flatMap(({ file, letter }) => (letter === 'M' ? file : []))
  const lying = await hashFiles(git, changed, { areStored: false })
  const skipped = new Set(now.skipped.flatMap(({ pathsForPathspec }) => pathsForPathspec))
  const [restored, removed, staying] = [new Set<string>(), new Set<string>(), new Set<string>()]
  // What goes first is in nobody's way.
  for (const change of [...changes.filter(isRemoval), ...changes.filter((one) => !isRemoval(one))]) {
    const { file, oldMode, newMode, newId, letter } = change
    // Git may have it with other line ends than the ones that lie there.
    if (oldMode === newMode && lying.get(file) === newId) continue
    const place = await lookAtPlace(git.repoRoot, file, removed)
    // Where a file stands that no savepoint has, it would be lost.
    const isKept = !skipped.has(file) && (place === 'free' || (place === 'file' && letter !== 'A'))
    if (!isKept || oldMode === SUBMODULE_MODE || newMode === SUBMODULE_MODE) staying.add(file)
    else (isRemoval(change) ? removed : restored).add(file)
  }
  // No savepoint keeps keys that have changed. But those that went when the files went back lay there as in their commit.
  const gone = rollbackTarget && skipped.size ? await listTreeChanges(git, rollbackTarget, commit) : []
  for (const { file, letter } of gone) {
    const isGone = letter === 'A' && skipped.has(file) && (await lookAtPlace(git.repoRoot, file, removed)) === 'free'
    if (isGone) restored.add(file)
  }
  if (time !== undefined) {
    const since = await listSkippedSince(git.repoRoot, now.skipped, Date.parse(time))
    for (const { path: file } of since) staying.add(file)
  }
  return { commit, seen: now.tree, restored: [...restored], removed: [...removed], staying: [...staying] }
}

const isRemoval = ({ letter }: TreeChange) => letter === 'D'

async function setFiles(git: IsolatedGit, commit: string, { restored, removed }: SavepointReturn): Promise<void> {
  for (const file of removed) await removeFile(git.repoRoot, file)
  const folder = path.join(git.repoRoot, UNFINISHED)
  const onWritten = async (files: readonly string[]) => {
    for (const file of files) await replaceFile(git.repoRoot, file, UNFINISHED)
  }
  try {
    const then = await findFilesThen(git, commit)
    await writeFilesThen(git, then, { files: restored, folder, mayRunFilters: true, onWritten })
  } finally {
    await removeUnfinished(git.repoRoot)
  }
}

const removeUnfinished = (repoRoot: string) => fs.rm(path.join(repoRoot, UNFINISHED), { recursive: true, force: true })
