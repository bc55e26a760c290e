import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/** One row per tool call answered with a card. */
export const ghostCards = sqliteTable(
  'ghost_cards',
  {
    callId: text('call_id').primaryKey(),
    ghostId: text('ghost_id').notNull(),
    sessionId: text('session_id').notNull(),
    html: text('html').notNull(),
    height: integer('height').notNull(),
    v: integer('v').notNull().default(1),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    index('ghost_cards_session_idx').on(table.sessionId),
    index('ghost_cards_updated_idx').on(table.updatedAt),
  ],
)

/** One row per request of a plugin about a task. */
export const pluginTaskRequests = sqliteTable(
  'plugin_task_requests',
  {
    /** For "create" the task's session id. */
    id: text('id').primaryKey(),
    pluginId: text('plugin_id').notNull(),
    /** "create" and others. */
    operation: text('operation').notNull(),
    /** JSON {taskId, status, error, execution, ...}. */
    payload: text('payload').notNull(),
    revision: integer('revision').notNull().default(1),
  },
  (table) => [index('plugin_task_requests_plugin_idx').on(table.pluginId, table.operation)],
)

/** One row per stored media file. */
export const mediaBlobs = sqliteTable(
  'media_blobs',
  {
    /** SHA-256, lower-case hex. */
    hash: text('hash').primaryKey(),
    ext: text('ext').notNull(),
    bytes: integer('bytes').notNull(),
    /** May be evicted; pinning sets 0. */
    isCache: integer('is_cache', { mode: 'boolean' }).notNull().default(false),
    createdAt: integer('created_at').notNull(),
    lastAccessAt: integer('last_access_at').notNull(),
  },
  (table) => [index('media_blobs_cache_idx').on(table.isCache, table.lastAccessAt)],
)

/** One row per reference that keeps a blob alive. */
export const mediaRefs = sqliteTable(
  'media_refs',
  {
    id: text('id').primaryKey(),
    hash: text('hash').notNull(),
    refKind: text('ref_kind', {
      enum: [
        'message',
        'session-attachment',
        'ghost-gallery',
        'ghost-grant',
        'ghost-tool-grant',
        'ghost-deposit',
        'bot-group-attachment',
        'im-inbox',
        'wechat-inbox',
        'integration-cache',
        'profile-avatar',
        'bot-avatar',
      ],
    }).notNull(),
    refId: text('ref_id').notNull(),
    originSessionId: text('origin_session_id'),
    originKind: text('origin_kind', { enum: ['user', 'ghost', 'integration'] }),
    originId: text('origin_id'),
    label: text('label'),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    index('media_refs_hash_idx').on(table.hash),
    index('media_refs_holder_idx').on(table.refKind, table.refId),
  ],
)

/** One row per prepared call of a media model. */
export const mediaInvocations = sqliteTable(
  'media_invocations',
  {
    id: text('id').primaryKey(),
    owner: text('owner').notNull(),
    modelId: text('model_id').notNull(),
    capability: text('capability').notNull(),
    guideRevision: text('guide_revision').notNull(),
    /** JSON of the prepared guide. */
    guideJson: text('guide_json').notNull(),
    state: text('state', { enum: ['prepared', 'pending', 'complete', 'failed', 'unknown'] })
      .notNull()
      .default('prepared'),
    taskId: text('task_id'),
    responseJson: text('response_json'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [index('media_invocations_owner_idx').on(table.owner, table.state, table.updatedAt)],
)
