import type { AgentKind } from '../agentKinds'
import type { ChangeKind, ReviewFileDiff } from '../diffs/fileDiff'
import { forDevices, push, request } from './define'

/**
 * Why a change set doesn't name all that its turn changed, or can't be told from another turn's. "no-savepoint": it may name
 * all, but nobody knows what commands have changed besides.
 */
export const INCOMPLETE_REASONS = [
  'concurrent-workspace',
  'provider-diff-conflict',
  'sensitive-file',
  'outside-workspace',
  'diff-too-large',
  'file-too-large',
  'binary-file',
  'read-failed',
  'no-savepoint',
] as const
export type IncompleteReason = (typeof INCOMPLETE_REASONS)[number]

/** Whether changed files are missing for certain. */
export const lacksFiles = (reasons: readonly IncompleteReason[]): boolean =>
  reasons.some((reason) => reason !== 'concurrent-workspace' && reason !== 'no-savepoint')

export const WORKSPACE_STATES = ['applied', 'reverted'] as const
export type WorkspaceState = (typeof WORKSPACE_STATES)[number]

export interface ChangedFile {
  /** Below the working directory, with forward slashes. */
  readonly path: string
  readonly status: ChangeKind
  readonly additions: number
  readonly deletions: number
}

/** What one turn changed in the files of its working directory. */
export interface TurnChangeSetSummary {
  readonly id: string
  readonly sessionId: string
  /** The client id of the user's message that began the turn. */
  readonly anchorClientId: string
  readonly provider: AgentKind
  readonly providerTurnId: string | null
  readonly cwd: string
  readonly state: 'complete' | 'incomplete'
  readonly workspaceState: WorkspaceState
  /** It can be taken back, or put back once it was. */
  readonly isReversible: boolean
  readonly incompleteReasons: readonly IncompleteReason[]
  /** The user may have made these changes: only on their own order they are taken back. */
  readonly isUnclear?: true | undefined
  readonly createdAt: number
  readonly completedAt: number
  /** The first of them; `fileCount` and the sums count all. */
  readonly files: readonly ChangedFile[]
  readonly fileCount: number
  readonly additions: number
  readonly deletions: number
}

export interface TurnChangeSetDetail extends TurnChangeSetSummary {
  readonly diffs: readonly ReviewFileDiff[]
}

export type TurnChangeRefusal = 'busy' | 'not-found' | 'unsupported' | 'conflict' | 'apply-failed'

/** Refused: no file was written. */
export type TurnChangeActionResult =
  | { readonly kind: 'done'; readonly summary: TurnChangeSetSummary }
  | {
      readonly kind: 'refused'
      readonly reason: TurnChangeRefusal
      readonly message: string
      /** With "conflict": the files that were changed since. */
      readonly files: readonly string[]
    }

export const GIT_SAFETY_MODES = ['off', 'existing-git', 'all-projects'] as const

/** Whether the app keeps savepoints of the files around each turn, and for which folders. */
export interface GitSafetySettings {
  readonly mode: (typeof GIT_SAFETY_MODES)[number]
}

/** What returning to a savepoint does to the files of the repository. Branches and commits stay. */
export interface SavepointReturn {
  /** The savepoint. */
  readonly commit: string
  /** The files as they are now: sent back with the order, so that nothing happens that was not shown. */
  readonly seen: string
  /** Files that get back what they held, or come back. */
  readonly restored: readonly string[]
  /** Files that were not there then. */
  readonly removed: readonly string[]
  /** They are other ones, too, but no savepoint keeps them: they stay as they are. */
  readonly staying: readonly string[]
}

/** "missing": the files were not kept. "too-large": there are too many changes to keep them first. */
export type SavepointPreview =
  | ({
      readonly kind: 'found'
      /** What the turns since then have done, as far as somebody has said it; the newest first. */
      readonly turns: readonly string[]
    } & SavepointReturn)
  | { readonly kind: 'none'; readonly reason: 'missing' | 'too-large' }

/** Refused: every file is as it was. "busy": an agent works there. "stale": the files have changed since they were shown. */
export type SavepointReturnResult =
  | {
      readonly kind: 'done'
      /** Leads back to how it was before. */
      readonly undo: Pick<SavepointReturn, 'commit' | 'seen'>
    }
  | { readonly kind: 'refused'; readonly reason: 'busy' | 'stale' | 'too-large' | 'failed' }

interface ChangeSetAddress {
  readonly sessionId: string
  readonly id: string
}

/** What each turn changed in the files, taken back and put back. */
export const turnChangeChannels = {
  turnChanges: {
    /** Those of a session, oldest first. */
    list: request<(sessionId: string) => readonly TurnChangeSetSummary[]>('turn-changes:list', forDevices),
    details: request<(of: { sessionId: string; ids: readonly string[] }) => readonly TurnChangeSetDetail[]>(
      'turn-changes:details',
      forDevices,
    ),
    /** Brings the files back to what they were before the turn, or leaves all of them as they are. */
    revert: request<(of: ChangeSetAddress) => TurnChangeActionResult>('turn-changes:revert', forDevices),
    /** Undoes a revert. */
    reapply: request<(of: ChangeSetAddress) => TurnChangeActionResult>('turn-changes:reapply', forDevices),
    onUpdated: push<{ sessionId: string; summary: TurnChangeSetSummary }>('maker:turn-change-set:updated', {
      topics: ['session'],
    }),
  },
  savepoints: {
    /** For the one from before the turn that a message of the user began. */
    preview: request<(turn: { readonly sessionId: string; readonly clientId: string }) => SavepointPreview>(
      'savepoints:preview',
      forDevices,
    ),
    /** Keeps the files as they are in a savepoint of its own first. */
    returnTo: request<
      (order: { readonly sessionId: string } & Pick<SavepointReturn, 'commit' | 'seen'>) => SavepointReturnResult
    >('savepoints:return-to', forDevices),
    onReturned: push<{ readonly sessionId: string }>('savepoints:returned', { topics: ['session'] }),
  },
  gitSafety: {
    get: request<() => GitSafetySettings>('maker:git-safety:get', forDevices),
    set: request<(settings: GitSafetySettings) => GitSafetySettings>('maker:git-safety:set'),
  },
}
