/**
 * "transferring": here no turn begins any more. "handing-over": it goes on there, and the other computer is told so as soon as
 * it can be reached. "failed": it goes on here.
 */
export type MoveStage = 'preparing' | 'transferring' | 'handing-over' | 'complete' | 'failed'

export const MOVE_FAILURES = [
  'MIGRATION_TASK_BUSY',
  'MIGRATION_NO_SPACE',
  'MIGRATION_WORKSPACE_CHANGED',
  'MIGRATION_TRANSFER_FAILED',
  'MIGRATION_TARGET_NOT_READY',
  'MIGRATION_UNSUPPORTED',
  'MIGRATION_FAILED',
] as const
export type MoveFailure = (typeof MOVE_FAILURES)[number]

/** The one that stands in the text of an error. */
export const findMoveFailure = (text: string): MoveFailure | undefined =>
  MOVE_FAILURES.find((failure) => text.includes(failure))

/** A session that goes from this computer to another one, or went there. */
export interface SessionMove {
  readonly sessionId: string
  readonly deviceId: string
  /** As it was called then. */
  readonly deviceName: string
  readonly stage: MoveStage
  /** How much is there, from 0 to 1. */
  readonly part: number
  readonly canCancel: boolean
  /** Null for one that was cancelled, too. */
  readonly failure: MoveFailure | null
  /** What it is called there. */
  readonly targetSessionId: string | null
}

/** What would go along. */
export interface MoveContents {
  readonly messageCount: number
  /** The agent goes on with its own memory; else it is told what was said. */
  readonly hasMemory: boolean
  /** Null for a session whose folder holds nothing. */
  readonly folder: {
    readonly name: string
    /** "difference": the other computer has the same repository. */
    readonly goes: 'whole' | 'difference'
    readonly bytes: number
    /** What git ignores, and files that may hold keys or passwords. They go only if the user wants it. */
    readonly privateFiles: { readonly names: readonly string[]; readonly count: number; readonly bytes: number }
  } | null
}

export interface MoveOrder {
  readonly sessionId: string
  readonly deviceId: string
  readonly withPrivateFiles: boolean
}
