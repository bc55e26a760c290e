import type { Database } from 'better-sqlite3'
import type { Report } from '../databaseFiles'

/**
 * What SQL alone can't do. It runs right after the SQL file with its number, in the same transaction: one that throws undoes
 * both. Like that file it is never changed once it was released.
 */
export type MigrationStep = (connection: Database, report: Report) => void

/** By the number of the migration. */
export const MIGRATION_STEPS: Readonly<Record<number, MigrationStep>> = {}
