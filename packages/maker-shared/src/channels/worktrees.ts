import { forDevices, push, request } from './define'

/** What git knows of a folder. */
export interface DetectedFolder {
  readonly gitInstalled: boolean
  readonly isGitRepo: boolean
  readonly repoRoot: string | null
  /** A further worktree of a repository, made by the app or by hand. */
  readonly isInsideWorktree: boolean
  /** Null where no branch is checked out. */
  readonly currentBranch: string | null
  /** False for a repository in which nothing was ever committed: no worktree can begin there. */
  readonly hasCommits: boolean
}

export interface CreateWorktreeRequest {
  /** The id that the session will have. It is created afterwards, in the folder of the answer. */
  readonly sessionId: string
  /** Any folder of a repository. */
  readonly baseRepo: string
  readonly name: string
  /** A branch, a commit, or "HEAD". */
  readonly sourceBranch: string
}

export interface CreatedWorktree {
  readonly name: string
  readonly branch: string
  readonly path: string
  /** Where the session works: the folder in the worktree that stands for the one of the request. */
  readonly workingDir: string
}

/**
 * "no-commits": nothing was ever committed. "namespace-taken": a branch is called "marnu". "cancelled": the page took the
 * request back.
 */
export type CreateWorktreeFailure =
  | 'git-missing'
  | 'no-repository'
  | 'no-commits'
  | 'unknown-branch'
  | 'invalid-name'
  | 'namespace-taken'
  | 'exists'
  | 'cancelled'
  | 'failed'

export type CreateWorktreeAnswer =
  | { readonly ok: true; readonly meta: CreatedWorktree }
  | { readonly ok: false; readonly error: { readonly kind: CreateWorktreeFailure; readonly message: string } }

/** "none": the session works elsewhere. "missing": neither the folder nor what was saved of it is left. */
export type WorktreeReadiness = 'none' | 'ready' | 'restored' | 'missing'

/**
 * "busy": the agent works. "shared": another session works in the same worktree. "changes": the main folder has changes of its own. "files-in-the-way": untracked files there
 * would be overwritten. "no-branch": no branch is checked out in the worktree.
 */
export type HandOverFailure = 'no-worktree' | 'busy' | 'shared' | 'changes' | 'files-in-the-way' | 'no-branch'
export type HandOverAnswer =
  | {
      readonly ok: true
      readonly workingDir: string
      /** Ignored files that the main folder has otherwise. They stay in the worktree. */
      readonly leftBehind: readonly string[]
    }
  | { readonly ok: false; readonly reason: HandOverFailure }

export type HandOffAnswer =
  | { readonly ok: true; readonly sessionId: string; readonly workingDir: string; readonly branch: string }
  | { readonly ok: false; readonly message: string }

/** A worktree whose session was archived or deleted. */
export interface PutAwayWorktree {
  readonly id: string
  readonly sessionId: string
  readonly name: string
  readonly path: string
  /**
   * "waiting", "retrying": it goes by itself. "kept": the user or an open merge keeps it. "paused": the app has given up.
   * "saved": the folder is gone, and comes back with its session or with `restore`.
   */
  readonly state: 'waiting' | 'kept' | 'retrying' | 'paused' | 'saved'
  readonly failures: number
  readonly reason: string | null
}

/** A worktree of the app that takes up room. */
export interface WorktreeInOverview {
  readonly id: string
  readonly name: string
  readonly branch: string
  readonly path: string
  readonly baseRepo: string
  /** ISO 8601. */
  readonly createdAt: string
  /** "in-place": nobody has put it away. */
  readonly state: 'in-place' | PutAwayWorktree['state']
  readonly reason: string | null
  /** Those that work there, or will when they come back. */
  readonly sessions: readonly { readonly id: string; readonly title: string | null; readonly isArchived: boolean }[]
}

/** What goes for good when a worktree is deleted. Its branch stays while it has commits of its own. */
export interface WorktreeLoss {
  /** Changes that were never committed: the first of them. */
  readonly files: readonly string[]
  readonly fileCount: number
  /** Commits that no branch holds. */
  readonly commitCount: number
  /** There may be more: files that git doesn't know are saved in an archive, which isn't opened for this. */
  readonly hasUnlisted: boolean
  /** Sent back with the order to delete: what the user agreed to. */
  readonly version: string
}

/**
 * "retry": once more, at once. "delete" needs the `version` of the loss that the user has seen. With `isTrial` nothing
 * happens, but for the refusal that the order would meet: ask before the sessions leave that work there.
 */
export type WorktreeOrder =
  | { readonly id: string; readonly action: 'retry' | 'restore' }
  | { readonly id: string; readonly action: 'put-away'; readonly isTrial?: boolean }
  | { readonly id: string; readonly action: 'delete'; readonly version: string; readonly isTrial?: boolean }

/** A folder of a repository with the branch that is checked out there. */
export interface BranchCheckout {
  readonly branch: string
  readonly path: string
  /** The commit at which the branch stands. */
  readonly head: string
  /** Commits that this branch has and the asking one hasn't, and the other way round. */
  readonly ahead: number
  readonly behind: number
  /** How many files have changes there that are not committed. They take no part. */
  readonly uncommitted: number
}

/**
 * "merge": the branch `from` comes into the one that is checked out at `into`. "rebase": that one's own commits are made
 * anew on top of `from`. `seen` holds the commits at which the user saw both.
 */
export interface JoinOrder {
  readonly kind: 'merge' | 'rebase'
  readonly into: string
  readonly from: string
  readonly seen: { readonly into: string; readonly from: string }
}

/**
 * "conflict": both have changed the same places of `files`. "changes": what is not committed there would be overwritten, or
 * keeps a rebase. "busy": an agent works there. "in-progress": git is in the middle of something there. "stale": one of the
 * branches has moved on.
 */
export type JoinFailure = 'conflict' | 'changes' | 'files-in-the-way' | 'busy' | 'in-progress' | 'stale' | 'failed'

/** Refused: branches and files are as they were. */
export type JoinAnswer =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: JoinFailure; readonly files: readonly string[]; readonly message: string }

/** Managed worktrees: made for a session, saved with it, brought back, handed over. */
export const worktreeChannels = {
  worktrees: {
    detectCwd: request<(folder: string) => DetectedFolder>('worktree:detect-cwd', forDevices),
    /** The newest first; with `isCut` there are others. */
    listBranches: request<
      (repository: string) => { branches: readonly string[]; current: string | null; isCut?: boolean }
    >('worktree:list-branches', forDevices),
    suggestName: request<(repository: string) => { name: string }>('worktree:suggest-name', forDevices),
    create: request<(worktree: CreateWorktreeRequest) => CreateWorktreeAnswer>('worktree:create', forDevices),
    onCreateProgress: push<{ readonly sessionId: string; readonly percent: number }>('worktree:create-progress', {
      topics: ['session'],
    }),
    /** Takes back a worktree, also one that is being made, whose session never came to be. Work in it keeps it. */
    discardPrecreated: request<
      (worktree: { readonly sessionId: string; readonly path?: string }) => {
        readonly status: 'discarded' | 'absent' | 'path-mismatch' | 'preserved'
      }
    >('worktree:discard-precreated', forDevices),
    /** Brings the worktree of an archived session back. Sending a message to the session does so, too. */
    prepareSession: request<(sessionId: string) => WorktreeReadiness>('worktree:prepare-session', forDevices),
    /** The session goes on in the project's main folder, on its own branch and with all that is not committed. */
    handOver: request<(sessionId: string) => HandOverAnswer>('worktree:hand-over', forDevices),
    /**
     * The session goes on in another folder, and its files stay where they are. Fails with SESSION_RUNNING as long as the
     * agent works or has something to do.
     */
    moveSession: request<(sessionId: string, folder: string) => { readonly workingDir: string }>(
      'worktree:move-session',
      forDevices,
    ),
    /** Makes a worktree for a session to come, which goes on from the branch or commit of this folder. */
    prepareHandOff: request<(workingDir: string) => HandOffAnswer>('worktree:prepare-hand-off'),
  },
  branches: {
    /** The checkouts of the repository, that of the folder first; empty while it has no branch. */
    checkouts: request<(folder: string) => readonly BranchCheckout[]>('branches:checkouts', forDevices),
    join: request<(order: JoinOrder) => JoinAnswer>('branches:join', forDevices),
  },
  worktreeRecycle: {
    list: request<() => readonly PutAwayWorktree[]>('worktree-recycle:list'),
    /** Fails with STALE_DIFF when more would be lost than the user has seen. */
    control: request<(order: WorktreeOrder) => void>('worktree-recycle:control'),
    overview: request<() => readonly WorktreeInOverview[]>('worktree-recycle:overview'),
    /** In bytes. */
    size: request<(id: string) => number>('worktree-recycle:size'),
    loss: request<(id: string) => WorktreeLoss>('worktree-recycle:loss'),
  },
}
