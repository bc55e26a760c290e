import { sql } from 'drizzle-orm'
import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { OUTBOX_KINDS } from '../transactions/wechat/wechatArguments'

/** One row per IM conversation bound to a session. */
export const imBindings = sqliteTable(
  'im_bindings',
  {
    channel: text('channel', { enum: ['feishu', 'telegram', 'discord', 'dingtalk', 'wecom', 'wechat'] }).notNull(),
    botContextId: text('bot_context_id').notNull(),
    userId: text('user_id').notNull(),
    /** Topic thread; empty for the chat. */
    scopeKey: text('scope_key').notNull().default(''),
    targetSessionId: text('target_session_id').notNull(),
    attachedAt: integer('attached_at').notNull(),
    attachedViaCardMessageId: text('attached_via_card_message_id'),
  },
  (table) => [
    primaryKey({ columns: [table.channel, table.botContextId, table.userId, table.scopeKey] }),
    uniqueIndex('im_bindings_target_idx').on(table.targetSessionId),
  ],
)

/** One row per message from a chat. Those that are over stay for as long as a platform may send them again. */
export const imReplies = sqliteTable('im_replies', {
  /** Of the input that the message became. */
  clientId: text('client_id').primaryKey(),
  sessionId: text('session_id').notNull(),
  channel: text('channel').notNull(),
  botContextId: text('bot_context_id').notNull(),
  userId: text('user_id').notNull(),
  scopeKey: text('scope_key').notNull().default(''),
  /** The user's message on the platform. */
  userMessageId: text('user_message_id'),
  /** The message in which the answer grows. */
  liveMessageId: text('live_message_id'),
  /** So much of the answer is there for good. */
  sentChars: integer('sent_chars').notNull().default(0),
  createdAt: integer('created_at').notNull(),
  /** The last of the answer is there, or there will be none. */
  doneAt: integer('done_at'),
})

/** One row per session to which the user has given full access in a chat. A trigger ends it with that mode. */
export const imFullAccess = sqliteTable('im_full_access', {
  sessionId: text('session_id').primaryKey(),
  channel: text('channel').notNull(),
  botContextId: text('bot_context_id').notNull(),
  userId: text('user_id').notNull(),
  scopeKey: text('scope_key').notNull().default(''),
})

/** One row per recorded group message. */
export const hookGroupMessages = sqliteTable(
  'hook_group_messages',
  {
    /** Rising number; cursors are these ids. */
    id: integer('id').primaryKey({ autoIncrement: true }),
    provider: text('provider').notNull(),
    chatId: text('chat_id').notNull(),
    /** Topic; empty for the chat. */
    threadId: text('thread_id').notNull().default(''),
    messageId: text('message_id').notNull(),
    chatName: text('chat_name'),
    author: text('author').notNull().default(''),
    isBot: integer('is_bot', { mode: 'boolean' }).notNull().default(false),
    text: text('text').notNull().default(''),
    /** JSON list. */
    fileNames: text('file_names'),
    sentAt: integer('sent_at').notNull(),
    createdAt: integer('created_at').notNull(),
    /** The platform's id of a person. */
    authorId: text('author_id'),
  },
  (table) => [
    uniqueIndex('hook_group_messages_message_idx').on(table.provider, table.chatId, table.messageId),
    index('hook_group_messages_window_idx').on(table.provider, table.chatId, table.threadId, table.id),
  ],
)

/** One row per namespace, kept by triggers. */
export const hookGroupMessageStats = sqliteTable('hook_group_message_stats', {
  provider: text('provider').primaryKey(),
  rowCount: integer('row_count').notNull().default(0),
  textBytes: integer('text_bytes').notNull().default(0),
})

/** One row per conversation: the newest group message the agent was given. */
export const hookGroupContextCursors = sqliteTable(
  'hook_group_context_cursors',
  {
    provider: text('provider').notNull(),
    cursorKey: text('cursor_key').notNull(),
    cursorId: integer('cursor_id').notNull(),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.provider, table.cursorKey] })],
)

/** One row per WeChat binding epoch. */
export const wechatSyncState = sqliteTable(
  'wechat_sync_state',
  {
    bindingEpoch: text('binding_epoch').primaryKey(),
    isActive: integer('is_active', { mode: 'boolean' }).notNull().default(false),
    /** Poll cursor, at most 65536 characters. */
    syncCursor: text('sync_cursor').notNull().default(''),
    lastPollAt: integer('last_poll_at'),
    lastErrorCode: text('last_error_code'),
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [uniqueIndex('wechat_sync_state_active_idx').on(table.isActive).where(sql`${table.isActive} = 1`)],
)

/** One row per inbound message, a task. */
export const wechatInbox = sqliteTable(
  'wechat_inbox',
  {
    id: text('id').primaryKey(),
    bindingEpoch: text('binding_epoch')
      .notNull()
      .references(() => wechatSyncState.bindingEpoch, { onDelete: 'cascade' }),
    /** Platform id, at most 512 characters. */
    platformMessageId: text('platform_message_id').notNull(),
    platformSeq: integer('platform_seq').notNull(),
    platformCreatedAt: integer('platform_created_at').notNull(),
    peerId: text('peer_id').notNull(),
    sessionId: text('session_id').notNull(),
    conversationEpoch: integer('conversation_epoch').notNull(),
    payloadJson: text('payload_json').notNull(),
    contextNonce: text('context_nonce').notNull(),
    contextCiphertext: text('context_ciphertext').notNull(),
    contextTag: text('context_tag').notNull(),
    status: text('status', {
      enum: [
        'pending',
        'dispatching',
        'accepted_running',
        'delivery_pending',
        'completed',
        'interrupted',
        'cancelled',
        'expired',
        'failed_terminal',
      ],
    })
      .notNull()
      .default('pending'),
    leaseUntil: integer('lease_until'),
    attempts: integer('attempts').notNull().default(0),
    lastErrorCode: text('last_error_code'),
    receivedAt: integer('received_at').notNull(),
    /** Not before received_at. */
    expiresAt: integer('expires_at').notNull(),
  },
  (table) => [
    uniqueIndex('wechat_inbox_platform_idx').on(table.bindingEpoch, table.platformMessageId),
    index('wechat_inbox_status_idx').on(table.bindingEpoch, table.status, table.receivedAt),
    index('wechat_inbox_peer_idx').on(table.bindingEpoch, table.peerId, table.receivedAt),
  ],
)

/** One row per reply chunk. */
export const wechatOutbox = sqliteTable(
  'wechat_outbox',
  {
    id: text('id').primaryKey(),
    bindingEpoch: text('binding_epoch')
      .notNull()
      .references(() => wechatSyncState.bindingEpoch, { onDelete: 'cascade' }),
    taskId: text('task_id').notNull(),
    clientId: text('client_id').notNull(),
    kind: text('kind', { enum: OUTBOX_KINDS }).notNull(),
    chunkIndex: integer('chunk_index').notNull(),
    /** At most 16384 characters. */
    text: text('text').notNull().default(''),
    /** JSON list of {absPath, clientId}. */
    mediaJson: text('media_json'),
    /** "pending" until delivered. */
    status: text('status').notNull().default('pending'),
    attempts: integer('attempts').notNull().default(0),
    /** Due time; the commit time at first. */
    nextRetryAt: integer('next_retry_at').notNull(),
    createdAt: integer('created_at').notNull(),
  },
  (table) => [
    index('wechat_outbox_due_idx').on(table.bindingEpoch, table.status, table.nextRetryAt),
    index('wechat_outbox_task_idx').on(table.taskId),
  ],
)
