/*
 * Takes the changes of a recorded turn out of the working folder, or puts them back, depending on
 * the state asked for. The record's paths are checked first, then each diff becomes a plan with
 * the bytes before and after, and only when all files fit does the plan go to the swaps, which do
 * the writing. What doesn't fit, or changes while the swap runs, ends in an error whose code tells
 * the kind of refusal.
 */
import path from 'node:path'
import type { TurnChangeRefusal, WorkspaceState } from '@marnu/maker-shared/channels'
import { bytesOfText, textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { diffsOf, isReversiblePatch, type TurnChangeSetRecord } from './changeSetRecords'
import { ChangedMeanwhileError, type FileSwaps, type PlannedFile, readIfPresent } from './fileSwap'
import { mergeHunks } from './mergeHunks'
import { isRealTargetInsideWorkspace, isSafeRelativePath, realTargetOf, relativeWithin } from './workspacePaths'

export class TurnChangeSetActionError extends Error {
  readonly code: TurnChangeRefusal
  /** Those that somebody has changed since. */
  readonly files: readonly string[]

  constructor(
    code: TurnChangeRefusal,
    message: string,
    { files = [], cause }: { files?: string[]; cause?: unknown } = {},
  ) {
    super(message, { cause })
    this.code = code
    this.files = files
  }
}

/** Takes the changes of a turn out of the files, or brings them back. Fails without having changed anything. */
export async function applyRecordedPatch(
  record: TurnChangeSetRecord,
  workspaceState: WorkspaceState,
  swaps: FileSwaps,
): Promise<void> {
  const diffs = validatePatchTargets(record)
  const isReversed = workspaceState === 'reverted'
  const root = realTargetOf(record.cwd) ?? record.cwd
  // Conflicts are gathered over all files, so that the error names each one and not just the
  // first.
  const conflicts: string[] = []
  const planned: PlannedFile[] = []
  for (const diff of diffs) {
    const change = await planFile(root, diff, isReversed)
    if (change) planned.push(...change)
    else conflicts.push(diff.path)
  }
  if (conflicts.length > 0) throw conflict(conflicts)
  try {
    await swaps.run({ sessionId: record.sessionId, changeSetId: record.id, workspaceState, root }, planned)
  } catch (cause) {
    // A file can still change between the reading in `planFile` and the swap. That counts as the
    // same conflict as one found while planning.
    if (cause instanceof ChangedMeanwhileError) throw conflict([relativeWithin(root, cause.file) ?? cause.file])
    throw new TurnChangeSetActionError('apply-failed', 'The recorded patch could not be applied.', { cause })
  }
}

const conflict = (files: string[]) =>
  new TurnChangeSetActionError('conflict', 'The workspace changed before the patch could be applied.', { files })

function validatePatchTargets(record: TurnChangeSetRecord): readonly ReviewFileDiff[] {
  const refuse = (message: string) => new TurnChangeSetActionError('unsupported', message)
  const diffs = diffsOf(record)
  if (diffs.length !== record.files.length || !isReversiblePatch(record)) {
    throw refuse('The recorded patch is incomplete.')
  }
  const claimed = new Set<string>()
  for (const { path: file, oldPath } of diffs) {
    // The set folds an absent or equal old path into one name. Otherwise a plain edit would claim
    // its path twice and be refused as overlapping.
    for (const name of new Set([file, oldPath ?? file])) {
      const target = path.resolve(record.cwd, name)
      if (!isSafeRelativePath(name) || !isRealTargetInsideWorkspace(record.cwd, target)) {
        throw refuse('The recorded patch contains an unsafe path.')
      }
      const key = process.platform === 'win32' ? target.toLocaleLowerCase('en-US') : target
      if (claimed.has(key)) throw refuse('The recorded patch contains overlapping paths.')
      claimed.add(key)
    }
  }
  return diffs
}

/** What becomes of one file; null when the change doesn't fit what is there now. */
async function planFile(root: string, diff: ReviewFileDiff, isReversed: boolean): Promise<PlannedFile[] | null> {
  const { status, path: file, oldPath, hunks } = diff
  const at = (name: string) => realTargetOf(path.resolve(root, name)) ?? path.resolve(root, name)
  // For a rename from a.ts to b.ts that is taken back, `from` is b.ts and `to` is a.ts.
  const [from, to] = isReversed ? [file, oldPath ?? file] : [oldPath ?? file, file]
  const isCreated = status === (isReversed ? 'deleted' : 'added')
  const isRemoved = status === (isReversed ? 'added' : 'deleted')
  const before = await readIfPresent(at(from))
  // The source has to be missing exactly when this step creates it. A new file never overwrites
  // one that is there.
  if ((before === null) !== isCreated) return null
  const text = mergeHunks(textOfBytes(before ?? new Uint8Array()), hunks, isReversed)
  // A file is only removed when nothing is left of it without the turn's lines. Text that somebody
  // has added since makes it a conflict.
  if (text === null || (isRemoved && text !== '')) return null
  const after = isRemoved ? null : bytesOfText(text)
  if (from === to) return [{ path: at(to), before, after }]
  // The other name of a rename has to be free, or its present content would be lost.
  if ((await readIfPresent(at(to))) !== null) return null
  return [
    { path: at(to), before: null, after },
    { path: at(from), before, after: null },
  ]
}
