import { push, request } from './define'

const forDevices = { callers: 'app-or-device' } as const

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

/** Managed worktrees: made for a session, saved with it, brought back, handed over. */
export const worktreeChannels = {
  worktrees: {
    detectCwd: request<(folder: string) => DetectedFolder>('worktree:detect-cwd', forDevices),
    listBranches: request<(repository: string) => { branches: readonly string[]; current: string | null }>(
      'worktree:list-branches',
      forDevices,
    ),
    suggestName: request<(repository: string) => { name: string }>('worktree:suggest-name', forDevices),
    create: request<(worktree: CreateWorktreeRequest) => CreateWorktreeAnswer>('worktree:create', forDevices),
    onCreateProgress: push<{ readonly sessionId: string; readonly percent: number }>('worktree:create-progress'),
    /** Takes back a worktree, also one that is being made, whose session never came to be. Work in it keeps it. */
    discardPrecreated: request<
      (worktree: { readonly sessionId: string; readonly path?: string }) => {
        readonly status: 'discarded' | 'absent' | 'path-mismatch' | 'preserved'
      }
    >('worktree:discard-precreated', forDevices),
    /** Brings the worktree of an archived session back. Sending a message to the session does so, too. */
    prepareSession: request<(sessionId: string) => WorktreeReadiness>('worktree:prepare-session', forDevices),
    /** The session goes on in the project's main folder, on its own branch and with all that is not committed. */
    handOver: request<(sessionId: string) => HandOverAnswer>('worktree:hand-over'),
    /** Makes a worktree for a session to come, which goes on from the branch or commit of this folder. */
    prepareHandOff: request<(workingDir: string) => HandOffAnswer>('worktree:prepare-hand-off'),
  },
  worktreeRecycle: {
    list: request<() => readonly PutAwayWorktree[]>('worktree-recycle:list'),
    control:
      request<(order: { readonly id: string; readonly action: 'retry' | 'restore' }) => void>(
        'worktree-recycle:control',
      ),
  },
}
