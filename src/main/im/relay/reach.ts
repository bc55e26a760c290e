import path from 'node:path'
import { isWithin, realPath, resolveWriteTargetSync } from '@marnu/host-files/places'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { PermissionMode } from '@marnu/maker-shared/permissionModes'
import { parseJson } from '@marnu/maker-shared/records'
import type { DispatchOptions, RecentSession } from '@marnu/slack-hook-protocol/tasks'
import type { RelayProvider, TASK_REJECT_REASONS } from '@marnu/slack-hook-protocol/values'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { IS_LISTED, type SessionRecords } from '../../sessions'
import { RELAY_CONTEXT } from '../core/conversations'
import type { WorkspacePrefsOf } from './prefs'
import type { ModelsOf } from './queries'
import { HOOK_CHAT_WORKSPACE_ALIAS, type RelaySettingsStore, type Workspaces } from './settings'

const MAX_LISTED = 20
const MAX_LOOKED_AT = 100
const MAX_SESSION_TITLE_CHARS = 120

export interface ReachDeps {
  readonly provider: RelayProvider
  readonly settings: Pick<RelaySettingsStore, 'get'>
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'createSession'>
  readonly defaultsFor: () => Promise<{ readonly agentKind: AgentKind; readonly permissionMode: PermissionMode }>
  readonly modelsOf: ModelsOf
  /** What was chosen for a folder counts where the task itself names nothing. */
  readonly prefs: Pick<WorkspacePrefsOf, 'of'>
}

interface Row {
  readonly id: string
  readonly title: string
  readonly workingDir: string | null
  readonly workspaceKind: string
  readonly source: string
  readonly botContextId: string | null
  readonly extraDirs: string
  readonly writableDirs: string | null
  readonly lastActiveAt: number
}

/** Of a conversation on the relay that names no session. */
interface Wanted {
  readonly externalKey: string
  readonly workspace: string
  readonly options?: DispatchOptions | undefined
}

type Refusal = { readonly reason: (typeof TASK_REJECT_REASONS)[number] }

const COLUMNS = `id, title, working_dir AS workingDir, workspace_kind AS workspaceKind, source,
  im_bot_context_id AS botContextId, extra_dirs AS extraDirs, writable_dirs AS writableDirs,
  coalesce(user_send_at, updated_at) AS lastActiveAt`
/** Agents on other computers, and those that work for another agent, take no orders from here. */
const IS_USABLE = `status = 'active' AND remote_host_id IS NULL AND orca_role IS NOT 'worker' AND ${IS_LISTED}`

/** What the relay may reach: sessions in the folders that the user has chosen for it, and those without one that it began. */
export function createReach({ provider, settings, captureOwner, records, defaultsFor, modelsOf, prefs }: ReachDeps) {
  /** What X publishes comes from no folder, unless the user has chosen one for that. */
  function workspaces(): Workspaces {
    const { workspaces: all, defaultWorkspaces } = settings.get()
    if (provider !== 'x') return all
    return Object.fromEntries(Object.entries(all).filter(([alias]) => alias === defaultWorkspaces.x))
  }

  /** The name of the innermost chosen folder that holds the place, links followed. */
  function workspaceOf(place: string): string | undefined {
    const real = realPath(place)
    return Object.entries(workspaces())
      .map(([alias, folder]) => [alias, realPath(folder)] as const)
      .filter(([, folder]) => isWithin(folder, real))
      .toSorted(([, one], [, other]) => other.length - one.length)[0]?.[0]
  }

  /** Undefined for a session that is out of reach. */
  function aliasOf({ workingDir, workspaceKind, source, botContextId, extraDirs, writableDirs }: Row) {
    const others = [extraDirs, writableDirs].flatMap((list) => {
      const folders = parseJson(list ?? '[]')
      return Array.isArray(folders) ? folders.map(String) : []
    })
    // Its agent could be made to tell what lies there.
    if (others.some((folder) => workspaceOf(folder) === undefined)) return undefined
    if (workspaceKind !== 'dialogue') return workingDir ? workspaceOf(workingDir) : undefined
    return source === provider && botContextId === RELAY_CONTEXT ? HOOK_CHAT_WORKSPACE_ALIAS : undefined
  }

  const isKnown = (workspace: string) =>
    workspace === HOOK_CHAT_WORKSPACE_ALIAS || Object.hasOwn(workspaces(), workspace)

  async function begin({ externalKey, workspace, options: named = {} }: Wanted): Promise<string> {
    const owner = captureOwner()
    const options = { ...prefs.of(workspace), ...named }
    const folder = workspaces()[workspace]
    const defaults = await defaultsFor()
    const agentKind = AGENT_KINDS.find((kind) => kind === options.agentKind) ?? defaults.agentKind
    const chosen = modelsOf(agentKind).find(({ id }) => id === options.model)
    const sessionId = await records.createSession(
      {
        agentKind,
        permissionMode: settings.get().mode,
        ...{ model: chosen?.id ?? '', effort: options.effort ?? null },
        ...(chosen && { providerId: chosen.providerId }),
        ...{ workspaceKind: folder === undefined ? 'dialogue' : 'project', workingDir: folder ?? '' },
      },
      provider,
    )
    await owner.db.exec('UPDATE sessions SET im_bot_context_id = ?, im_user_id = ? WHERE id = ?', [
      ...[RELAY_CONTEXT, externalKey, sessionId],
    ])
    return sessionId
  }

  return {
    workspaces: () => [HOOK_CHAT_WORKSPACE_ALIAS, ...Object.keys(workspaces())],
    begin,
    isKnown,
    /** The session that a task names, or the one in which its conversation goes on. */
    async sessionFor({
      sessionId,
      ...wanted
    }: Wanted & { readonly sessionId: string | null }): Promise<{ readonly sessionId: string } | Refusal> {
      const { db } = captureOwner()
      if (sessionId !== null) {
        const row = await db.queryOne<Row>(`SELECT ${COLUMNS} FROM sessions WHERE id = ? AND ${IS_USABLE}`, [sessionId])
        return row && aliasOf(row) !== undefined ? { sessionId } : { reason: 'session-unusable' }
      }
      const { externalKey, workspace } = wanted
      if (!isKnown(workspace)) return { reason: 'unknown-workspace' }
      const rows = await db.query<Row>(
        `SELECT ${COLUMNS} FROM sessions
         WHERE source = ? AND im_bot_context_id = ? AND im_user_id = ? AND ${IS_USABLE}
         ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_LISTED}`,
        [provider, RELAY_CONTEXT, externalKey],
      )
      const own = rows.find((row) => aliasOf(row) === workspace)
      return { sessionId: own?.id ?? (await begin(wanted)) }
    },
    /** What somebody in the chat can choose from, the latest first. */
    async recentSessions(): Promise<readonly RecentSession[]> {
      const rows = await captureOwner().db.query<Row>(
        `SELECT ${COLUMNS} FROM sessions WHERE ${IS_USABLE} ORDER BY lastActiveAt DESC LIMIT ${MAX_LOOKED_AT}`,
      )
      return rows
        .flatMap((row) => {
          const workspace = aliasOf(row)
          if (workspace === undefined) return []
          const title = row.title.trim().slice(0, MAX_SESSION_TITLE_CHARS) || 'Untitled session'
          return [{ id: row.id, title, workspace, lastActiveAt: Math.max(1, Math.trunc(row.lastActiveAt)) }]
        })
        .slice(0, MAX_LISTED)
    },
    /** Whether these are files of the chosen folders. What begins with a dot can run later, or hold keys. */
    areFilesThere: (files: readonly string[]): boolean =>
      files.length > 0 &&
      files.every((file) => {
        const target = resolveWriteTargetSync(path.parse(file).root, file)
        const alias = target === undefined ? undefined : workspaceOf(target)
        if (target === undefined || alias === undefined) return false
        const below = path.relative(realPath(workspaces()[alias] ?? ''), target)
        return below !== '' && !below.split(path.sep).some((name) => name.startsWith('.'))
      }),
  }
}

export type Reach = ReturnType<typeof createReach>
