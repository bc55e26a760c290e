import type { CappedDiffs, ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { byPath } from '@marnu/maker-shared/diffs/byPath'
import { diffId } from '@marnu/maker-shared/diffs/parseGitDiff'
import { MAX_BUCKET_FILES, MAX_BUCKET_LINES, MAX_LISTED_FILES, REVIEW_DIFF_IO_CONCURRENCY } from './limits'
import { mapLimited } from './mapLimited'
import { countUntrackedTextLines, type NumstatRecord, parseNumstat, readChangedBytesMap } from './measures'
import type { Repository } from './repository'
import { type Comparison, compare, type DiffOptions, type FileChange } from './repositoryChanges'

/** How much has changed in each file, by path. Files in which only white space changed are left out when that is hidden. */
export async function readDiffSummaryEntries(
  repository: Repository,
  comparison: Comparison,
  changes: readonly FileChange[],
  options: DiffOptions,
  counting?: Promise<LineCounts>,
): Promise<readonly ReviewDiffSummaryEntry[]> {
  if (!changes.length) return []
  const listed = changes.toSorted(byPath).slice(0, MAX_LISTED_FILES)
  const [counts, sizes, untracked] = await Promise.all([
    counting ?? readNumstatMap(repository, comparison, options),
    readChangedBytesMap(repository, listed),
    countUntracked(repository, listed),
  ])
  const entries: ReviewDiffSummaryEntry[] = []
  for (const change of listed) {
    const { path, status } = change
    const count = counts?.get(path)
    if (options.ignoreWhitespace && counts && status === 'modified' && !count && !change.isSubmodule) continue
    const additions = count?.additions ?? untracked.get(path) ?? 0
    const deletions = count?.deletions ?? 0
    entries.push({
      id: diffId(change.source, path, comparison.idPrefix),
      source: change.source,
      path,
      oldPath: change.oldPath,
      status,
      additions,
      deletions,
      changedLines: additions + deletions,
      changedBytes: sizes.get(path) ?? 0,
      isBinary: count?.isBinary ?? false,
      isSubmodule: change.isSubmodule,
      hasConflict: change.hasConflict,
      version: change.version,
    })
  }
  return entries
}

/** The lines of the files that git doesn't know. */
async function countUntracked(
  repository: Repository,
  changes: readonly FileChange[],
): Promise<ReadonlyMap<string, number>> {
  const untracked = changes.filter(({ isUntracked }) => isUntracked)
  const counts = await mapLimited(
    untracked,
    REVIEW_DIFF_IO_CONCURRENCY,
    async (change) => [change.path, await countUntrackedTextLines(repository, change)] as const,
  )
  return new Map(counts)
}

/** By path. Undefined when git couldn't count, for example because a file's filter program is missing. */
export type LineCounts = ReadonlyMap<string, NumstatRecord> | undefined

export async function readNumstatMap(
  repository: Repository,
  comparison: Comparison,
  options: DiffOptions,
  paths: readonly string[] = [],
): Promise<LineCounts> {
  try {
    return parseNumstat(await compare(repository, comparison, 'numstat', options, paths))
  } catch {
    return undefined
  }
}

/** The list in place of the diffs, when there are too many for one answer, or for a reason that is known already. */
export function buildCappedDiffData(
  entries: readonly ReviewDiffSummaryEntry[],
  fileCount: number,
  known?: string,
): CappedDiffs | null {
  const totalChangedLines = entries.reduce((sum, { changedLines }) => sum + changedLines, 0)
  const limit =
    entries.length > MAX_BUCKET_FILES
      ? `more than ${MAX_BUCKET_FILES} changed files`
      : totalChangedLines > MAX_BUCKET_LINES
        ? `more than ${MAX_BUCKET_LINES} changed lines`
        : null
  const reason = known ?? limit
  return reason === null ? null : { reason, stats: { fileCount, totalChangedLines }, files: entries }
}
