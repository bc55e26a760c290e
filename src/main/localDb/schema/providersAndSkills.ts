import { index, integer, primaryKey, real, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/** One row per custom model provider. */
export const customProviders = sqliteTable('custom_providers', {
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  /** JSON map agent kind to runtime, without secrets. */
  runtimes: text('runtimes').notNull(),
  /** JSON auth record. */
  auth: text('auth'),
  /** Largest + 1 for a new row. */
  sortOrder: integer('sort_order').notNull().default(0),
  createdAt: integer('created_at').notNull(),
  /** Compare value of updates; rises strictly. */
  updatedAt: integer('updated_at').notNull(),
})

/** One row per MCP server of the user; its token lies in the secret store. */
export const customMcpServers = sqliteTable('custom_mcp_servers', {
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  /** MCP transport; unknown reads as "http". */
  transport: text('transport').notNull(),
  url: text('url').notNull(),
  /** JSON header map. */
  headers: text('headers').notNull().default('{}'),
  /** Largest + 1 for a new row. */
  sortOrder: integer('sort_order').notNull().default(0),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** One row per transcript file scanned. */
export const skillUsageSources = sqliteTable('skill_usage_sources', {
  /** Absolute path; conflict key. */
  rawFilePath: text('raw_file_path').primaryKey(),
  analyzerVersion: text('analyzer_version').notNull(),
  agentKind: text('agent_kind', { enum: ['claude-code', 'codex', 'pi'] }).notNull(),
  sessionId: text('session_id').notNull().default(''),
  sdkSessionId: text('sdk_session_id').notNull().default(''),
  mtimeMs: real('mtime_ms').notNull(),
  sizeBytes: integer('size_bytes').notNull(),
  lastScannedAt: integer('last_scanned_at').notNull(),
  /** "failed" or the outcome. */
  status: text('status').notNull(),
  error: text('error'),
})

/** One row per use of a skill and analyzer version. */
export const skillUsageExposures = sqliteTable(
  'skill_usage_exposures',
  {
    id: text('id').notNull(),
    analyzerVersion: text('analyzer_version').notNull(),
    rawFilePath: text('raw_file_path').notNull(),
    rawLineNo: integer('raw_line_no').notNull(),
    sessionId: text('session_id').notNull().default(''),
    sdkSessionId: text('sdk_session_id').notNull().default(''),
    agentKind: text('agent_kind').notNull(),
    skillName: text('skill_name').notNull(),
    skillPath: text('skill_path'),
    /** Version of the skill's text; may be empty. */
    skillDocumentHash: text('skill_document_hash'),
    exposureContentHash: text('exposure_content_hash'),
    documentHashSource: text('document_hash_source', {
      enum: ['transcript_file_read', 'transcript_skill_content', 'unavailable'],
    })
      .notNull()
      .default('unavailable'),
    source: text('source').notNull(),
    toolUseId: text('tool_use_id'),
    seenAt: integer('seen_at').notNull(),
    toolCallCount: integer('tool_call_count').notNull().default(0),
    repeatedToolCallCount: integer('repeated_tool_call_count').notNull().default(0),
    toolErrorCount: integer('tool_error_count').notNull().default(0),
    commandCallCount: integer('command_call_count').notNull().default(0),
    commandFailureCount: integer('command_failure_count').notNull().default(0),
  },
  (table) => [
    primaryKey({ columns: [table.id, table.analyzerVersion] }),
    index('skill_usage_exposures_skill_idx').on(table.skillName, table.analyzerVersion, table.seenAt),
    index('skill_usage_exposures_file_idx').on(table.rawFilePath),
  ],
)
