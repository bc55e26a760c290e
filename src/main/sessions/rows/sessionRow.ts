/*
 * Names the columns that a read of `sessions` takes and turns such a row into the form that is
 * handed out. The aliases in the SQL have to match the fields of the stored type, because a
 * query's result is merely declared to be of that type. The conversion then replaces what the
 * database can't express, such as flags and times.
 */
import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'

/** What a read of `sessions` selects, so that a row can be shown. */
export const SESSION_COLUMNS = `sessions.id, title, working_dir AS workingDir, workspace_kind AS workspaceKind, model, effort,
  permission_mode AS permissionMode, provider_id AS providerId, status, agent_kind AS agentKind,
  sdk_session_id AS sdkSessionId, fast_mode AS fastMode, plan_mode_enabled AS planMode, source,
  context_tokens AS contextTokens, context_window AS contextWindow, active_turn_started_at AS turnStartedAt,
  last_turn_ended_at AS turnEndedAt, pinned_at AS pinnedAt, user_send_at AS lastUserSendAt,
  sessions.created_at AS createdAt, updated_at AS updatedAt, list_preview AS preview, list_message_count AS messageCount`

/**
 * Flags are 0 or 1 and times are numbers of milliseconds here. A new field needs its column in
 * `SESSION_COLUMNS` too, otherwise it is undefined at run time although the type promises it.
 */
export interface StoredSession {
  readonly id: string
  /** Empty until the session has a title. */
  readonly title: string
  readonly workingDir: string | null
  readonly workspaceKind: SessionRow['workspaceKind']
  readonly model: string | null
  readonly effort: string
  readonly permissionMode: string
  readonly providerId: string | null
  readonly status: SessionStatus
  readonly agentKind: StoredAgentKind
  readonly sdkSessionId: string | null
  readonly fastMode: 0 | 1
  readonly planMode: 0 | 1
  readonly source: string
  readonly contextTokens: number
  readonly contextWindow: number
  readonly turnStartedAt: number | null
  readonly turnEndedAt: number | null
  readonly pinnedAt: number | null
  readonly lastUserSendAt: number | null
  readonly createdAt: number
  readonly updatedAt: number
  /** Null while it has to be worked out anew, like the count. */
  readonly preview: string | null
  readonly messageCount: number | null
}

/**
 * The converted fields stand after the spread so that they win over the raw ones. Empty title,
 * effort and preview become null, whereas a missing folder or model becomes an empty text.
 */
export function toSessionRow(stored: StoredSession): SessionRow {
  return {
    ...stored,
    title: stored.title || null,
    workingDir: stored.workingDir ?? '',
    model: stored.model ?? '',
    effort: stored.effort || null,
    fastMode: stored.fastMode === 1,
    planMode: stored.planMode === 1,
    turnStartedAt: toIso(stored.turnStartedAt),
    turnEndedAt: toIso(stored.turnEndedAt),
    pinnedAt: toIso(stored.pinnedAt),
    lastUserSendAt: toIso(stored.lastUserSendAt),
    createdAt: new Date(stored.createdAt).toISOString(),
    updatedAt: new Date(stored.updatedAt).toISOString(),
    preview: stored.preview || null,
    messageCount: stored.messageCount ?? 0,
  }
}

/**
 * Compares with null and not for truth, so that time 0 gives 1970-01-01T00:00:00.000Z and not
 * null.
 */
function toIso(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString()
}
