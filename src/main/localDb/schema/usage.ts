import { integer, primaryKey, real, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/** One row per local day and currency. */
export const dailySpend = sqliteTable(
  'daily_spend',
  {
    /** Local day key, "YYYY-MM-DD". */
    day: text('day').notNull(),
    /** "CNY", "USD"; null only in rows that hold the legacy amount alone. */
    costCurrency: text('cost_currency'),
    /** Legacy amount, read only. */
    costUsd: real('cost_usd').notNull().default(0),
    costAmount: real('cost_amount').notNull().default(0),
    costIsApproximate: integer('cost_is_approximate', { mode: 'boolean' }).notNull().default(false),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.day, table.costCurrency] })],
)

/** One row per local day and session. */
export const dailySessionUsage = sqliteTable(
  'daily_session_usage',
  {
    day: text('day').notNull(),
    sessionId: text('session_id').notNull(),
    tokens: integer('tokens').notNull().default(0),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.day, table.sessionId] })],
)

/** One row per local day, agent kind, model, currency and kind of money. */
export const dailyModelUsage = sqliteTable(
  'daily_model_usage',
  {
    day: text('day').notNull(),
    agentKind: text('agent_kind').notNull(),
    model: text('model').notNull(),
    costCurrency: text('cost_currency', { enum: ['CNY', 'USD'] }).notNull(),
    costKind: text('cost_kind', { enum: ['actual-cost', 'value-estimate'] })
      .notNull()
      .default('actual-cost'),
    costAmount: real('cost_amount').notNull().default(0),
    costIsApproximate: integer('cost_is_approximate', { mode: 'boolean' }).notNull().default(false),
    inputTokens: integer('input_tokens').notNull().default(0),
    outputTokens: integer('output_tokens').notNull().default(0),
    cacheReadTokens: integer('cache_read_tokens').notNull().default(0),
    cacheCreateTokens: integer('cache_create_tokens').notNull().default(0),
  },
  (table) => [primaryKey({ columns: [table.day, table.agentKind, table.model, table.costCurrency, table.costKind] })],
)

/** One row per agent kind: the last usage snapshot of its subscription. */
export const accountUsageSnapshots = sqliteTable('account_usage_snapshots', {
  /** "claude-code", "codex", XAI_SUBSCRIPTION_USAGE_KIND. */
  agentKind: text('agent_kind').primaryKey(),
  /** JSON of the snapshot. */
  snapshot: text('snapshot').notNull(),
})
