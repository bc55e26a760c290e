/*
 * Builds the select list for `sessions` from one table of names and columns, and turns a row read
 * with it into the form that is handed out. The table is checked against the stored type, so a
 * field without a column, or a column without a field, does not compile. The conversion leaves out
 * optional fields without a value and rewrites flags, times and empty texts.
 */
import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { parseJson } from '@marnu/maker-shared/records'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'

/** A column of `sessions`, or what it says, by the name it has here. */
const COLUMNS = {
  id: 'sessions.id',
  title: 'title',
  workingDir: 'working_dir',
  workspaceKind: 'workspace_kind',
  model: 'model',
  effort: 'effort',
  permissionMode: 'permission_mode',
  providerId: 'provider_id',
  status: 'status',
  agentKind: 'agent_kind',
  sdkSessionId: 'sdk_session_id',
  fastMode: 'fast_mode',
  planMode: 'plan_mode_enabled',
  source: 'source',
  contextTokens: 'context_tokens',
  contextWindow: 'context_window',
  turnStartedAt: 'active_turn_started_at',
  turnEndedAt: 'last_turn_ended_at',
  pinnedAt: 'pinned_at',
  lastUserSendAt: 'user_send_at',
  createdAt: 'sessions.created_at',
  updatedAt: 'updated_at',
  preview: 'list_preview',
  messageCount: 'list_message_count',
  parentSessionId: 'sessions.parent_session_id',
  extraDirs: 'extra_dirs',
  writableDirs: 'writable_dirs',
  hiddenAt: 'hidden_at',
  agentDeviceId: 'agent_device_id',
  remoteHostId: 'remote_host_id',
} as const satisfies Record<keyof StoredSession, string>

/** What a read of `sessions` selects, so that a row can be shown. */
export const SESSION_COLUMNS = Object.entries(COLUMNS)
  .map(([name, column]) => `${column} AS ${name}`)
  .join(', ')

/**
 * Holds the values as the database gives them: flags as 0 or 1, times in milliseconds, lists as
 * JSON text. Whoever adds a field has to add it to `COLUMNS` as well.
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
  /**
   * Null asks for a new count, while 0 is a finished count of a session without messages.
   */
  readonly messageCount: number | null
  readonly parentSessionId: string | null
  /** The JSON text of a list. */
  readonly extraDirs: string | null
  /**
   * Has the same form as `extraDirs` and is read by the same function.
   */
  readonly writableDirs: string | null
  readonly hiddenAt: number | null
  readonly agentDeviceId: string | null
  readonly remoteHostId: string | null
}

/**
 * These five are taken out of `stored` because the spread below would pass on their raw values and
 * nulls. `parentSessionId` is not among them and goes through as it is, also when it is null.
 */
export function toSessionRow({
  extraDirs,
  writableDirs,
  hiddenAt,
  agentDeviceId,
  remoteHostId,
  ...stored
}: StoredSession): SessionRow {
  // Order matters: the spread comes first, and the converted fields after it replace the raw ones
  // of the same name.
  return {
    ...stored,
    ...(hasFolders(extraDirs) && { extraDirs: readFolders(extraDirs) }),
    ...(hasFolders(writableDirs) && { writableDirs: readFolders(writableDirs) }),
    ...(hiddenAt !== null && { hiddenAt: toIso(hiddenAt) }),
    ...(agentDeviceId && { agentDeviceId }),
    ...(remoteHostId && { remoteHostId }),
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

/** Lists of sessions are long, and few have any. */
const hasFolders = (stored: string | null): stored is string => stored !== null && stored !== '[]'

/**
 * Bad entries are dropped and not reported: `["/a", 1]` gives one folder, and JSON that is no list
 * gives none.
 */
function readFolders(stored: string): readonly string[] {
  const folders = parseJson(stored)
  return Array.isArray(folders) ? folders.filter((folder) => typeof folder === 'string') : []
}

/**
 * Only null means that there is no time. 0 is a valid one and gives the beginning of 1970.
 */
function toIso(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString()
}
