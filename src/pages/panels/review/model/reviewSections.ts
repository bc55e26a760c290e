import type {
  CappedDiffs,
  ReviewBranchDiff,
  ReviewCommitDiff,
  ReviewData,
  ReviewDiffSummaryEntry,
} from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'

export type SectionId = 'staged' | 'unstaged' | 'branch' | 'commit' | 'turns'

export interface ReviewFile {
  /** Unique among the sections. */
  readonly key: string
  readonly diff: ReviewFileDiff
  /** Only its counts are known; the diff is read when the file is opened. */
  readonly isListedOnly: boolean
}

export interface ReviewSection {
  readonly id: SectionId
  readonly files: readonly ReviewFile[]
  /** More than there are files when not all of them are listed. */
  readonly fileCount: number
  readonly additions: number
  readonly deletions: number
  readonly isCapped: boolean
}

/** What is staged and what is not. Sections without files are left out. */
export function workingSections({ diffs }: ReviewData): readonly ReviewSection[] {
  return [
    sectionOf('staged', diffs.staged, diffs.capped.staged),
    sectionOf('unstaged', diffs.unstaged, diffs.capped.unstaged),
  ].filter(({ files }) => files.length > 0)
}

export function branchSections({ diffs, capped }: ReviewBranchDiff): readonly ReviewSection[] {
  return [sectionOf('branch', diffs, capped)].filter(({ files }) => files.length > 0)
}

export function commitSections({ diffs, capped }: ReviewCommitDiff): readonly ReviewSection[] {
  return [sectionOf('commit', diffs, capped)].filter(({ files }) => files.length > 0)
}

export function turnSections(diffs: readonly ReviewFileDiff[]): readonly ReviewSection[] {
  return [sectionOf('turns', diffs, null)].filter(({ files }) => files.length > 0)
}

function sectionOf(id: SectionId, diffs: readonly ReviewFileDiff[], capped: CappedDiffs | null): ReviewSection {
  const files = capped
    ? capped.files.map((entry) => ({ key: `${id} ${entry.id}`, diff: placeholderDiff(entry), isListedOnly: true }))
    : diffs.map((diff, place) => ({
        // Several turns can change the same file.
        key: id === 'turns' ? `${id} ${place} ${diff.id}` : `${id} ${diff.id}`,
        diff,
        isListedOnly: false,
      }))
  return {
    id,
    files,
    fileCount: capped?.stats.fileCount ?? files.length,
    additions: files.reduce((sum, { diff }) => sum + diff.additions, 0),
    deletions: files.reduce((sum, { diff }) => sum + diff.deletions, 0),
    isCapped: capped !== null,
  }
}

/** Stands for a diff that has not been read. */
export function placeholderDiff(entry: ReviewDiffSummaryEntry): ReviewFileDiff {
  const { id, source, path, oldPath, status, additions, deletions, isBinary, isSubmodule, hasConflict, version } = entry
  return {
    ...{ id, source, path, oldPath, status, additions, deletions, isBinary, isSubmodule, hasConflict, version },
    kind: isBinary ? 'binary' : 'text',
    size: entry.changedBytes,
    isTooLarge: false,
    mode: { old: null, new: null },
    index: { oldOid: null, newOid: null },
    rawHeader: '',
    rawPatch: '',
    hunks: [],
    error: null,
  }
}

/** An unchanged file keeps its object, and with it everything that was worked out for it. */
export function keepKnownDiffs(
  next: readonly ReviewFileDiff[],
  previous: readonly ReviewFileDiff[],
): readonly ReviewFileDiff[] {
  if (!previous.length) return next
  const known = new Map(previous.map((diff) => [diff.id, diff]))
  return next.map((diff) => {
    const old = known.get(diff.id)
    const isSame =
      old !== undefined &&
      old.version === diff.version &&
      old.status === diff.status &&
      old.kind === diff.kind &&
      old.hasConflict === diff.hasConflict &&
      old.error === diff.error &&
      old.index.oldOid === diff.index.oldOid &&
      old.index.newOid === diff.index.newOid &&
      old.rawHeader === diff.rawHeader &&
      old.rawPatch === diff.rawPatch
    return isSame ? old : diff
  })
}
