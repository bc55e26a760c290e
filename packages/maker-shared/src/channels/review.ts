import type { ChangeKind, DiffSource, ReviewFileDiff } from '../diffs/fileDiff'
import { forDevices, request } from './define'

// The rule of every write here: it sends back what the user was looking at (`seen`, and each file's `version`). When
// that is no longer true, it fails with STALE_DIFF and changes nothing; the page reads the data again and shows them.

/** The repository that a session's review looks at. */
export interface ReviewScope {
  /** Null when there is nothing to review; `disabledReason` says why. */
  readonly repoRoot: string | null
  readonly disabledReason: ReviewDisabledReason | null
  /** Git's own explanation where it gave one. */
  readonly disabledMessage: string | null
  /** How the repository was found. "remote" lies on an SSH host and can only be looked at. */
  readonly source: 'telemetry' | 'worktree' | 'workingDir' | 'remote' | null
  /** Null with a detached head. */
  readonly branch: string | null
  readonly aheadBehind: AheadBehind
  /** There is a remote repository to push the branch to. */
  readonly hasPushTarget: boolean
}

export type ReviewDisabledReason = 'no-session' | 'no-directory' | 'non-git' | 'git-unavailable' | 'untrusted'

export interface AheadBehind {
  readonly ahead: number
  readonly behind: number
  /** The name of the upstream, for example "origin/main". */
  readonly upstream: string | null
}

/** A state of a repository. Pages keep it as it is and send it back with a write. */
export interface ReviewSnapshot {
  readonly repoRoot: string
  readonly branch: string | null
  /** Null before the first commit. */
  readonly headOid: string | null
  /** Change with anything staged, and with anything changed at all. */
  readonly staged: string
  readonly changed: string
}

export type WorkingSource = 'staged' | 'unstaged'

export type GitOperationInProgress = 'merge' | 'rebase' | 'cherry-pick' | 'revert' | 'bisect' | 'am'

/** "disabled": no repository. "in-progress": git is in the middle of something. "unmerged": conflicts are open. */
export type WriteDisabledReason = 'disabled' | 'in-progress' | 'unmerged'

/** How many files there are; the files themselves stand among the diffs. */
export interface ReviewStatus {
  readonly stagedCount: number
  readonly unstagedCount: number
  readonly untrackedCount: number
  readonly unmergedCount: number
  readonly inProgress: readonly GitOperationInProgress[]
  /** Empty when commits can be made and pushed. Files can be staged all the same: so conflicts are solved. */
  readonly writeDisabledReasons: readonly WriteDisabledReason[]
  readonly dirty: boolean
  readonly snapshot: ReviewSnapshot | null
}

/** A changed file before its diff is read. */
export interface ReviewDiffSummaryEntry {
  readonly id: string
  readonly source: DiffSource
  readonly path: string
  readonly oldPath: string | null
  readonly status: ChangeKind
  readonly additions: number
  readonly deletions: number
  readonly changedLines: number
  readonly changedBytes: number
  readonly isBinary: boolean
  readonly isSubmodule: boolean
  /** A merge left conflicts in it. */
  readonly hasConflict: boolean
  readonly version: string | null
}

/** Too much for one answer: the files stand here without their diffs, which `fileDiff` reads one by one. */
export interface CappedDiffs {
  readonly reason: string
  readonly stats: { readonly fileCount: number; readonly totalChangedLines: number }
  /** At most 5,000 of them. */
  readonly files: readonly ReviewDiffSummaryEntry[]
}

export interface ReviewDiffs {
  readonly staged: readonly ReviewFileDiff[]
  readonly unstaged: readonly ReviewFileDiff[]
  readonly capped: { readonly staged: CappedDiffs | null; readonly unstaged: CappedDiffs | null }
}

export interface ReviewSummary {
  readonly sessionId: string
  readonly disabledReason: ReviewDisabledReason | null
  readonly disabledMessage: string | null
  readonly totalFiles: number
  readonly stagedFiles: number
  readonly unstagedFiles: number
  readonly untrackedFiles: number
  readonly unmergedFiles: number
  readonly dirty: boolean
}

export interface ReviewData {
  readonly scope: ReviewScope
  /** Null without a repository. */
  readonly status: ReviewStatus | null
  readonly diffs: ReviewDiffs
  readonly summary: ReviewSummary
}

export interface BranchBaseCandidate {
  /** What a page sends as `baseRef`. */
  readonly refName: string
  readonly fullRef: string | null
  readonly oid: string
  readonly kind: 'local' | 'remote' | 'remote-default' | 'upstream'
  readonly isDefaultBranch: boolean
  /** A local branch whose remote counterpart is elsewhere: a comparison with it may show others' commits. */
  readonly staleRisk: boolean
}

export interface BranchWarning {
  readonly code: 'unborn' | 'merge-base-missing' | 'no-base-candidates' | 'base-missing' | 'too-many-files'
  readonly message: string
  readonly requestedBaseRef?: string
  readonly fileCount?: number
  readonly limit?: number
}

interface BranchEnds {
  readonly scope: ReviewScope
  readonly baseRef: string | null
  readonly baseOid: string | null
  readonly headOid: string | null
  readonly warning: BranchWarning | null
}

/** What the branch has committed since it left its base. */
export interface ReviewBranchDiff extends BranchEnds {
  readonly mergeBaseOid: string | null
  readonly candidates: readonly BranchBaseCandidate[]
  readonly diffs: readonly ReviewFileDiff[]
  readonly capped: CappedDiffs | null
}

export interface ReviewCommit {
  readonly oid: string
  /** ISO 8601. */
  readonly committedAt: string
  readonly subject: string
}

export interface ReviewCommitList extends BranchEnds {
  /** Newest first. */
  readonly commits: readonly ReviewCommit[]
}

export interface ReviewCommitDiff {
  readonly scope: ReviewScope
  readonly commitOid: string
  readonly diffs: readonly ReviewFileDiff[]
  readonly capped: CappedDiffs | null
}

export interface FileDiffRequest {
  readonly source: DiffSource
  readonly path: string
  readonly oldPath?: string | null
  /** Needed for a commit. */
  readonly commitOid?: string | null
  /** For a branch; without it the default base is taken. */
  readonly branchBaseRef?: string | null
  readonly ignoreWhitespace?: boolean
}

/** What a preview needs of a file diff. A whole one fits. */
export type PreviewedDiff = Pick<ReviewFileDiff, 'id' | 'source' | 'path' | 'oldPath' | 'status' | 'index'>

export interface PreviewRequest {
  readonly sessionId: string
  readonly diff: PreviewedDiff
  readonly commitOid?: string | null
  readonly branchBaseRef?: string | null
}

export interface ImageSide {
  readonly present: boolean
  readonly oid: string | null
  readonly mime: string
  readonly size: number | null
  readonly dataUrl: string | null
  readonly error: string | null
}

/** The picture before and after. A side that never existed is null. */
export interface ImagePreview {
  readonly diffId: string
  readonly old: ImageSide | null
  readonly new: ImageSide | null
  readonly maxBytes: number
}

export type MarkdownPreview =
  | {
      readonly diffId: string
      readonly state: 'loaded'
      readonly text: string
      readonly size: number
      /** Where relative links begin. */
      readonly baseDir: string | null
    }
  | {
      readonly diffId: string
      readonly state: 'missing' | 'source-missing' | 'too-large' | 'read-error'
      readonly baseDir: string | null
      readonly size?: number
      readonly error?: string
    }

export type ReviewFileAction = 'stage' | 'unstage' | 'discard'

/** A file as the page shows it. File diffs and summary entries of the working tree fit. */
export interface ReviewFileTarget {
  readonly path: string
  readonly oldPath: string | null
  readonly version: string | null
}

/** Staging and discarding take what is unstaged, unstaging what is staged. */
export interface FileStageRequest {
  readonly sessionId: string
  readonly seen: ReviewSnapshot
  readonly action: ReviewFileAction
  readonly targets: readonly ReviewFileTarget[]
}

export interface FileBatchResult {
  readonly action: ReviewFileAction
  readonly succeeded: readonly string[]
  readonly failed: readonly { readonly path: string; readonly error: string; readonly stderr?: string }[]
  /** Some were done before one failed. */
  readonly partial: boolean
}

export interface HunkStageRequest {
  readonly sessionId: string
  readonly seen: ReviewSnapshot
  readonly action: ReviewFileAction
  readonly diff: ReviewFileTarget
  readonly hunkIndex: number
  /** Only these lines of the hunk; without them all. */
  readonly lineIndices?: readonly number[]
  /** As the diff was read that the user sees. */
  readonly ignoreWhitespace?: boolean
}

/** What a discard takes away for good. Show it, and send its targets when the user agrees. */
export interface DiscardLoss {
  readonly targets: readonly ReviewFileTarget[]
  /** With every changed line, also where only white space differs. An untracked file is deleted. */
  readonly files: readonly ReviewDiffSummaryEntry[]
}

export interface CommitRequest {
  readonly sessionId: string
  readonly seen: ReviewSnapshot
  readonly message: string
  /** Stages every change first. */
  readonly includeUnstaged?: boolean
}

export interface PushConfirmation {
  readonly remoteRef: string
  readonly expectedOid: string
}

/** "needs-force": nothing was pushed. Ask the user, and repeat with `confirmForce` made of these two fields. */
export type PushResult =
  | {
      readonly kind: 'pushed'
      readonly remote: string
      readonly remoteRef: string
      readonly stdout: string
      readonly stderr: string
      readonly aheadBehind: AheadBehind
    }
  | {
      readonly kind: 'needs-force'
      readonly remote: string
      readonly remoteRef: string
      readonly expectedOid: string
      /** What the remote branch would lose: how many commits, and the newest of them. */
      readonly lostCount: number
      readonly lostCommits: readonly ReviewCommit[]
      readonly stderr: string
    }

interface Changed {
  /** What has become of the repository; null when it was changed but can't be read. */
  readonly data: ReviewData | null
}

/** What has changed in a repository, and what is staged, discarded, committed and pushed. */
export const reviewChannels = {
  review: {
    data: request<(of: { sessionId: string; ignoreWhitespace?: boolean }) => ReviewData>('review:data', forDevices),
    branchDiff: request<
      (of: { sessionId: string; baseRef?: string | null; ignoreWhitespace?: boolean }) => ReviewBranchDiff
    >('review:branch-diff', forDevices),
    /** The commits of the branch since it left its base. */
    branchCommits: request<(of: { sessionId: string; baseRef?: string | null }) => ReviewCommitList>(
      'review:branch-commits',
      forDevices,
    ),
    commitDiff: request<(of: { sessionId: string; oid: string; ignoreWhitespace?: boolean }) => ReviewCommitDiff>(
      'review:commit-diff',
      forDevices,
    ),
    /** Null when the file has no such change any more. */
    fileDiff: request<
      (of: FileDiffRequest & { sessionId: string }) => { scope: ReviewScope; diff: ReviewFileDiff | null }
    >('review:file-diff', forDevices),
    imagePreview: request<(of: PreviewRequest) => ImagePreview>('review:image-preview', forDevices),
    markdownPreview: request<(of: PreviewRequest) => MarkdownPreview>('review:markdown-preview', forDevices),
    /** Opens it with the program that the desktop has for it. */
    openFile: request<(file: { sessionId: string; path: string }) => void>('review:open-file'),
    /** Asks the user which folder to review. Null: none. */
    selectWorkspace: request<(proposed: { currentPath: string }) => string | null>('review:select-workspace'),
    discardLoss: request<(of: Pick<FileStageRequest, 'sessionId' | 'seen' | 'targets'>) => DiscardLoss>(
      'review:discard-loss',
      forDevices,
    ),
    stageFiles: request<(of: FileStageRequest) => Changed & { operation: FileBatchResult }>(
      'review:stage-files',
      forDevices,
    ),
    stageHunk: request<(of: HunkStageRequest) => Changed & { operation: FileBatchResult }>(
      'review:stage-hunk',
      forDevices,
    ),
    commit: request<(of: CommitRequest) => Changed & { commitOid: string; stdout: string; stderr: string }>(
      'review:commit',
      forDevices,
    ),
    push: request<
      (of: { sessionId: string; seen: ReviewSnapshot; confirmForce?: PushConfirmation }) => PushResult & Changed
    >('review:push', forDevices),
  },
}
