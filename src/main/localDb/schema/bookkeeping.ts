import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/** One row per setting of the schema itself. */
export const migrationMeta = sqliteTable('migration_meta', {
  /** "schema_version", or the key of the active skill analyzer version. */
  key: text('key').primaryKey(),
  /** "schema_version": the last applied migration's number as decimal text. */
  value: text('value').notNull(),
})

/** One row per applied migration (insert or replace). */
export const migrationHistory = sqliteTable('migration_history', {
  seq: integer('seq').primaryKey(),
  fileName: text('file_name').notNull(),
  contentHash: text('content_hash').notNull(),
  appliedAt: integer('applied_at').notNull(),
})
