import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

/** One row per bot. */
export const botProfiles = sqliteTable('bot_profiles', {
  /** Bot id; the default bot is "marnu-default". */
  id: text('id').primaryKey(),
  displayName: text('display_name').notNull(),
  description: text('description').notNull().default(''),
  /** Asset or media address, emoji, or empty. */
  avatar: text('avatar').notNull().default(''),
  avatarColor: text('avatar_color').notNull().default(''),
  status: text('status', { enum: ['active', 'paused', 'archived', 'deleting', 'error'] })
    .notNull()
    .default('active'),
  currentVersion: integer('current_version').notNull().default(1),
  canonicalSessionId: text('canonical_session_id'),
  /** Hidden from linked devices; 0 counts as not hidden. */
  hiddenAt: integer('hidden_at'),
  attentionReason: text('attention_reason'),
  attentionAt: integer('attention_at'),
  createdAt: integer('created_at').notNull(),
  /** Last change; order of lists. */
  updatedAt: integer('updated_at').notNull(),
})

/** One row per bot and version. */
export const botProfileVersions = sqliteTable(
  'bot_profile_versions',
  {
    botId: text('bot_id').notNull(),
    version: integer('version').notNull(),
    /** JSON BotCapabilities with skills, templateId, gender. */
    capabilitiesJson: text('capabilities_json').notNull(),
    identitySource: text('identity_source').notNull().default(''),
  },
  (table) => [primaryKey({ columns: [table.botId, table.version] })],
)

/** One row per session that a bot owns. */
export const botSessionLinks = sqliteTable(
  'bot_session_links',
  {
    id: text('id').primaryKey(),
    botId: text('bot_id').notNull(),
    sessionId: text('session_id').notNull(),
    role: text('role', { enum: ['canonical', 'group', 'delegation', 'history'] }).notNull(),
    routeKey: text('route_key'),
    profileVersion: integer('profile_version').notNull(),
    /** Null while live. */
    archivedAt: integer('archived_at'),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    index('bot_session_links_bot_idx').on(table.botId, table.role, table.archivedAt),
    index('bot_session_links_session_idx').on(table.sessionId),
  ],
)

/** One row per prepared start of a bot session. */
export const botRuntimeSnapshots = sqliteTable('bot_runtime_snapshots', {
  id: text('id').primaryKey(),
  botId: text('bot_id').notNull(),
  sessionId: text('session_id').notNull(),
  profileVersion: integer('profile_version').notNull(),
  /** "prepared", "failed" or the resolution status. */
  status: text('status').notNull().default('prepared'),
  appliedAt: integer('applied_at'),
  failedAt: integer('failed_at'),
  /** JSON of the failure. */
  failureJson: text('failure_json'),
})

/** One row per lifecycle step; only ever added to. */
export const botLifecycleEvents = sqliteTable('bot_lifecycle_events', {
  id: text('id').primaryKey(),
  botId: text('bot_id').notNull(),
  sessionId: text('session_id'),
  /** "pause-requested", "resumed", "runtime-applied", "runtime-failed" and others. */
  eventType: text('event_type').notNull(),
  /** JSON. */
  payloadJson: text('payload_json').notNull().default('{}'),
  createdAt: integer('created_at').notNull(),
})

/** One row per task that a bot handed on. */
export const botDelegations = sqliteTable(
  'bot_delegations',
  {
    id: text('id').primaryKey(),
    requestingBotId: text('requesting_bot_id').notNull(),
    /** Other bot; null for the requester's own task. */
    targetBotId: text('target_bot_id'),
    parentSessionId: text('parent_session_id'),
    childSessionId: text('child_session_id'),
    title: text('title').notNull(),
    objective: text('objective').notNull(),
    status: text('status', { enum: ['queued', 'running', 'waiting', 'completed', 'failed', 'cancelled'] })
      .notNull()
      .default('queued'),
    resultSummary: text('result_summary'),
    lastError: text('last_error'),
    depth: integer('depth').notNull().default(0),
    targetProfileVersion: integer('target_profile_version'),
    runSequence: integer('run_sequence').notNull().default(1),
    /** JSON of the open question. */
    pendingInteractionJson: text('pending_interaction_json'),
    /** JSON of the control receipts. */
    permissionSnapshotJson: text('permission_snapshot_json').notNull().default('{}'),
    createdAt: integer('created_at').notNull(),
    acceptedAt: integer('accepted_at'),
    completedAt: integer('completed_at'),
    completionDeliveredAt: integer('completion_delivered_at'),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    index('bot_delegations_requester_idx').on(table.requestingBotId, table.status),
    index('bot_delegations_parent_idx').on(table.parentSessionId),
    index('bot_delegations_child_idx').on(table.childSessionId),
  ],
)

/** One row per pair of bots that write to each other. */
export const botDirectMessageThreads = sqliteTable(
  'bot_direct_message_threads',
  {
    id: text('id').primaryKey(),
    firstBotId: text('first_bot_id').notNull(),
    secondBotId: text('second_bot_id').notNull(),
    messageCount: integer('message_count').notNull().default(0),
    maxMessages: integer('max_messages').notNull(),
    /** "active" while messages may be sent. */
    status: text('status').notNull().default('active'),
    /** "message-limit" or another. */
    closeReason: text('close_reason'),
    blockedUntil: integer('blocked_until'),
    closedAt: integer('closed_at'),
  },
  (table) => [uniqueIndex('bot_direct_message_threads_pair_idx').on(table.firstBotId, table.secondBotId)],
)

/** One row per message between two bots. */
export const botDirectMessages = sqliteTable(
  'bot_direct_messages',
  {
    id: text('id').primaryKey(),
    threadId: text('thread_id').notNull(),
    sequence: integer('sequence').notNull(),
    senderBotId: text('sender_bot_id').notNull(),
    recipientBotId: text('recipient_bot_id').notNull(),
    /** Null from another device. */
    senderSessionId: text('sender_session_id'),
    recipientSessionId: text('recipient_session_id'),
    senderName: text('sender_name'),
    recipientName: text('recipient_name'),
    /** Set: never confirmed to another device. */
    bridgeSessionId: text('bridge_session_id'),
    content: text('content').notNull(),
    deliveryStatus: text('delivery_status', { enum: ['pending', 'delivered', 'failed'] })
      .notNull()
      .default('pending'),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('bot_direct_messages_sequence_idx').on(table.threadId, table.sequence),
    index('bot_direct_messages_recipient_idx').on(table.recipientSessionId),
  ],
)

/** One row per group chat kept on this computer. */
export const botGroups = sqliteTable('bot_groups', {
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  /** "all" at creation. */
  replyMode: text('reply_mode').notNull().default('all'),
  projectDir: text('project_dir'),
  createdAt: integer('created_at').notNull(),
  updatedAt: integer('updated_at').notNull(),
})

/** One row per bot in a group. */
export const botGroupMembers = sqliteTable(
  'bot_group_members',
  {
    groupId: text('group_id')
      .notNull()
      .references(() => botGroups.id, { onDelete: 'cascade' }),
    botId: text('bot_id').notNull(),
    /** Order, from 0. */
    position: integer('position').notNull(),
    lastSeenSequence: integer('last_seen_sequence').notNull().default(0),
    joinedAt: integer('joined_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.groupId, table.botId] })],
)

/** One row per entry of a group's timeline. */
export const botGroupMessages = sqliteTable(
  'bot_group_messages',
  {
    id: text('id').primaryKey(),
    groupId: text('group_id')
      .notNull()
      .references(() => botGroups.id, { onDelete: 'cascade' }),
    sequence: integer('sequence').notNull(),
    kind: text('kind', { enum: ['message', 'notice', 'round-end'] })
      .notNull()
      .default('message'),
    authorKind: text('author_kind', { enum: ['user', 'bot', 'system'] }).notNull(),
    authorBotId: text('author_bot_id'),
    authorName: text('author_name'),
    content: text('content').notNull().default(''),
    noticeCode: text('notice_code', { enum: ['member-joined', 'member-failed', 'member-timeout', 'plan-stopped'] }),
    runtimeFailureCode: text('runtime_failure_code'),
    planId: text('plan_id'),
    /** JSON {all, botIds}. */
    mentions: text('mentions'),
    /** JSON list of attachments. */
    attachments: text('attachments').notNull().default('[]'),
    threadRootId: text('thread_root_id'),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [uniqueIndex('bot_group_messages_sequence_idx').on(table.groupId, table.sequence)],
)

/** One row per plan of a group. */
export const botGroupPlans = sqliteTable(
  'bot_group_plans',
  {
    id: text('id').primaryKey(),
    groupId: text('group_id')
      .notNull()
      .references(() => botGroups.id, { onDelete: 'cascade' }),
    organizerBotId: text('organizer_bot_id').notNull(),
    /** "proposed", "running", "waiting", "stopped", "superseded", "dismissed" or finished. */
    status: text('status').notNull().default('proposed'),
    currentStep: integer('current_step'),
    workDir: text('work_dir'),
    branch: text('branch'),
    createdAt: integer('created_at').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [index('bot_group_plans_group_idx').on(table.groupId, table.status)],
)

/** One row per step of a plan. */
export const botGroupPlanSteps = sqliteTable(
  'bot_group_plan_steps',
  {
    planId: text('plan_id')
      .notNull()
      .references(() => botGroupPlans.id, { onDelete: 'cascade' }),
    /** 0, 1, 2 ... without gaps; negative for a moment inside a removal. */
    position: integer('position').notNull(),
    botId: text('bot_id').notNull(),
    task: text('task').notNull(),
    status: text('status', { enum: ['pending', 'running', 'done', 'failed'] })
      .notNull()
      .default('pending'),
    startedAt: integer('started_at'),
    finishedAt: integer('finished_at'),
    resultMessageId: text('result_message_id'),
  },
  (table) => [primaryKey({ columns: [table.planId, table.position] })],
)
