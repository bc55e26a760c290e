-- Messages that came from chats. One that the platform sends again is known by its row after its answer has gone there, too.
CREATE TABLE im_replies (
  client_id TEXT PRIMARY KEY NOT NULL,
  session_id TEXT NOT NULL,
  channel TEXT NOT NULL,
  bot_context_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  scope_key TEXT NOT NULL DEFAULT '',
  user_message_id TEXT,
  live_message_id TEXT,
  sent_chars INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  done_at INTEGER
);
