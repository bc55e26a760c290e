/*
 * Writes one row of sessions from a loosely typed record. Each value is read through a check or a
 * fixed conversion before the statement is prepared, so a record that fails a check writes
 * nothing. There is no transaction in here: a caller that writes more along with the session has
 * to wrap both.
 */
import type { Database } from 'better-sqlite3'
import { type Args, expectId, expectString, expectTimestamp, nullableString } from './transactionArguments'

/** Inserts a new session. All that the record does not name begins empty. */
export function insertSessionRow(connection: Database, session: Args): void {
  const text = (field: string) => expectString(session[field], `session.${field}`)
  const textOrNull = (field: string) => nullableString(session[field], `session.${field}`)
  const time = (field: string) => expectTimestamp(session[field], `session.${field}`)
  // SQLite has no boolean and better-sqlite3 refuses to bind one, hence 1 or 0 for fastMode. Only
  // a real true turns it on; a missing value or the text 'true' gives 0.
  const row = {
    id: expectId(session.id, 'session.id'),
    title: text('title'),
    workspaceKind: text('workspaceKind'),
    model: text('model'),
    effort: text('effort'),
    permissionMode: text('permissionMode'),
    agentKind: text('agentKind'),
    extraDirs: text('extraDirs'),
    source: text('source'),
    createdAt: time('createdAt'),
    updatedAt: time('updatedAt'),
    workingDir: textOrNull('workingDir'),
    parentSessionId: textOrNull('parentSessionId'),
    remoteHostId: textOrNull('remoteHostId'),
    agentDeviceId: textOrNull('agentDeviceId'),
    providerId: textOrNull('providerId'),
    fastMode: session.fastMode === true ? 1 : 0,
  }
  connection
    .prepare(
      `INSERT INTO sessions (
         id, title, status, source, working_dir, workspace_kind, extra_dirs, agent_kind, model, effort, fast_mode,
         permission_mode, plan_mode_enabled, provider_id, remote_host_id, agent_device_id, parent_session_id, total_token_usage,
         total_cost_usd, context_tokens, context_window, created_at, updated_at
       ) VALUES (
         @id, @title, 'active', @source, @workingDir, @workspaceKind, @extraDirs, @agentKind, @model, @effort, @fastMode,
         @permissionMode, 0, @providerId, @remoteHostId, @agentDeviceId, @parentSessionId, 0, 0, 0, 0, @createdAt, @updatedAt
       )`,
    )
    .run(row)
}
