import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { sessions } from './sessions'

/** One row per recorded event of a shared task. */
export const sharedTaskEvents = sqliteTable(
  'shared_task_events',
  {
    id: integer('id').primaryKey({ autoIncrement: true }),
    sharedTaskId: text('shared_task_id').notNull(),
    sessionId: text('session_id')
      .notNull()
      .references(() => sessions.id, { onDelete: 'cascade' }),
    revision: integer('revision').notNull(),
    kind: text('kind', { enum: ['authority', 'local-close'] }).notNull(),
    terminal: integer('terminal', { mode: 'boolean' }).notNull(),
    /** JSON of the task's detail. */
    snapshot: text('snapshot'),
    recordedAt: integer('recorded_at').notNull(),
  },
  (table) => [
    uniqueIndex('shared_task_events_revision_idx').on(table.sharedTaskId, table.kind, table.revision),
    index('shared_task_events_session_idx').on(table.sessionId, table.id),
  ],
)
