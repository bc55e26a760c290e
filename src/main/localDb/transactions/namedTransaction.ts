import type { Database } from 'better-sqlite3'

/**
 * Runs synchronously from its first check to its commit, so no other request on the connection comes between. Arguments
 * and result are plain data: they may cross a thread boundary.
 */
type NamedTransaction = (connection: Database, args: unknown) => unknown

export type NamedTransactions = Readonly<Record<string, NamedTransaction>>
