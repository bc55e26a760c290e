import type { Database } from 'better-sqlite3'

/**
 * Runs synchronously from its first check to its commit, so no other request on the connection comes between. Arguments
 * and result are plain data: they may cross a thread boundary. `DbClient.tx` has its types from here.
 */
export type NamedTransaction<Args = never, Result = unknown> = (connection: Database, args: Args) => Result

export type NamedTransactions = Readonly<Record<string, NamedTransaction>>
