import { index, integer, primaryKey, real, sqliteTable, text } from 'drizzle-orm/sqlite-core'

/** One row per schedule (ScheduleRecord). */
export const schedules = sqliteTable('schedules', {
  /** "routine-<id>" for a routine's schedule. */
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  /** Prompt; may be empty for a script. */
  prompt: text('prompt').notNull().default(''),
  kind: text('kind').notNull().default('cron'),
  cronExpr: text('cron_expr').notNull(),
  timezone: text('timezone').notNull(),
  recurring: integer('recurring', { mode: 'boolean' }).notNull().default(true),
  manual: integer('manual', { mode: 'boolean' }).notNull().default(false),
  intervalMs: integer('interval_ms'),
  agentKind: text('agent_kind').notNull().default('claude-code'),
  modelAgentKind: text('model_agent_kind'),
  model: text('model'),
  providerId: text('provider_id'),
  effort: text('effort'),
  fastMode: integer('fast_mode', { mode: 'boolean' }),
  workspaceKind: text('workspace_kind', { enum: ['project', 'dialogue'] })
    .notNull()
    .default('project'),
  workingDir: text('working_dir'),
  useWorktree: integer('use_worktree', { mode: 'boolean' }).notNull().default(false),
  targetSessionId: text('target_session_id'),
  persistentSession: integer('persistent_session', { mode: 'boolean' }),
  silentWhenIdle: integer('silent_when_idle', { mode: 'boolean' }),
  /** JSON {command, timeoutMs}. */
  preRunHook: text('pre_run_hook'),
  notifyDesktop: integer('notify_desktop', { mode: 'boolean' }).notNull().default(true),
  notifyFeishu: integer('notify_feishu', { mode: 'boolean' }).notNull().default(false),
  notifyWecomGroup: integer('notify_wecom_group', { mode: 'boolean' }).notNull().default(false),
  expireAt: integer('expire_at'),
  executionMode: text('execution_mode', { enum: ['agent', 'script'] })
    .notNull()
    .default('agent'),
  /** JSON ScriptConfig. */
  scriptConfig: text('script_config'),
  status: text('status', { enum: ['active', 'paused', 'expired'] })
    .notNull()
    .default('active'),
  /** Next fire; null while claimed. */
  nextFireAt: integer('next_fire_at'),
  lastFiredAt: integer('last_fired_at'),
  /** "project", "bot" or null. */
  source: text('source'),
  projectConfigId: text('project_config_id'),
  legacySessionFallback: integer('legacy_session_fallback', { mode: 'boolean' }).notNull().default(false),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** One row per run (ScheduleRunRecord); it may outlive its schedule. */
export const scheduleRuns = sqliteTable(
  'schedule_runs',
  {
    id: text('id').primaryKey(),
    scheduleId: text('schedule_id').notNull(),
    sessionId: text('session_id'),
    firedAt: integer('fired_at').notNull(),
    finishedAt: integer('finished_at'),
    status: text('status', { enum: ['running', 'success', 'failed', 'aborted', 'interrupted', 'skipped'] }).notNull(),
    errorMsg: text('error_msg'),
    costUsd: real('cost_usd').notNull().default(0),
    estimatedValueUsd: real('estimated_value_usd').notNull().default(0),
    costAmount: real('cost_amount').notNull().default(0),
    estimatedValueAmount: real('estimated_value_amount').notNull().default(0),
    costCurrency: text('cost_currency'),
    costIsApproximate: integer('cost_is_approximate', { mode: 'boolean' }).notNull().default(false),
    costAttribution: text('cost_attribution', { enum: ['exact', 'zero', 'unavailable'] })
      .notNull()
      .default('exact'),
    resultText: text('result_text'),
    /** JSON PreRunHookResult. */
    preRunHookResult: text('pre_run_hook_result'),
    readAt: integer('read_at'),
    heartbeatAt: integer('heartbeat_at'),
  },
  (table) => [
    index('schedule_runs_schedule_idx').on(table.scheduleId, table.firedAt, table.id),
    index('schedule_runs_status_idx').on(table.status),
    index('schedule_runs_session_idx').on(table.sessionId),
  ],
)

/** One row per session with a goal (GoalState). */
export const sessionGoals = sqliteTable('session_goals', {
  sessionId: text('session_id').primaryKey(),
  objective: text('objective').notNull(),
  /** "active", "paused", "usageLimited", "blocked" or finished. */
  status: text('status').notNull(),
  budgetTokens: integer('budget_tokens'),
  maxTurns: integer('max_turns'),
  /** Turns without progress. */
  noProgressLimit: integer('no_progress_limit'),
  turnsUsed: integer('turns_used').notNull().default(0),
  tokensUsed: integer('tokens_used').notNull().default(0),
  noProgressStreak: integer('no_progress_streak').notNull().default(0),
  usageResetAt: integer('usage_reset_at'),
  lastReason: text('last_reason'),
  agentKind: text('agent_kind').notNull(),
  startedAt: integer('started_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** One row per team. */
export const orcaTeams = sqliteTable(
  'orca_teams',
  {
    id: text('id').primaryKey(),
    leadSessionId: text('lead_session_id').notNull(),
    /** "active", "cancelled", "failed" or the lead's end status. */
    status: text('status').notNull().default('active'),
    completedAt: integer('completed_at'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [index('orca_teams_lead_idx').on(table.leadSessionId, table.status)],
)

/** One row per worker. */
export const orcaWorkers = sqliteTable(
  'orca_workers',
  {
    id: text('id').primaryKey(),
    teamId: text('team_id').notNull(),
    sessionId: text('session_id').notNull(),
    status: text('status', { enum: ['idle', 'running', 'done', 'error'] })
      .notNull()
      .default('idle'),
    /** Lower case, 1 to 32 characters. */
    label: text('label'),
    worktreeBranch: text('worktree_branch'),
    role: text('role'),
    focused: integer('focused', { mode: 'boolean' }).notNull().default(false),
    idleSince: integer('idle_since'),
    executionDeviceId: text('execution_device_id'),
    remoteSessionId: text('remote_session_id'),
    lastBridgedMessageId: text('last_bridged_message_id'),
    /** JSON PendingRemoteReport. */
    pendingRemoteReport: text('pending_remote_report'),
    remoteStopConfirmedAt: integer('remote_stop_confirmed_at'),
    remoteReleasedAt: integer('remote_released_at'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    index('orca_workers_team_idx').on(table.teamId, table.createdAt),
    index('orca_workers_session_idx').on(table.sessionId),
  ],
)

/** One row per worker being created. */
export const orcaWorkerCreationReservations = sqliteTable(
  'orca_worker_creation_reservations',
  {
    id: text('id').primaryKey(),
    teamId: text('team_id').notNull(),
    label: text('label').notNull(),
    hardLimit: integer('hard_limit').notNull(),
    /** Counts only while in the future. */
    expiresAt: integer('expires_at').notNull(),
  },
  (table) => [index('orca_worker_creation_reservations_team_idx').on(table.teamId, table.expiresAt)],
)

/** One row per remote worker session that was opened on a linked device. */
export const orcaRemoteOpens = sqliteTable(
  'orca_remote_opens',
  {
    deviceId: text('device_id').notNull(),
    remoteSessionId: text('remote_session_id').notNull(),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.deviceId, table.remoteSessionId] })],
)
