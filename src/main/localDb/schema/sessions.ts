import { STORED_AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { SESSION_SOURCES } from '@marnu/maker-shared/sessionSources'
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

/** One row per session (SessionRecord). */
export const sessions = sqliteTable(
  'sessions',
  {
    id: text('id').primaryKey(),
    title: text('title').notNull(),
    /** "deleted" is final. */
    status: text('status', { enum: ['active', 'archived', 'deleted'] })
      .notNull()
      .default('active'),
    source: text('source', { enum: SESSION_SOURCES }).notNull().default('desktop'),
    workingDir: text('working_dir'),
    worktreePath: text('worktree_path'),
    workspaceKind: text('workspace_kind', { enum: ['project', 'dialogue'] })
      .notNull()
      .default('project'),
    /** JSON list of extra directories. */
    extraDirs: text('extra_dirs').notNull().default('[]'),
    /** JSON list of writable directories; null counts as empty. */
    writableDirs: text('writable_dirs'),
    agentKind: text('agent_kind', { enum: STORED_AGENT_KINDS }).notNull().default('cc'),
    model: text('model'),
    /** Effort level; empty for none. */
    effort: text('effort').notNull().default(''),
    fastMode: integer('fast_mode', { mode: 'boolean' }).notNull().default(false),
    permissionMode: text('permission_mode').notNull().default('ask'),
    planModeEnabled: integer('plan_mode_enabled', { mode: 'boolean' }).notNull().default(false),
    /** Model provider; null lets the catalog choose. */
    providerId: text('provider_id'),
    sdkSessionId: text('sdk_session_id'),
    remoteHostId: text('remote_host_id'),
    agentDeviceId: text('agent_device_id'),
    parentSessionId: text('parent_session_id'),
    forkedAtMessageId: text('forked_at_message_id'),
    /** "lead", "worker" or null. */
    orcaRole: text('orca_role'),
    /** JSON OrcaRemoteLead of a worker for a lead on another device. */
    orcaRemoteLead: text('orca_remote_lead'),
    totalTokenUsage: integer('total_token_usage').notNull().default(0),
    totalCostUsd: real('total_cost_usd').notNull().default(0),
    contextTokens: integer('context_tokens').notNull().default(0),
    contextWindow: integer('context_window').notNull().default(0),
    contextWindowRuntime: integer('context_window_runtime'),
    /** JSON {turnId, plan, state} of the last Codex plan. */
    codexPlanJson: text('codex_plan_json'),
    codexHistoryHasProductPrompt: integer('codex_history_has_product_prompt', { mode: 'boolean' }),
    summary: text('summary'),
    /** Preview text for lists; null asks for a new one. */
    listPreview: text('list_preview'),
    listPreviewRole: text('list_preview_role'),
    /** Message count for lists; null asks for a new one. */
    listMessageCount: integer('list_message_count'),
    /** JSON ImDefaultRouteRecord. */
    imDefaultRoute: text('im_default_route'),
    imBotContextId: text('im_bot_context_id'),
    imUserId: text('im_user_id'),
    feishuBotAppId: text('feishu_bot_app_id'),
    feishuOpenId: text('feishu_open_id'),
    clearedAt: integer('cleared_at'),
    pinnedAt: integer('pinned_at'),
    hiddenAt: integer('hidden_at'),
    userSendAt: integer('user_send_at'),
    activeTurnStartedAt: integer('active_turn_started_at'),
    /** End of the last turn; never moves back. */
    lastTurnEndedAt: integer('last_turn_ended_at'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
    /** How its work has ended, until somebody looks. */
    unseenEnd: text('unseen_end', { enum: ['error', 'completed'] }),
  },
  (table) => [
    index('sessions_status_updated_idx').on(table.status, table.updatedAt, table.id),
    index('sessions_sdk_session_idx').on(table.sdkSessionId),
    index('sessions_im_conversation_idx').on(table.source, table.imBotContextId, table.imUserId),
  ],
)

/** One row per stored message (MessageRecord), and per lease or cancelled delivery. */
export const messages = sqliteTable(
  'messages',
  {
    id: text('id').primaryKey(),
    sessionId: text('session_id').notNull(),
    /** Persist id; unique within the session. */
    clientId: text('client_id').notNull(),
    /** Mostly one of `MESSAGE_ROLES`; other writers may add their own. */
    role: text('role').notNull(),
    /** Plain text or JSON text. */
    content: text('content').notNull(),
    toolUseId: text('tool_use_id'),
    /** JSON object of agent metadata. */
    agentMeta: text('agent_meta'),
    agentKind: text('agent_kind', { enum: STORED_AGENT_KINDS }),
    /** Rows sort by it, then by rowid. */
    createdAt: integer('created_at').notNull(),
    /** Null while visible. */
    rewindAt: integer('rewind_at'),
  },
  (table) => [
    uniqueIndex('messages_session_client_idx').on(table.sessionId, table.clientId),
    index('messages_session_created_idx').on(table.sessionId, table.createdAt),
    index('messages_session_role_idx').on(table.sessionId, table.role, table.createdAt),
    index('messages_session_tool_use_idx').on(table.sessionId, table.toolUseId),
  ],
)

/** One row per message that was ever indexed: its lasting row number in messages_fts. */
export const messagesFtsRows = sqliteTable(
  'messages_fts_rows',
  {
    ftsRowid: integer('fts_rowid').primaryKey(),
    messageId: text('message_id').notNull(),
  },
  (table) => [uniqueIndex('messages_fts_rows_message_idx').on(table.messageId)],
)

/** One row per session with stored waiting inputs. */
export const agentInputQueueSnapshots = sqliteTable('agent_input_queue_snapshots', {
  sessionId: text('session_id').primaryKey(),
  /** JSON list of QueuedAgentInput. */
  payload: text('payload').notNull(),
})

/** One row per observed subagent of a session. */
export const subagentRuns = sqliteTable(
  'subagent_runs',
  {
    id: text('id').primaryKey(),
    sessionId: text('session_id').notNull(),
    provider: text('provider', { enum: ['claude-code', 'codex', 'pi'] }).notNull(),
    logicalAgentId: text('logical_agent_id').notNull(),
    parentToolUseId: text('parent_tool_use_id'),
    /** JSON list of further identities. */
    aliases: text('aliases').notNull().default('[]'),
    /** JSON list of the engine's run ids. */
    providerRunIds: text('provider_run_ids').notNull().default('[]'),
    taskType: text('task_type'),
    /** JSON capability record. */
    capabilities: text('capabilities').notNull().default('{}'),
    /** JSON activity log, at most 200 entries. */
    activity: text('activity').notNull().default('[]'),
    startedAt: integer('started_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
    deletedAt: integer('deleted_at'),
  },
  (table) => [index('subagent_runs_session_idx').on(table.sessionId, table.startedAt, table.id)],
)

/** One row per identity of a run. */
export const subagentRunAliases = sqliteTable(
  'subagent_run_aliases',
  {
    runId: text('run_id').notNull(),
    alias: text('alias').notNull(),
    sessionId: text('session_id').notNull(),
    provider: text('provider').notNull(),
  },
  (table) => [
    primaryKey({ columns: [table.runId, table.alias] }),
    index('subagent_run_aliases_lookup_idx').on(table.sessionId, table.provider, table.alias),
  ],
)

/** One row per task tag. */
export const taskTags = sqliteTable('task_tags', {
  /** At most 128 characters; presets "default:<colour>". */
  id: text('id').primaryKey(),
  /** At most 80 characters. */
  name: text('name').notNull(),
  nameCustomized: integer('name_customized', { mode: 'boolean' }).notNull().default(false),
  /** "none" or a palette colour. */
  color: text('color').notNull(),
  /** Raised by every change. */
  revision: integer('revision').notNull().default(1),
  favoriteOrder: integer('favorite_order'),
  sortOrder: integer('sort_order'),
})

/** One row per tag on a session. */
export const sessionTaskTags = sqliteTable(
  'session_task_tags',
  {
    sessionId: text('session_id').notNull(),
    tagId: text('tag_id').notNull(),
  },
  (table) => [
    primaryKey({ columns: [table.sessionId, table.tagId] }),
    index('session_task_tags_tag_idx').on(table.tagId),
  ],
)

/** One row per session and pull request. */
export const sessionPrRefs = sqliteTable(
  'session_pr_refs',
  {
    id: text('id').primaryKey(),
    sessionId: text('session_id').notNull(),
    /** Repository owner, lower case. */
    owner: text('owner').notNull(),
    /** Repository, lower case. */
    repo: text('repo').notNull(),
    prNumber: integer('pr_number').notNull(),
    url: text('url').notNull(),
    firstSeenAt: integer('first_seen_at').notNull(),
    lastSeenAt: integer('last_seen_at').notNull(),
  },
  (table) => [uniqueIndex('session_pr_refs_identity_idx').on(table.sessionId, table.owner, table.repo, table.prNumber)],
)

/** One row per directory the user worked in (the projects). */
export const recentWorkdirs = sqliteTable('recent_workdirs', {
  path: text('path').primaryKey(),
  lastUsedAt: integer('last_used_at').notNull(),
})

/** One row per project with a display name. */
export const projectAliases = sqliteTable('project_aliases', {
  /** "local:<path>" or "remote:<host>:<path>". */
  projectKey: text('project_key').primaryKey(),
  alias: text('alias').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** One row per piece of text to embed. */
export const embeddingJobs = sqliteTable(
  'embedding_jobs',
  {
    /** Also the row number of the job's vector. */
    id: integer('id').primaryKey({ autoIncrement: true }),
    /** "chat". */
    source: text('source').notNull(),
    sourceId: text('source_id').notNull(),
    chunkIndex: integer('chunk_index').notNull().default(0),
    modelId: text('model_id').notNull(),
    vecTable: text('vec_table').notNull(),
    status: text('status', { enum: ['pending', 'done', 'failed'] })
      .notNull()
      .default('pending'),
    attempts: integer('attempts').notNull().default(0),
    /** At most 2000 characters. */
    lastError: text('last_error'),
    scheduledAt: integer('scheduled_at').notNull(),
  },
  (table) => [
    uniqueIndex('embedding_jobs_identity_idx').on(
      table.source,
      table.sourceId,
      table.chunkIndex,
      table.modelId,
      table.vecTable,
    ),
    index('embedding_jobs_due_idx').on(table.status, table.scheduledAt),
  ],
)

/** One row per embedding setting (the chat cutoff). */
export const embeddingMeta = sqliteTable('embedding_meta', {
  key: text('key').primaryKey(),
  value: text('value').notNull(),
})
