// The tables of an owner's database. The migrations make them; the query builder and the schema repair read them here.
// Virtual tables and triggers stand in the migrations alone.
import { is } from 'drizzle-orm'
import { SQLiteTable } from 'drizzle-orm/sqlite-core'
import * as automation from './schema/automation'
import * as bookkeeping from './schema/bookkeeping'
import * as bots from './schema/bots'
import * as channels from './schema/channels'
import * as ghostsAndMedia from './schema/ghostsAndMedia'
import * as providersAndSkills from './schema/providersAndSkills'
import * as sessions from './schema/sessions'
import * as sharedTasks from './schema/sharedTasks'
import * as usage from './schema/usage'

export * from './schema/automation'
export * from './schema/bookkeeping'
export * from './schema/bots'
export * from './schema/channels'
export type { DeclaredColumn, DeclaredTable } from './schema/describeSchema'
export { describeTable } from './schema/describeSchema'
export * from './schema/ghostsAndMedia'
export * from './schema/providersAndSkills'
export * from './schema/sessions'
export * from './schema/sharedTasks'
export * from './schema/usage'

const FAMILIES = [
  bookkeeping,
  sessions,
  usage,
  providersAndSkills,
  ghostsAndMedia,
  sharedTasks,
  channels,
  bots,
  automation,
]

/** Every ordinary table, parents before the tables that refer to them. */
export const SCHEMA_TABLES: readonly SQLiteTable[] = FAMILIES.flatMap((family) =>
  Object.values<unknown>(family).filter((value): value is SQLiteTable => is(value, SQLiteTable)),
)
