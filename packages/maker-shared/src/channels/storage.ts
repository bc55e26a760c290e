import type { ConversationMatch, ConversationSearchRequest } from './conversationSearch'
import { push, request, send } from './define'

/** For how many months a task must have rested before it may go. */
export const ARCHIVE_AGES = [1, 3, 6, 12, 24] as const
export type ArchiveAge = (typeof ARCHIVE_AGES)[number]

export interface SlimmingChoice {
  readonly archiveAgeMonths: ArchiveAge
  /** Otherwise only archived and deleted tasks go. */
  readonly includeActiveTasks: boolean
}

/** What would go. */
export interface SlimmingScan {
  readonly scanId: string
  readonly activeTaskCount: number
  readonly archivedTaskCount: number
  /** Deleted by the user already; what was said in them still takes space. */
  readonly deletedTaskCount: number
  readonly messageCount: number
  readonly beforeBytes: number
  /** Roughly what is won. */
  readonly reclaimableBytes: number
}

export interface SlimmingOrder {
  readonly scanId: string
  readonly backupEnabled: boolean
  /** Where the backup goes, when not beside the database. */
  readonly backupDirectoryGrantId?: string
}

export const SLIMMING_PHASES = [
  'preparing',
  'backing-up',
  'copying',
  'cleaning',
  'compacting',
  'verifying',
  'finalizing',
] as const
export type SlimmingPhase = (typeof SLIMMING_PHASES)[number]

export interface SlimmingProgress {
  readonly phase: SlimmingPhase
  /** From 0 to 1. */
  readonly progress: number
  readonly cancellable: boolean
}

export const SLIMMING_FAILURES = [
  'insufficient-space',
  'backup-failed',
  'cleanup-failed',
  'integrity-check-failed',
  'replacement-failed',
  'database-in-use',
  'interrupted',
] as const
export type SlimmingFailure = (typeof SLIMMING_FAILURES)[number]

export type SlimmingOutcome =
  | { readonly status: 'failed'; readonly reason: SlimmingFailure }
  | {
      readonly status: 'completed'
      readonly taskCount: number
      readonly reclaimedBytes: number
      readonly backupPath: string | null
    }

/** What lies beside the tasks: their earlier states, kept by updates, repairs and by who made them smaller. */
export interface DatabaseCopies {
  readonly count: number
  readonly bytes: number
}

/** Search by meaning needs a service, which gets the texts; null where the app knows none. */
export interface SemanticSearchSetting {
  readonly enabled: boolean
  /** Where the service runs. */
  readonly host: string
}

/** What takes space, and how it is freed. */
export const storageChannels = {
  localDb: {
    maintenance: {
      scan: request<(choice: SlimmingChoice) => SlimmingScan>('local-db:maintenance:scan'),
      /** Asks the user where something could be missed, and starts the app anew. False when they would rather not. */
      schedule: request<(order: SlimmingOrder) => { readonly scheduled: boolean }>('local-db:maintenance:schedule'),
      chooseBackupDirectory: request<() => { readonly grantId: string; readonly path: string } | null>(
        'local-db:maintenance:choose-backup-directory',
      ),
      measureCopies: request<() => DatabaseCopies>('local-db:maintenance:measure-copies'),
      removeCopies: request<() => DatabaseCopies>('local-db:maintenance:remove-copies'),
    },
    /** The work itself is done while the app starts, before anybody can ask for anything. */
    maintenanceRun: {
      onProgress: push<SlimmingProgress>('local-db:maintenance:progress'),
      cancel: send<() => void>('local-db:maintenance:cancel'),
      /** What has come of it, once; null when there was nothing to do. */
      takeOutcome: request<() => SlimmingOutcome | null>('local-db:maintenance:take-outcome'),
    },
  },
  semanticSearch: {
    read: request<() => SemanticSearchSetting | null>('semantic-search:read'),
    set: request<(enabled: boolean) => SemanticSearchSetting | null>('semantic-search:set'),
    onChanged: push<SemanticSearchSetting | null>('semantic-search:changed'),
    /** Sessions in which somebody said something like it, the most alike first. Nothing while the user doesn't allow it. */
    find: request<(request: ConversationSearchRequest) => readonly ConversationMatch[]>('semantic-search:find'),
  },
}
