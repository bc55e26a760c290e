import type { AgentKind } from '../agentKinds'
import type { ChangeKind, ReviewFileDiff } from '../diffs/fileDiff'
import { push, request } from './define'

/** Why a change set doesn't name all that its turn changed, or can't be told from another turn's. */
export const INCOMPLETE_REASONS = [
  'concurrent-workspace',
  'provider-diff-conflict',
  'sensitive-file',
  'outside-workspace',
  'diff-too-large',
  'file-too-large',
  'binary-file',
  'read-failed',
] as const
export type IncompleteReason = (typeof INCOMPLETE_REASONS)[number]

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

/** Whether the app keeps savepoints of the files around each turn, and for which folders. */
export interface GitSafetySettings {
  readonly mode: 'off' | 'existing-git' | 'all-projects'
}

interface ChangeSetAddress {
  readonly sessionId: string
  readonly id: string
}

/** What each turn changed in the files, taken back and put back. */
export const turnChangeChannels = {
  turnChanges: {
    /** Those of a session, oldest first. */
    list: request<(sessionId: string) => readonly TurnChangeSetSummary[]>('turn-changes:list'),
    details:
      request<(of: { sessionId: string; ids: readonly string[] }) => readonly TurnChangeSetDetail[]>(
        'turn-changes:details',
      ),
    /** Brings the files back to what they were before the turn, or leaves all of them as they are. */
    revert: request<(of: ChangeSetAddress) => TurnChangeActionResult>('turn-changes:revert'),
    /** Undoes a revert. */
    reapply: request<(of: ChangeSetAddress) => TurnChangeActionResult>('turn-changes:reapply'),
    onUpdated: push<{ sessionId: string; summary: TurnChangeSetSummary }>('maker:turn-change-set:updated'),
  },
  gitSafety: { get: request<() => GitSafetySettings>('maker:git-safety:get', { callers: 'app-or-device' }) },
}
