-- The whole schema of an owner's database. Applied once and never edited: a change is a new migration.

CREATE TABLE migration_meta (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL
);

CREATE TABLE migration_history (
  seq INTEGER PRIMARY KEY NOT NULL,
  file_name TEXT NOT NULL,
  content_hash TEXT NOT NULL,
  applied_at INTEGER NOT NULL
);

CREATE TABLE sessions (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'active',
  source TEXT NOT NULL DEFAULT 'desktop',
  working_dir TEXT,
  worktree_path TEXT,
  workspace_kind TEXT NOT NULL DEFAULT 'project',
  extra_dirs TEXT NOT NULL DEFAULT '[]',
  writable_dirs TEXT,
  agent_kind TEXT NOT NULL DEFAULT 'cc',
  model TEXT,
  effort TEXT NOT NULL DEFAULT '',
  fast_mode INTEGER NOT NULL DEFAULT 0,
  permission_mode TEXT NOT NULL DEFAULT 'ask',
  plan_mode_enabled INTEGER NOT NULL DEFAULT 0,
  provider_id TEXT,
  sdk_session_id TEXT,
  remote_host_id TEXT,
  agent_device_id TEXT,
  parent_session_id TEXT,
  forked_at_message_id TEXT,
  orca_role TEXT,
  orca_remote_lead TEXT,
  total_token_usage INTEGER NOT NULL DEFAULT 0,
  total_cost_usd REAL NOT NULL DEFAULT 0,
  context_tokens INTEGER NOT NULL DEFAULT 0,
  context_window INTEGER NOT NULL DEFAULT 0,
  context_window_runtime INTEGER,
  codex_plan_json TEXT,
  codex_history_has_product_prompt INTEGER,
  summary TEXT,
  list_preview TEXT,
  list_preview_role TEXT,
  list_message_count INTEGER,
  im_default_route TEXT,
  im_bot_context_id TEXT,
  im_user_id TEXT,
  feishu_bot_app_id TEXT,
  feishu_open_id TEXT,
  cleared_at INTEGER,
  pinned_at INTEGER,
  hidden_at INTEGER,
  user_send_at INTEGER,
  active_turn_started_at INTEGER,
  last_turn_ended_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE messages (
  id TEXT PRIMARY KEY NOT NULL,
  session_id TEXT NOT NULL,
  client_id TEXT NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  tool_use_id TEXT,
  agent_meta TEXT,
  agent_kind TEXT,
  created_at INTEGER NOT NULL,
  rewind_at INTEGER
);

CREATE TABLE messages_fts_rows (
  fts_rowid INTEGER PRIMARY KEY NOT NULL,
  message_id TEXT NOT NULL
);

CREATE TABLE agent_input_queue_snapshots (
  session_id TEXT PRIMARY KEY NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE subagent_runs (
  id TEXT PRIMARY KEY NOT NULL,
  session_id TEXT NOT NULL,
  provider TEXT NOT NULL,
  logical_agent_id TEXT NOT NULL,
  parent_tool_use_id TEXT,
  aliases TEXT NOT NULL DEFAULT '[]',
  provider_run_ids TEXT NOT NULL DEFAULT '[]',
  task_type TEXT,
  capabilities TEXT NOT NULL DEFAULT '{}',
  activity TEXT NOT NULL DEFAULT '[]',
  started_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER
);

CREATE TABLE subagent_run_aliases (
  run_id TEXT NOT NULL,
  alias TEXT NOT NULL,
  session_id TEXT NOT NULL,
  provider TEXT NOT NULL,
  PRIMARY KEY (run_id, alias)
);

CREATE TABLE task_tags (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  name_customized INTEGER NOT NULL DEFAULT 0,
  color TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 1,
  favorite_order INTEGER,
  sort_order INTEGER
);

CREATE TABLE session_task_tags (
  session_id TEXT NOT NULL,
  tag_id TEXT NOT NULL,
  PRIMARY KEY (session_id, tag_id)
);

CREATE TABLE session_pr_refs (
  id TEXT PRIMARY KEY NOT NULL,
  session_id TEXT NOT NULL,
  owner TEXT NOT NULL,
  repo TEXT NOT NULL,
  pr_number INTEGER NOT NULL,
  url TEXT NOT NULL,
  first_seen_at INTEGER NOT NULL,
  last_seen_at INTEGER NOT NULL
);

CREATE TABLE recent_workdirs (
  path TEXT PRIMARY KEY NOT NULL,
  last_used_at INTEGER NOT NULL
);

CREATE TABLE project_aliases (
  project_key TEXT PRIMARY KEY NOT NULL,
  alias TEXT NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE embedding_jobs (
  id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  source TEXT NOT NULL,
  source_id TEXT NOT NULL,
  chunk_index INTEGER NOT NULL DEFAULT 0,
  model_id TEXT NOT NULL,
  vec_table TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  scheduled_at INTEGER NOT NULL
);

CREATE TABLE embedding_meta (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL
);

CREATE TABLE daily_spend (
  day TEXT NOT NULL,
  cost_currency TEXT,
  cost_usd REAL NOT NULL DEFAULT 0,
  cost_amount REAL NOT NULL DEFAULT 0,
  cost_is_approximate INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (day, cost_currency)
);

CREATE TABLE daily_session_usage (
  day TEXT NOT NULL,
  session_id TEXT NOT NULL,
  tokens INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (day, session_id)
);

CREATE TABLE daily_model_usage (
  day TEXT NOT NULL,
  agent_kind TEXT NOT NULL,
  model TEXT NOT NULL,
  cost_currency TEXT NOT NULL,
  cost_kind TEXT NOT NULL DEFAULT 'actual-cost',
  cost_amount REAL NOT NULL DEFAULT 0,
  cost_is_approximate INTEGER NOT NULL DEFAULT 0,
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_create_tokens INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (day, agent_kind, model, cost_currency, cost_kind)
);

CREATE TABLE account_usage_snapshots (
  agent_kind TEXT PRIMARY KEY NOT NULL,
  snapshot TEXT NOT NULL
);

CREATE TABLE custom_providers (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  runtimes TEXT NOT NULL,
  auth TEXT,
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE custom_mcp_servers (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  transport TEXT NOT NULL,
  url TEXT NOT NULL,
  headers TEXT NOT NULL DEFAULT '{}',
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE skill_usage_sources (
  raw_file_path TEXT PRIMARY KEY NOT NULL,
  analyzer_version TEXT NOT NULL,
  agent_kind TEXT NOT NULL,
  session_id TEXT NOT NULL DEFAULT '',
  sdk_session_id TEXT NOT NULL DEFAULT '',
  mtime_ms REAL NOT NULL,
  size_bytes INTEGER NOT NULL,
  last_scanned_at INTEGER NOT NULL,
  status TEXT NOT NULL,
  error TEXT
);

CREATE TABLE skill_usage_exposures (
  id TEXT NOT NULL,
  analyzer_version TEXT NOT NULL,
  raw_file_path TEXT NOT NULL,
  raw_line_no INTEGER NOT NULL,
  session_id TEXT NOT NULL DEFAULT '',
  sdk_session_id TEXT NOT NULL DEFAULT '',
  agent_kind TEXT NOT NULL,
  skill_name TEXT NOT NULL,
  skill_path TEXT,
  skill_document_hash TEXT,
  exposure_content_hash TEXT,
  document_hash_source TEXT NOT NULL DEFAULT 'unavailable',
  source TEXT NOT NULL,
  tool_use_id TEXT,
  seen_at INTEGER NOT NULL,
  tool_call_count INTEGER NOT NULL DEFAULT 0,
  repeated_tool_call_count INTEGER NOT NULL DEFAULT 0,
  tool_error_count INTEGER NOT NULL DEFAULT 0,
  command_call_count INTEGER NOT NULL DEFAULT 0,
  command_failure_count INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (id, analyzer_version)
);

CREATE TABLE ghost_cards (
  call_id TEXT PRIMARY KEY NOT NULL,
  ghost_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  html TEXT NOT NULL,
  height INTEGER NOT NULL,
  v INTEGER NOT NULL DEFAULT 1,
  updated_at INTEGER NOT NULL
);

CREATE TABLE plugin_task_requests (
  id TEXT PRIMARY KEY NOT NULL,
  plugin_id TEXT NOT NULL,
  operation TEXT NOT NULL,
  payload TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 1
);

CREATE TABLE media_blobs (
  hash TEXT PRIMARY KEY NOT NULL,
  ext TEXT NOT NULL,
  bytes INTEGER NOT NULL,
  is_cache INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  last_access_at INTEGER NOT NULL
);

CREATE TABLE media_refs (
  id TEXT PRIMARY KEY NOT NULL,
  hash TEXT NOT NULL,
  ref_kind TEXT NOT NULL,
  ref_id TEXT NOT NULL,
  origin_session_id TEXT,
  origin_kind TEXT,
  origin_id TEXT,
  label TEXT,
  created_at INTEGER NOT NULL
);

CREATE TABLE media_invocations (
  id TEXT PRIMARY KEY NOT NULL,
  owner TEXT NOT NULL,
  model_id TEXT NOT NULL,
  capability TEXT NOT NULL,
  guide_revision TEXT NOT NULL,
  guide_json TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'prepared',
  task_id TEXT,
  response_json TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE shared_task_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  shared_task_id TEXT NOT NULL,
  session_id TEXT NOT NULL REFERENCES sessions (id) ON DELETE CASCADE,
  revision INTEGER NOT NULL,
  kind TEXT NOT NULL,
  terminal INTEGER NOT NULL,
  snapshot TEXT,
  recorded_at INTEGER NOT NULL
);

CREATE TABLE im_bindings (
  channel TEXT NOT NULL,
  bot_context_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  scope_key TEXT NOT NULL DEFAULT '',
  target_session_id TEXT NOT NULL,
  attached_at INTEGER NOT NULL,
  attached_via_card_message_id TEXT,
  PRIMARY KEY (channel, bot_context_id, user_id, scope_key)
);

CREATE TABLE hook_group_messages (
  id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  provider TEXT NOT NULL,
  chat_id TEXT NOT NULL,
  thread_id TEXT NOT NULL DEFAULT '',
  message_id TEXT NOT NULL,
  chat_name TEXT,
  author TEXT NOT NULL DEFAULT '',
  is_bot INTEGER NOT NULL DEFAULT 0,
  text TEXT NOT NULL DEFAULT '',
  file_names TEXT,
  sent_at INTEGER NOT NULL,
  created_at INTEGER NOT NULL
);

CREATE TABLE hook_group_message_stats (
  provider TEXT PRIMARY KEY NOT NULL,
  row_count INTEGER NOT NULL DEFAULT 0,
  text_bytes INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE hook_group_context_cursors (
  provider TEXT NOT NULL,
  cursor_key TEXT NOT NULL,
  cursor_id INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (provider, cursor_key)
);

CREATE TABLE wechat_sync_state (
  binding_epoch TEXT PRIMARY KEY NOT NULL,
  is_active INTEGER NOT NULL DEFAULT 0,
  sync_cursor TEXT NOT NULL DEFAULT '',
  last_poll_at INTEGER,
  last_error_code TEXT,
  updated_at INTEGER NOT NULL
);

CREATE TABLE wechat_inbox (
  id TEXT PRIMARY KEY NOT NULL,
  binding_epoch TEXT NOT NULL REFERENCES wechat_sync_state (binding_epoch) ON DELETE CASCADE,
  platform_message_id TEXT NOT NULL,
  platform_seq INTEGER NOT NULL,
  platform_created_at INTEGER NOT NULL,
  peer_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  conversation_epoch INTEGER NOT NULL,
  payload_json TEXT NOT NULL,
  context_nonce TEXT NOT NULL,
  context_ciphertext TEXT NOT NULL,
  context_tag TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  lease_until INTEGER,
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error_code TEXT,
  received_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL
);

CREATE TABLE wechat_outbox (
  id TEXT PRIMARY KEY NOT NULL,
  binding_epoch TEXT NOT NULL REFERENCES wechat_sync_state (binding_epoch) ON DELETE CASCADE,
  task_id TEXT NOT NULL,
  client_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  chunk_index INTEGER NOT NULL,
  text TEXT NOT NULL DEFAULT '',
  media_json TEXT,
  status TEXT NOT NULL DEFAULT 'pending',
  attempts INTEGER NOT NULL DEFAULT 0,
  next_retry_at INTEGER NOT NULL,
  created_at INTEGER NOT NULL
);

CREATE TABLE wechat_file_attachments (
  id TEXT PRIMARY KEY NOT NULL,
  binding_epoch TEXT NOT NULL REFERENCES wechat_sync_state (binding_epoch) ON DELETE CASCADE,
  task_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  abs_path TEXT NOT NULL,
  original_name TEXT NOT NULL,
  mime_type TEXT NOT NULL,
  bytes INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'staged',
  promoted_at INTEGER,
  created_at INTEGER NOT NULL
);

CREATE TABLE bot_profiles (
  id TEXT PRIMARY KEY NOT NULL,
  display_name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  avatar TEXT NOT NULL DEFAULT '',
  avatar_color TEXT NOT NULL DEFAULT '',
  status TEXT NOT NULL DEFAULT 'active',
  current_version INTEGER NOT NULL DEFAULT 1,
  canonical_session_id TEXT,
  hidden_at INTEGER,
  attention_reason TEXT,
  attention_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE bot_profile_versions (
  bot_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  capabilities_json TEXT NOT NULL,
  identity_source TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (bot_id, version)
);

CREATE TABLE bot_session_links (
  id TEXT PRIMARY KEY NOT NULL,
  bot_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  role TEXT NOT NULL,
  route_key TEXT,
  profile_version INTEGER NOT NULL,
  archived_at INTEGER,
  created_at INTEGER NOT NULL
);

CREATE TABLE bot_runtime_snapshots (
  id TEXT PRIMARY KEY NOT NULL,
  bot_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  profile_version INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'prepared',
  applied_at INTEGER,
  failed_at INTEGER,
  failure_json TEXT
);

CREATE TABLE bot_lifecycle_events (
  id TEXT PRIMARY KEY NOT NULL,
  bot_id TEXT NOT NULL,
  session_id TEXT,
  event_type TEXT NOT NULL,
  payload_json TEXT NOT NULL DEFAULT '{}',
  created_at INTEGER NOT NULL
);

CREATE TABLE bot_delegations (
  id TEXT PRIMARY KEY NOT NULL,
  requesting_bot_id TEXT NOT NULL,
  target_bot_id TEXT,
  parent_session_id TEXT,
  child_session_id TEXT,
  title TEXT NOT NULL,
  objective TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued',
  result_summary TEXT,
  last_error TEXT,
  depth INTEGER NOT NULL DEFAULT 0,
  target_profile_version INTEGER,
  run_sequence INTEGER NOT NULL DEFAULT 1,
  pending_interaction_json TEXT,
  permission_snapshot_json TEXT NOT NULL DEFAULT '{}',
  created_at INTEGER NOT NULL,
  accepted_at INTEGER,
  completed_at INTEGER,
  completion_delivered_at INTEGER,
  updated_at INTEGER NOT NULL
);

CREATE TABLE bot_direct_message_threads (
  id TEXT PRIMARY KEY NOT NULL,
  first_bot_id TEXT NOT NULL,
  second_bot_id TEXT NOT NULL,
  message_count INTEGER NOT NULL DEFAULT 0,
  max_messages INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'active',
  close_reason TEXT,
  blocked_until INTEGER,
  closed_at INTEGER
);

CREATE TABLE bot_direct_messages (
  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL,
  sequence INTEGER NOT NULL,
  sender_bot_id TEXT NOT NULL,
  recipient_bot_id TEXT NOT NULL,
  sender_session_id TEXT,
  recipient_session_id TEXT,
  sender_name TEXT,
  recipient_name TEXT,
  bridge_session_id TEXT,
  content TEXT NOT NULL,
  delivery_status TEXT NOT NULL DEFAULT 'pending',
  created_at INTEGER NOT NULL
);

CREATE TABLE bot_groups (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  reply_mode TEXT NOT NULL DEFAULT 'all',
  project_dir TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE bot_group_members (
  group_id TEXT NOT NULL REFERENCES bot_groups (id) ON DELETE CASCADE,
  bot_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  last_seen_sequence INTEGER NOT NULL DEFAULT 0,
  joined_at INTEGER NOT NULL,
  PRIMARY KEY (group_id, bot_id)
);

CREATE TABLE bot_group_messages (
  id TEXT PRIMARY KEY NOT NULL,
  group_id TEXT NOT NULL REFERENCES bot_groups (id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL,
  kind TEXT NOT NULL DEFAULT 'message',
  author_kind TEXT NOT NULL,
  author_bot_id TEXT,
  author_name TEXT,
  content TEXT NOT NULL DEFAULT '',
  notice_code TEXT,
  runtime_failure_code TEXT,
  plan_id TEXT,
  mentions TEXT,
  attachments TEXT NOT NULL DEFAULT '[]',
  thread_root_id TEXT,
  created_at INTEGER NOT NULL
);

CREATE TABLE bot_group_plans (
  id TEXT PRIMARY KEY NOT NULL,
  group_id TEXT NOT NULL REFERENCES bot_groups (id) ON DELETE CASCADE,
  organizer_bot_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'proposed',
  current_step INTEGER,
  work_dir TEXT,
  branch TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE bot_group_plan_steps (
  plan_id TEXT NOT NULL REFERENCES bot_group_plans (id) ON DELETE CASCADE,
  position INTEGER NOT NULL,
  bot_id TEXT NOT NULL,
  task TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  started_at INTEGER,
  finished_at INTEGER,
  result_message_id TEXT,
  PRIMARY KEY (plan_id, position)
);

CREATE TABLE schedules (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  prompt TEXT NOT NULL DEFAULT '',
  kind TEXT NOT NULL DEFAULT 'cron',
  cron_expr TEXT NOT NULL,
  timezone TEXT NOT NULL,
  recurring INTEGER NOT NULL DEFAULT 1,
  manual INTEGER NOT NULL DEFAULT 0,
  interval_ms INTEGER,
  agent_kind TEXT NOT NULL DEFAULT 'claude-code',
  model_agent_kind TEXT,
  model TEXT,
  provider_id TEXT,
  effort TEXT,
  fast_mode INTEGER,
  workspace_kind TEXT NOT NULL DEFAULT 'project',
  working_dir TEXT,
  use_worktree INTEGER NOT NULL DEFAULT 0,
  target_session_id TEXT,
  persistent_session INTEGER,
  silent_when_idle INTEGER,
  pre_run_hook TEXT,
  notify_desktop INTEGER NOT NULL DEFAULT 1,
  notify_feishu INTEGER NOT NULL DEFAULT 0,
  notify_wecom_group INTEGER NOT NULL DEFAULT 0,
  expire_at INTEGER,
  execution_mode TEXT NOT NULL DEFAULT 'agent',
  script_config TEXT,
  status TEXT NOT NULL DEFAULT 'active',
  next_fire_at INTEGER,
  last_fired_at INTEGER,
  source TEXT,
  project_config_id TEXT,
  legacy_session_fallback INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE schedule_runs (
  id TEXT PRIMARY KEY NOT NULL,
  schedule_id TEXT NOT NULL,
  session_id TEXT,
  fired_at INTEGER NOT NULL,
  finished_at INTEGER,
  status TEXT NOT NULL,
  error_msg TEXT,
  cost_usd REAL NOT NULL DEFAULT 0,
  estimated_value_usd REAL NOT NULL DEFAULT 0,
  cost_amount REAL NOT NULL DEFAULT 0,
  estimated_value_amount REAL NOT NULL DEFAULT 0,
  cost_currency TEXT,
  cost_is_approximate INTEGER NOT NULL DEFAULT 0,
  cost_attribution TEXT NOT NULL DEFAULT 'exact',
  result_text TEXT,
  pre_run_hook_result TEXT,
  read_at INTEGER,
  heartbeat_at INTEGER
);

CREATE TABLE session_goals (
  session_id TEXT PRIMARY KEY NOT NULL,
  objective TEXT NOT NULL,
  status TEXT NOT NULL,
  budget_tokens INTEGER,
  max_turns INTEGER,
  no_progress_limit INTEGER,
  turns_used INTEGER NOT NULL DEFAULT 0,
  tokens_used INTEGER NOT NULL DEFAULT 0,
  no_progress_streak INTEGER NOT NULL DEFAULT 0,
  usage_reset_at INTEGER,
  last_reason TEXT,
  agent_kind TEXT NOT NULL,
  started_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE orca_teams (
  id TEXT PRIMARY KEY NOT NULL,
  lead_session_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'active',
  completed_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE orca_workers (
  id TEXT PRIMARY KEY NOT NULL,
  team_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'idle',
  label TEXT,
  worktree_branch TEXT,
  role TEXT,
  focused INTEGER NOT NULL DEFAULT 0,
  idle_since INTEGER,
  execution_device_id TEXT,
  remote_session_id TEXT,
  last_bridged_message_id TEXT,
  pending_remote_report TEXT,
  remote_stop_confirmed_at INTEGER,
  remote_released_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE orca_worker_creation_reservations (
  id TEXT PRIMARY KEY NOT NULL,
  team_id TEXT NOT NULL,
  label TEXT NOT NULL,
  hard_limit INTEGER NOT NULL,
  expires_at INTEGER NOT NULL
);

CREATE TABLE orca_remote_opens (
  device_id TEXT NOT NULL,
  remote_session_id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (device_id, remote_session_id)
);

CREATE INDEX sessions_status_updated_idx ON sessions (status, updated_at, id);
CREATE INDEX sessions_sdk_session_idx ON sessions (sdk_session_id);
CREATE INDEX sessions_im_conversation_idx ON sessions (source, im_bot_context_id, im_user_id);
CREATE UNIQUE INDEX messages_session_client_idx ON messages (session_id, client_id);
CREATE INDEX messages_session_created_idx ON messages (session_id, created_at);
CREATE INDEX messages_session_role_idx ON messages (session_id, role, created_at);
CREATE INDEX messages_session_tool_use_idx ON messages (session_id, tool_use_id);
CREATE UNIQUE INDEX messages_fts_rows_message_idx ON messages_fts_rows (message_id);
CREATE INDEX subagent_runs_session_idx ON subagent_runs (session_id, started_at, id);
CREATE INDEX subagent_run_aliases_lookup_idx ON subagent_run_aliases (session_id, provider, alias);
CREATE INDEX session_task_tags_tag_idx ON session_task_tags (tag_id);
CREATE UNIQUE INDEX session_pr_refs_identity_idx ON session_pr_refs (session_id, owner, repo, pr_number);
CREATE UNIQUE INDEX embedding_jobs_identity_idx ON embedding_jobs (source, source_id, chunk_index, model_id, vec_table);
CREATE INDEX embedding_jobs_due_idx ON embedding_jobs (status, scheduled_at);
CREATE INDEX skill_usage_exposures_skill_idx ON skill_usage_exposures (skill_name, analyzer_version, seen_at);
CREATE INDEX skill_usage_exposures_file_idx ON skill_usage_exposures (raw_file_path);
CREATE INDEX ghost_cards_session_idx ON ghost_cards (session_id);
CREATE INDEX ghost_cards_updated_idx ON ghost_cards (updated_at);
CREATE INDEX plugin_task_requests_plugin_idx ON plugin_task_requests (plugin_id, operation);
CREATE INDEX media_blobs_cache_idx ON media_blobs (is_cache, last_access_at);
CREATE INDEX media_refs_hash_idx ON media_refs (hash);
CREATE INDEX media_refs_holder_idx ON media_refs (ref_kind, ref_id);
CREATE INDEX media_invocations_owner_idx ON media_invocations (owner, state, updated_at);
CREATE UNIQUE INDEX shared_task_events_revision_idx ON shared_task_events (shared_task_id, kind, revision);
CREATE INDEX shared_task_events_session_idx ON shared_task_events (session_id, id);
CREATE UNIQUE INDEX im_bindings_target_idx ON im_bindings (target_session_id);
CREATE UNIQUE INDEX hook_group_messages_message_idx ON hook_group_messages (provider, chat_id, message_id);
CREATE INDEX hook_group_messages_window_idx ON hook_group_messages (provider, chat_id, thread_id, id);
CREATE UNIQUE INDEX wechat_sync_state_active_idx ON wechat_sync_state (is_active) WHERE is_active = 1;
CREATE UNIQUE INDEX wechat_inbox_platform_idx ON wechat_inbox (binding_epoch, platform_message_id);
CREATE INDEX wechat_inbox_status_idx ON wechat_inbox (binding_epoch, status, received_at);
CREATE INDEX wechat_inbox_peer_idx ON wechat_inbox (binding_epoch, peer_id, received_at);
CREATE INDEX wechat_outbox_due_idx ON wechat_outbox (binding_epoch, status, next_retry_at);
CREATE INDEX wechat_outbox_task_idx ON wechat_outbox (task_id);
CREATE INDEX wechat_file_attachments_task_idx ON wechat_file_attachments (binding_epoch, task_id);
CREATE INDEX bot_session_links_bot_idx ON bot_session_links (bot_id, role, archived_at);
CREATE INDEX bot_session_links_session_idx ON bot_session_links (session_id);
CREATE INDEX bot_delegations_requester_idx ON bot_delegations (requesting_bot_id, status);
CREATE INDEX bot_delegations_parent_idx ON bot_delegations (parent_session_id);
CREATE INDEX bot_delegations_child_idx ON bot_delegations (child_session_id);
CREATE UNIQUE INDEX bot_direct_message_threads_pair_idx ON bot_direct_message_threads (first_bot_id, second_bot_id);
CREATE UNIQUE INDEX bot_direct_messages_sequence_idx ON bot_direct_messages (thread_id, sequence);
CREATE INDEX bot_direct_messages_recipient_idx ON bot_direct_messages (recipient_session_id);
CREATE UNIQUE INDEX bot_group_messages_sequence_idx ON bot_group_messages (group_id, sequence);
CREATE INDEX bot_group_plans_group_idx ON bot_group_plans (group_id, status);
CREATE INDEX schedule_runs_schedule_idx ON schedule_runs (schedule_id, fired_at, id);
CREATE INDEX schedule_runs_status_idx ON schedule_runs (status);
CREATE INDEX schedule_runs_session_idx ON schedule_runs (session_id);
CREATE INDEX orca_teams_lead_idx ON orca_teams (lead_session_id, status);
CREATE INDEX orca_workers_team_idx ON orca_workers (team_id, created_at);
CREATE INDEX orca_workers_session_idx ON orca_workers (session_id);
CREATE INDEX orca_worker_creation_reservations_team_idx ON orca_worker_creation_reservations (team_id, expires_at);

CREATE VIRTUAL TABLE messages_fts USING fts5(
  message_id UNINDEXED, session_id UNINDEXED, role UNINDEXED, content,
  tokenize = 'porter unicode61'
);

CREATE VIRTUAL TABLE hook_group_messages_fts USING fts5(
  text, author, file_names,
  content = 'hook_group_messages', content_rowid = 'id', tokenize = 'trigram'
);

CREATE TRIGGER messages_fts_delete AFTER DELETE ON messages BEGIN
  DELETE FROM messages_fts
    WHERE rowid = (SELECT fts_rowid FROM messages_fts_rows WHERE message_id = OLD.id);
  DELETE FROM messages_fts_rows WHERE message_id = OLD.id;
END;

CREATE TRIGGER hook_group_messages_after_insert AFTER INSERT ON hook_group_messages BEGIN
  INSERT INTO hook_group_messages_fts (rowid, text, author, file_names)
    VALUES (NEW.id, NEW.text, NEW.author, NEW.file_names);
  INSERT OR IGNORE INTO hook_group_message_stats (provider) VALUES (NEW.provider);
  UPDATE hook_group_message_stats
    SET row_count = row_count + 1, text_bytes = text_bytes + length(CAST(NEW.text AS BLOB))
    WHERE provider = NEW.provider;
END;

CREATE TRIGGER hook_group_messages_after_delete AFTER DELETE ON hook_group_messages BEGIN
  INSERT INTO hook_group_messages_fts (hook_group_messages_fts, rowid, text, author, file_names)
    VALUES ('delete', OLD.id, OLD.text, OLD.author, OLD.file_names);
  UPDATE hook_group_message_stats
    SET row_count = row_count - 1, text_bytes = text_bytes - length(CAST(OLD.text AS BLOB))
    WHERE provider = OLD.provider;
END;

INSERT INTO task_tags (id, name, color, revision, favorite_order, sort_order) VALUES
  ('default:red', 'Red', 'red', 1, 0, 0), ('default:orange', 'Orange', 'orange', 1, 1, 1),
  ('default:yellow', 'Yellow', 'yellow', 1, 2, 2), ('default:green', 'Green', 'green', 1, 3, 3),
  ('default:blue', 'Blue', 'blue', 1, 4, 4), ('default:purple', 'Purple', 'purple', 1, 5, 5),
  ('default:gray', 'Gray', 'gray', 1, 6, 6);
