/*
 * Builds the diffs that are shown for a comparison, for all its files together or for a single
 * one. The line counts and sizes are read first, because they decide whether the diffs are sent at
 * all and which files are worth a patch. Files of kind text then get their patches from one common
 * run of git, or from a run of their own when that failed or git doesn't track them. All others
 * get a diff without hunks that says why. Limits are checked again on the patch itself, since the
 * counts can't tell how long its lines are.
 */
import type { CappedDiffs, ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { byPath } from '@marnu/maker-shared/diffs/byPath'
import type { DiffKind, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { diffId, parseGitDiff, splitGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { buildCappedDiffData, type LineCounts, readDiffSummaryEntries, readNumstatMap } from './changeSummaries'
import {
  LARGE_TEXT_THRESHOLD_BYTES,
  MAX_BUCKET_PATCH_LINES,
  MAX_FILE_LINES,
  MAX_PATCH_BYTES,
  MAX_PATCH_LINE_BYTES,
  REVIEW_DIFF_IO_CONCURRENCY,
  TOO_LARGE_THRESHOLD_BYTES,
} from './limits'
import { mapLimited } from './mapLimited'
import { bulkMergeBinaryPaths } from './measures'
import type { Repository } from './repository'
import { type Comparison, compare, type DiffOptions, type FileChange } from './repositoryChanges'
import { GitRunError, gitErrorText } from './runGit'
import { readUntrackedPatch } from './untracked'

/**
 * Either capped is null and diffs holds the files, or capped holds the list and diffs is empty.
 */
export interface DiffBucket {
  readonly diffs: readonly ReviewFileDiff[]
  readonly capped: CappedDiffs | null
}

/** The diffs of all files of a comparison, or only their list when they are too many for one answer. */
export async function readDiffBucket(
  repository: Repository,
  comparison: Comparison,
  changes: readonly FileChange[],
  options: DiffOptions,
  counting?: Promise<LineCounts>,
): Promise<DiffBucket> {
  const entries = await readDiffSummaryEntries(repository, comparison, changes, options, counting)
  const capped = buildCappedDiffData(entries, changes.length)
  if (capped) return { diffs: [], capped }
  const files = await classify(repository, comparison, changes, entries)
  const shown = files.filter(({ kind }) => kind === 'text').map(({ change }) => change)
  // Paths are passed to git only when some file is not shown as text. Otherwise git runs over the
  // whole comparison, and patches for files that were left out of the list are simply never looked
  // up.
  const patches = await readPatches(repository, comparison, shown, options, shown.length < files.length)
  if (patches === 'too-long') {
    // A reason given here takes precedence over the limits, which were not exceeded, so the result
    // can't be null.
    return { diffs: [], capped: buildCappedDiffData(entries, changes.length, 'too much text for one answer') }
  }
  const diffs = await mapLimited(files, REVIEW_DIFF_IO_CONCURRENCY, async (file) => {
    if (file.kind !== 'text') return emptyDiff(file)
    // Untracked files are not part of the common run, so they are read singly even when it
    // succeeded.
    if (!patches || file.change.isUntracked) return readFileDiff(repository, comparison, file, options)
    return patches.get(file.change.path)?.(file) ?? emptyDiff(file)
  })
  return { diffs: diffs.toSorted(byPath), capped: null }
}

/** The diff of one file, however many others have changed. */
export async function readCappedFileDiff(
  repository: Repository,
  comparison: Comparison,
  change: FileChange,
  options: DiffOptions,
): Promise<ReviewFileDiff> {
  // Counts only this file, under both of its names if it was renamed, instead of the whole
  // comparison.
  const counting = readNumstatMap(repository, comparison, options, pathsOf(change))
  const entries = await readDiffSummaryEntries(repository, comparison, [change], options, counting)
  const [file] = await classify(repository, comparison, [change], entries)
  // Only white space has changed, which is hidden.
  if (!file) return emptyDiff({ change, comparison, kind: 'text', size: change.size })
  return file.kind === 'text' ? readFileDiff(repository, comparison, file, options) : emptyDiff(file)
}

/**
 * An error set here replaces the standard text for the kind.
 */
interface ClassifiedFile {
  readonly change: FileChange
  readonly comparison: Comparison
  readonly kind: DiffKind
  readonly size: number | null
  readonly error?: string
}

async function classify(
  repository: Repository,
  comparison: Comparison,
  changes: readonly FileChange[],
  entries: readonly ReviewDiffSummaryEntry[],
): Promise<readonly ClassifiedFile[]> {
  const byName = new Map(entries.map((entry) => [entry.path, entry]))
  const merged = await bulkMergeBinaryPaths(repository, [...byName.keys()])
  // Changes without an entry drop out, such as those with only hidden white space. The first
  // matching kind wins: a binary file above the size limit is too-large, not binary, and a
  // submodule is never measured.
  return changes.flatMap((change) => {
    const entry = byName.get(change.path)
    if (!entry) return []
    const size = entry.changedBytes
    const reason = singleFileTooLargeReason(entry.changedLines)
    const kind: DiffKind = change.isSubmodule
      ? 'submodule'
      : size > TOO_LARGE_THRESHOLD_BYTES || reason
        ? 'too-large'
        : merged.has(change.path) || entry.isBinary
          ? 'binary'
          : size > LARGE_TEXT_THRESHOLD_BYTES
            ? 'large-text'
            : 'text'
    return { change, comparison, kind, size, ...(reason && { error: tooLargeText(reason) }) }
  })
}

/**
 * The patch is parsed once, and what is known of the file is added when its diff is asked for.
 */
type MakeDiff = (file: ClassifiedFile) => ReviewFileDiff

/** One run of git for all files. Undefined when it failed: then each file is tried alone, and only the bad one is missing. */
async function readPatches(
  repository: Repository,
  comparison: Comparison,
  changes: readonly FileChange[],
  options: DiffOptions,
  isSelection: boolean,
): Promise<ReadonlyMap<string, MakeDiff> | 'too-long' | undefined> {
  const tracked = changes.filter(({ isUntracked }) => !isUntracked)
  if (!tracked.length) return new Map()
  let output: string
  try {
    const paths = isSelection ? tracked.flatMap(pathsOf) : []
    output = await compare(repository, comparison, 'patch', options, paths, MAX_PATCH_BYTES)
  } catch (error) {
    // Too much output ends the whole bucket, while any other failure sends the caller to read file
    // by file.
    return wroteTooMuch(error) ? 'too-long' : undefined
  }
  if (countLines(output) > MAX_BUCKET_PATCH_LINES) return 'too-long'
  const found = new Map<string, MakeDiff>()
  for (const block of splitGitDiffs(output)) {
    const diff = parseGitDiff(block, { source: comparison.source })
    found.set(diff.path, (file) => finishDiff(diff, file))
  }
  return found
}

async function readFileDiff(
  repository: Repository,
  comparison: Comparison,
  file: ClassifiedFile,
  options: DiffOptions,
): Promise<ReviewFileDiff> {
  const { change } = file
  try {
    const output = change.isUntracked
      ? await readUntrackedPatch(repository, change.path, MAX_PATCH_BYTES + 1)
      : await compare(repository, comparison, 'patch', options, pathsOf(change), MAX_PATCH_BYTES)
    if (output === null) return emptyDiff({ ...file, kind: 'binary' })
    if (output.length > MAX_PATCH_BYTES) return tooLargeDiff(file, PATCH_BYTES_REASON)
    const diffs = splitGitDiffs(output).map((block) => parseGitDiff(block, { source: comparison.source }))
    // A run over the old and the new path can return more than one patch; only the one under the
    // current path belongs to this file.
    const diff = diffs.find(({ path }) => path === change.path)
    return diff ? finishDiff(diff, file) : emptyDiff(file)
  } catch (error) {
    if (wroteTooMuch(error)) return tooLargeDiff(file, PATCH_BYTES_REASON)
    return emptyDiff({ ...file, kind: 'unrenderable', error: gitErrorText(error) })
  }
}

const PATCH_BYTES_REASON = `more than ${MAX_PATCH_BYTES} bytes have changed`

/** Puts what is known of the file to what its patch says. */
function finishDiff(diff: ReviewFileDiff, file: ClassifiedFile): ReviewFileDiff {
  // The additions, deletions, hunks, mode and index come from the patch. The id, names, status and
  // version come from the change, so that they agree with those of a diff without a patch.
  const reason = singleFileTooLargeReason(diff.additions + diff.deletions, diff.rawPatch)
  if (reason) return tooLargeDiff(file, reason)
  const { id, path, oldPath, status, isSubmodule, hasConflict, version, size } = emptyDiff(file)
  return { ...diff, id, path, oldPath, status, isSubmodule, hasConflict, version, size }
}

function singleFileTooLargeReason(changedLines: number, patch = ''): string | null {
  if (changedLines > MAX_FILE_LINES) return `more than ${MAX_FILE_LINES} changed lines`
  // A patch no longer than the limit can't contain a longer line, so the scan is skipped for it.
  // Without a patch only the number of lines is judged.
  if (patch.length > MAX_PATCH_LINE_BYTES && maxPatchLineLength(patch) > MAX_PATCH_LINE_BYTES) {
    return `a line of more than ${MAX_PATCH_LINE_BYTES} bytes`
  }
  return null
}

/**
 * Lengths include the line feed: "+abc\n-d" gives 5 and then 2, so the answer is 5. An empty patch
 * gives 0.
 */
function maxPatchLineLength(patch: string): number {
  let longest = 0
  for (let from = 0; from < patch.length; ) {
    const end = patch.indexOf('\n', from)
    const next = end < 0 ? patch.length : end + 1
    longest = Math.max(longest, next - from)
    from = next
  }
  return longest
}

function tooLargeDiff(file: ClassifiedFile, reason: string): ReviewFileDiff {
  return emptyDiff({ ...file, kind: 'too-large', error: tooLargeText(reason) })
}

function tooLargeText(reason: string): string {
  return `File is too large to render (${reason})`
}

const REASONS: Readonly<Partial<Record<DiffKind, string>>> = {
  submodule: 'Submodule diff is not rendered in M1',
  'too-large': 'File is too large to render',
  binary: 'Binary file',
  'large-text': 'Large text diff is not rendered automatically in M1',
}

/**
 * The standard text applies only when no error was passed. Kind text has none, so its error
 * becomes null.
 */
function emptyDiff({ change, comparison, kind, size, error = REASONS[kind] }: ClassifiedFile): ReviewFileDiff {
  return {
    id: diffId(change.source, change.path, comparison.idPrefix),
    source: change.source,
    path: change.path,
    oldPath: change.oldPath,
    status: change.status,
    kind,
    size,
    additions: 0,
    deletions: 0,
    isBinary: kind === 'binary',
    isSubmodule: change.isSubmodule,
    isTooLarge: kind === 'too-large',
    hasConflict: change.hasConflict,
    mode: { old: null, new: null },
    // Pictures are found by them.
    index: { oldOid: known(change.oldOid), newOid: known(change.newOid) },
    rawHeader: '',
    rawPatch: '',
    hunks: [],
    error: error ?? null,
    version: change.version,
  }
}

function known(oid: string | null): string | null {
  // Git writes zeros where a side has no stored object. So "0000000", an empty id and anything but
  // lowercase hex digits become null, while "0a1b2c3" stays.
  return oid && !/^0*$/.test(oid) && /^[0-9a-f]+$/.test(oid) ? oid : null
}

/** The run was stopped: git wrote more than it may, or for too long. */
function wroteTooMuch(error: unknown): boolean {
  // A run that was stopped before it wrote anything counts as an ordinary failure.
  return error instanceof GitRunError && error.exitCode === null && error.stdout.length > 0
}

/**
 * Git needs both names to see a rename; with the new one alone the file would look added.
 */
function pathsOf({ path, oldPath }: FileChange): readonly string[] {
  return oldPath === null ? [path] : [oldPath, path]
}

/**
 * Counts line feeds, so a last line without one is left out: "a\nb" gives 1.
 */
function countLines(text: string): number {
  let lines = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines++
  return lines
}
