import { index, integer, primaryKey, real, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/**
 * What was used: one row for each model of a turn, of a subagent's work beside the turns, and of a request of the app
 * itself. What it cost is written with it, so that later prices don't change it.
 */
export const spending = sqliteTable(
  'spending',
  {
    /** Whoever writes the same turn again writes nothing. */
    useId: text('use_id').notNull(),
    part: integer('part').notNull(),
    /** The user's day then, "YYYY-MM-DD". */
    day: text('day').notNull(),
    usedAt: integer('used_at').notNull(),
    /** Null: the app's own. A deleted session keeps its rows. */
    sessionId: text('session_id'),
    agentKind: text('agent_kind').notNull(),
    providerId: text('provider_id'),
    model: text('model').notNull(),
    inputTokens: integer('input_tokens').notNull().default(0),
    outputTokens: integer('output_tokens').notNull().default(0),
    cacheReadTokens: integer('cache_read_tokens').notNull().default(0),
    cacheCreateTokens: integer('cache_create_tokens').notNull().default(0),
    /** Null, as are the two below: nobody knew a price. */
    costAmount: real('cost_amount'),
    costCurrency: text('cost_currency', { enum: ['CNY', 'USD'] }),
    costBasis: text('cost_basis', { enum: ['list-price', 'own-price', 'subscription', 'charged'] }),
    /** The other device, or the guest, whose request it was. Null: this computer's own. */
    usedFor: text('used_for'),
  },
  (table) => [
    primaryKey({ columns: [table.useId, table.part] }),
    index('spending_day_idx').on(table.day),
    index('spending_session_idx').on(table.sessionId),
  ],
)

/** One row per agent kind: the last usage snapshot of its subscription. */
export const accountUsageSnapshots = sqliteTable('account_usage_snapshots', {
  /** "claude-code", "codex", XAI_SUBSCRIPTION_USAGE_KIND. */
  agentKind: text('agent_kind').primaryKey(),
  /** JSON of the snapshot. */
  snapshot: text('snapshot').notNull(),
})
