import type { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core'
import type { OtherOwners, SessionOfOther } from './otherOwners'
import type * as schema from './schema'
import type { TransactionArgs, TransactionName, TransactionResult } from './transactions'

export type { TransactionArgs, TransactionResult } from './transactions'
export type { OtherOwners, SessionOfOther }

/** What a statement that answers no rows did. */
export interface DbRunResult {
  readonly changes: number
  readonly lastInsertRowid: number | bigint
}

/**
 * Statements of this builder are compiled in the host and run where the connection lives. Writes that belong together
 * are a named transaction (`DbClient.tx`), so the builder opens none.
 */
export type DbQueryBuilder = Omit<BaseSQLiteDatabase<'async', DbRunResult, typeof schema>, 'transaction'>

/** A session that may own a worktree. */
export interface WorktreeReference {
  readonly id: string
  readonly status: string | null
  readonly source: string | null
  readonly workingDir: string | null
  readonly worktreePath: string | null
}

/** What the sessions of all owners need, without those that are deleted. */
export interface UsedConversations {
  /** Two owners have sessions with the same id when both took over one conversation from the terminal. */
  readonly sessionIds: readonly string[]
  /** The agents' own ids of what the sessions go on with, or could once they get an earlier agent back. */
  readonly sdkSessionIds: readonly string[]
  /** False while a damaged database lies aside that may name others. */
  readonly isComplete: boolean
}

/** The handle of one owner's database. Parameters are positional and bound in the order of the list. */
export interface DbClient {
  query<Row = Record<string, unknown>>(sql: string, params?: readonly unknown[]): Promise<Row[]>
  queryOne<Row = Record<string, unknown>>(sql: string, params?: readonly unknown[]): Promise<Row | undefined>
  /** Runs exactly one statement. */
  exec(sql: string, params?: readonly unknown[]): Promise<DbRunResult>
  /** Runs a named transaction (`localDb/transactions`). Its errors arrive with their own message and `code`. */
  tx<Name extends TransactionName>(name: Name, args: TransactionArgs<Name>): Promise<TransactionResult<Name>>
  /**
   * For statements that are put together from conditions; a fixed one is plain SQL. The builder and the declared tables
   * load with its first use.
   */
  queryBuilder(): Promise<DbQueryBuilder>
  /** True when the vector extension is loaded on the connection that serves this client. */
  readonly vecAvailable: boolean
  readLocalWorktreeReferences(): Promise<WorktreeReference[]>
  dispose(): Promise<void>
}

/** The installed client. Whoever works asynchronously keeps it and compares by identity afterwards. */
export interface DbClientSnapshot {
  readonly client: DbClient
  readonly clientEpoch: number
  readonly userId: string
}

/**
 * How a request failed on its way. "DB_TRANSPORT_NOT_SENT": nothing happened, a retry is safe.
 * "DB_TRANSPORT_OUTCOME_UNKNOWN": it may or may not have been applied.
 */
export type DbTransportErrorCode = 'DB_TRANSPORT_NOT_SENT' | 'DB_TRANSPORT_OUTCOME_UNKNOWN'

/** Why an owner's database can't be used. */
export type StartupErrorCode =
  /** Another process is changing the schema and didn't finish in time. */
  | 'DATABASE_BUSY'
  /** Another process uses the database, so its schema can't be brought up to date. */
  | 'DATABASE_IN_USE'
  | 'DISK_FULL'
  | 'DIRECTORY_NOT_WRITABLE'
  | 'BACKUP_FAILED'
  | 'MIGRATION_FAILED'
  /** The migration failed and the backup could not be put back either. */
  | 'MIGRATION_ROLLBACK_FAILED'
  | 'DATABASE_DAMAGED'
  | 'STARTUP_FAILED'
  /** The owner is no longer the active one. Nothing to tell the user. */
  | 'STALE_OWNER'
  | 'READY_HOOK_FAILED'

export interface StartupError {
  readonly code: StartupErrorCode
  /** For the user, in the app's language: what happened and what to do. */
  readonly message: string
}

/** Something that the user should know although the database works. */
export interface StartupNotice {
  readonly code: 'RESTORED_FROM_BACKUP' | 'FROM_NEWER_APP'
  readonly message: string
}

export type StartupResult =
  { readonly ready: true; readonly notice?: StartupNotice } | { readonly ready: false; readonly error: StartupError }
