/*
 * Answers what can be asked about a repository's changes: all that is uncommitted, one file, one
 * commit, a branch against its base, and a branch's commits. Readers that take a scope open its
 * repository first and give an empty answer when there is none. Uncommitted changes come from
 * `readStatus`, whose scope replaces the one passed in; commits and branches are turned into a
 * `Comparison` of two trees, whose changed files are then listed. The changes and their comparison
 * go together to the diff readers, as the same comparison must produce both. Nothing is kept
 * between calls.
 */
import type {
  FileDiffRequest,
  ReviewBranchDiff,
  ReviewCommitDiff,
  ReviewCommitList,
  ReviewData,
  ReviewScope,
  ReviewSummary,
  WorkingSource,
} from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  listBranchBaseCandidates,
  listCommits,
  readCommitIdentity,
  resolveBranchComparison,
  resolveCommit,
} from './branches'
import { readNumstatMap } from './changeSummaries'
import { readCappedFileDiff, readDiffBucket } from './fileDiffs'
import { CLOCK_STEP_MS, MAX_BUCKET_FILES, MAX_LATEST_COMMITS } from './limits'
import { type Repository, repositoryOf } from './repository'
import {
  type Comparison,
  compareTrees,
  type DiffOptions,
  type FileChange,
  readTreeChanges,
  WORKING_COMPARISONS,
} from './repositoryChanges'
import { readStatus, type WorkingStatus } from './repositoryStatus'

/**
 * Empty lists instead of null, so that whoever goes through the diffs needs no check for a missing
 * repository.
 */
export const NO_DIFFS = { staged: [], unstaged: [], capped: { staged: null, unstaged: null } } as const

/** All that is uncommitted. */
export async function readReviewData(scope: ReviewScope, sessionId: string, options: DiffOptions): Promise<ReviewData> {
  const repository = repositoryOf(scope)
  if (!repository) return { scope, status: null, diffs: NO_DIFFS, summary: summaryOf(sessionId, scope) }
  // Taken before counting starts. A file changed after this moment may have been counted in its
  // older state.
  const begun = Date.now()
  // Git counts lines while it still looks for what has changed. In a large repository each takes a while.
  const counting = {
    staged: readNumstatMap(repository, WORKING_COMPARISONS.staged, options),
    unstaged: readNumstatMap(repository, WORKING_COMPARISONS.unstaged, options),
  }
  const working = await readStatus(repository, scope)
  // What was changed meanwhile is counted again: no file may seem to hold less than it does.
  const isCurrent = working.changedAt < begun - CLOCK_STEP_MS
  // `changedAt` is one moment for the whole status, so the early counts serve both sides or
  // neither. Were the clock step 2000 ms and the start at 10,000, a change at 7,999 would keep
  // them and one at 8,000 would drop them.
  const readBucket = (source: WorkingSource) => {
    const counted = isCurrent ? counting[source] : undefined
    return readDiffBucket(repository, WORKING_COMPARISONS[source], working[source], options, counted)
  }
  const [staged, unstaged] = await Promise.all([readBucket('staged'), readBucket('unstaged')])
  return {
    scope: working.scope,
    status: working.status,
    diffs: {
      staged: staged.diffs,
      unstaged: unstaged.diffs,
      capped: { staged: staged.capped, unstaged: unstaged.capped },
    },
    summary: summaryOf(sessionId, working.scope, working),
  }
}

function summaryOf(sessionId: string, scope: ReviewScope, working?: WorkingStatus): ReviewSummary {
  const { disabledReason, disabledMessage } = scope
  // A file changed on both sides counts once, so `totalFiles` can be less than the staged and
  // unstaged counts together: 2 and 5 with one file in common give 6.
  const paths = new Set([...(working?.staged ?? []), ...(working?.unstaged ?? [])].map(({ path }) => path))
  return {
    sessionId,
    disabledReason,
    disabledMessage,
    totalFiles: paths.size,
    stagedFiles: working?.status.stagedCount ?? 0,
    unstagedFiles: working?.status.unstagedCount ?? 0,
    untrackedFiles: working?.status.untrackedCount ?? 0,
    unmergedFiles: working?.status.unmergedCount ?? 0,
    dirty: working?.status.dirty ?? false,
  }
}

/** One file's changes, or null when it has none. */
export async function readReviewFileDiff(
  scope: ReviewScope,
  request: FileDiffRequest,
): Promise<{ readonly scope: ReviewScope; readonly diff: ReviewFileDiff | null }> {
  const repository = repositoryOf(scope)
  if (!repository) return { scope, diff: null }
  const { source, path, oldPath = null, ignoreWhitespace = false } = request
  // Git pairs a rename only when it sees both names. Limited to the new one, it would report an
  // added file.
  const paths = oldPath === null ? [path] : [oldPath, path]
  const find = async (comparison: Comparison, changes: readonly FileChange[]) => {
    // The old name has to match only if the request gave one. Being limited to two paths, git may
    // also list the old one as a change of its own, which is not the file asked for.
    const change = changes.find((one) => one.path === path && (oldPath === null || one.oldPath === oldPath))
    return change ? readCappedFileDiff(repository, comparison, change, { ignoreWhitespace }) : null
  }
  if (source === 'staged' || source === 'unstaged') {
    const working = await readStatus(repository, scope, paths)
    // The status covers both sides even for a single file; `source` picks the list and the
    // comparison that belongs to it.
    return { scope: working.scope, diff: await find(WORKING_COMPARISONS[source], working[source]) }
  }
  // Every source that is left after `commit` is treated as a branch.
  const comparison =
    source === 'commit'
      ? await commitComparison(repository, request.commitOid ?? '')
      : (await branchComparison(repository, scope, request.branchBaseRef ?? null)).comparison
  // Without a merge base there is no comparison, and the answer is null just as for a file without
  // changes.
  const diff = comparison && (await find(comparison, await readTreeChanges(repository, comparison, paths)))
  return { scope, diff: diff ?? null }
}

/** What one commit changed. */
export async function readReviewCommitDiff(
  scope: ReviewScope,
  commitOid: string,
  options: DiffOptions,
): Promise<ReviewCommitDiff> {
  const repository = repositoryOf(scope)
  if (!repository) return { scope, commitOid, diffs: [], capped: null }
  const comparison = await commitComparison(repository, commitOid)
  const changes = await readTreeChanges(repository, comparison)
  return { scope, commitOid, ...(await readDiffBucket(repository, comparison, changes, options)) }
}

async function commitComparison(repository: Repository, commitOid: string): Promise<Comparison> {
  // A merge is compared with its first parent only. A commit without parents has null here, which
  // makes `compareTrees` show everything in it as new.
  const { oid, firstParentOid } = await readCommitIdentity(repository, commitOid)
  return compareTrees('commit', firstParentOid, oid)
}

/** What the branch has committed since it left its base. */
export async function readReviewBranchDiff(
  scope: ReviewScope,
  baseRef: string | null,
  options: DiffOptions,
): Promise<ReviewBranchDiff> {
  const repository = repositoryOf(scope)
  const nothing = { diffs: [], capped: null }
  if (!repository) return { scope, ...NO_ENDS, candidates: [], ...nothing }
  const { comparison, ...branch } = await branchComparison(repository, scope, baseRef)
  // The base, the candidates and the warning are still returned, so a missing base can be
  // explained and another one chosen.
  if (!comparison) return { ...branch, ...nothing }
  const changes = await readTreeChanges(repository, comparison)
  const bucket = await readDiffBucket(repository, comparison, changes, options)
  // Counted from all changes, as the bucket may be capped and hold no diffs at all.
  const fileCount = changes.length
  const message = `The branch changes ${fileCount} files`
  const tooMany = { code: 'too-many-files', message, fileCount, limit: MAX_BUCKET_FILES } as const
  // `warning` comes last to replace the one spread from `branch`. A warning about the base goes
  // before one about size, and exactly `MAX_BUCKET_FILES` files give none.
  return { ...branch, ...bucket, warning: branch.warning ?? (fileCount > MAX_BUCKET_FILES ? tooMany : null) }
}

const NO_ENDS = { baseRef: null, baseOid: null, headOid: null, mergeBaseOid: null, warning: null }

async function branchComparison(repository: Repository, known: ReviewScope, baseRef: string | null) {
  // The branch is read from git now and replaces the one in `known`, so that candidates and answer
  // agree on the same name.
  const scope = { ...known, branch: await readBranchName(repository) }
  const candidates = await listBranchBaseCandidates(repository, scope.branch)
  const ends = await resolveBranchComparison(repository, candidates, baseRef)
  const { mergeBaseOid, headOid } = ends
  // Both commits are needed. The base's name becomes the prefix of the ids, so `g` compared with
  // `origin/main` is `branch:origin/main:g` and isn't mixed up with `g` compared with another
  // base.
  const comparison =
    mergeBaseOid && headOid ? compareTrees('branch', mergeBaseOid, headOid, ends.baseRef ?? undefined) : null
  return { scope, candidates, ...ends, comparison }
}

/** Null with a detached head. */
async function readBranchName(repository: Repository): Promise<string | null> {
  // With `--quiet` a detached head gives exit code 1 and no output. That code is allowed, so the
  // empty text turns into null below instead of an error.
  const name = await repository.read(['symbolic-ref', '--quiet', 'HEAD'], { allowedExitCodes: [0, 1] })
  // Only the leading part goes: `refs/heads/feature/x` becomes `feature/x`.
  return name.trim().replace(/^refs\/heads\//, '') || null
}

export async function readReviewBranchCommits(scope: ReviewScope, baseRef: string | null): Promise<ReviewCommitList> {
  const repository = repositoryOf(scope)
  if (!repository) return { scope, baseRef: null, baseOid: null, headOid: null, warning: null, commits: [] }
  const branch = await branchComparison(repository, scope, baseRef)
  const { baseOid, headOid, warning } = branch
  // Empty when there is no base or when nothing was committed since; in both cases the latest
  // commits up to HEAD are listed next. Before the first commit there is no head either, and the
  // list stays empty.
  const own = baseOid && headOid ? await listCommits(repository, baseOid, headOid) : []
  // Who works on the main branch wants to see a commit, too.
  const commits = own.length || !headOid ? own : await listCommits(repository, null, headOid, MAX_LATEST_COMMITS)
  return { scope: branch.scope, baseRef: branch.baseRef, baseOid, headOid, warning, commits }
}

/** The commits at both ends of what a preview shows. */
export async function readPreviewedTrees(
  repository: Repository,
  { source, commitOid, branchBaseRef }: Pick<FileDiffRequest, 'source' | 'commitOid' | 'branchBaseRef'>,
): Promise<{ readonly from: string | null; readonly to: string | null }> {
  // Has to pick the same ends as the diffs do, or a preview would show other content than the diff
  // beside it: the first parent for a commit, the merge base for a branch.
  if (source === 'commit') {
    if (!commitOid) return throwIpcError('INVALID_PARAMS', 'commitOid is required for commit preview')
    const { oid, firstParentOid } = await readCommitIdentity(repository, commitOid)
    return { from: firstParentOid, to: oid }
  }
  // No candidates are listed for a preview; the requested base is passed on alone. `from` is null
  // when no merge base is found.
  const ends = await resolveBranchComparison(repository, [], branchBaseRef ?? null)
  return { from: ends.mergeBaseOid, to: await resolveCommit(repository, 'HEAD') }
}
