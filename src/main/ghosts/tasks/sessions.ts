import { randomUUID } from 'node:crypto'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { createAppInput } from '@marnu/maker-shared/appInput'
import { modeOfReach, passOn, rightsOfMode, type TurnRights } from '@marnu/maker-shared/authority'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { InputCoordinator, InputEnd, InputRecords } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { SessionRecords } from '../../sessions'
import type { InstalledGhost } from '../types'
import type { TaskCause } from './causes'
import { resolveTaskFolder } from './folders'
import { PluginTaskError } from './taskError'

/** With which agent and model; what is missing comes from the calling session, or from what the user last worked with. */
export interface TaskChoice {
  readonly agentKind?: AgentKind
  readonly model?: string
  readonly providerId?: string
  readonly effort?: string
}

export interface NewTaskSession {
  readonly title: string
  readonly choice: TaskChoice
  readonly cause: TaskCause | null
  /** Without one it works where its caller does, or in a folder of its own. */
  readonly folder?: string
  readonly isHidden: boolean
}

export interface TaskSessionsOptions {
  readonly owner: OwnerWork
  readonly records: Pick<SessionRecords, 'createSession' | 'whenStored'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions'>
  readonly coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'enqueue' | 'whenStored' | 'follow'>
  readonly isPickedFolder: (ghostKey: string, folder: string) => boolean
  /** What the user has chosen for the tasks of a plug-in. */
  readonly choiceOf: (ghostKey: string) => TaskChoice
  readonly lastAgent: () => Promise<AgentKind>
  readonly readSession: (sessionId: string) => Promise<SessionRow | null>
}

/** Nobody has allowed a plug-in more than that by itself. */
const OF_ITSELF: TurnRights = { trust: 'others', reach: 'ask' }

export type TaskSessions = ReturnType<typeof createTaskSessions>

/** Sessions in which agents work for plug-ins, and what plug-ins say in them. */
export function createTaskSessions(options: TaskSessionsOptions) {
  const { owner, records, inputRecords, coordinator, isPickedFolder, choiceOf, lastAgent, readSession } = options

  /** What the plug-in may have its agents do: at most what its caller may; by itself what the user last chose there. */
  async function rightsFor(cause: TaskCause | null, folder: string): Promise<TurnRights> {
    if (cause) return cause.rights
    const last = await owner.db.queryOne<{ readonly mode: string }>(
      `SELECT permission_mode AS mode FROM sessions WHERE source = 'desktop' AND working_dir = ?
       ORDER BY created_at DESC LIMIT 1`,
      [folder],
    )
    return last ? rightsOfMode(last.mode) : OF_ITSELF
  }

  async function routeFor(ghostKey: string, { choice, cause }: NewTaskSession) {
    const wanted = { ...choiceOf(ghostKey), ...choice }
    const source = cause && (await inputRecords.readCreateOptions(cause.sessionId))
    const isWhole = wanted.agentKind && wanted.model && wanted.providerId
    if (cause && !source && !isWhole) {
      throw new PluginTaskError('ROUTE_UNAVAILABLE', '发起任务已不可用，请重新调用，或在面板选择模型后创建任务')
    }
    if (source?.remoteHostId && !isWhole) {
      throw new PluginTaskError('ROUTE_UNAVAILABLE', '无法读取发起任务的本机模型配置，请明确选择新任务的模型')
    }
    const agentKind = wanted.agentKind ?? source?.agentKind ?? (await lastAgent())
    const isSameAgent = source?.agentKind === agentKind
    const isSameModel = isSameAgent && (wanted.model ?? source.model) === source.model
    return {
      // On another computer its folder is none of this one.
      lead: source?.remoteHostId ? undefined : source?.workingDir,
      agentKind,
      model: wanted.model ?? (isSameAgent ? source.model : ''),
      providerId: wanted.providerId ?? (isSameModel ? (source.providerId ?? null) : null),
      effort: wanted.effort ?? (isSameModel ? source.effort : null),
    }
  }

  return {
    /** Answers its id. */
    async create({ key }: InstalledGhost, wanted: NewTaskSession, id: string = randomUUID()): Promise<string> {
      const { lead, ...route } = await routeFor(key, wanted)
      const isPicked = (folder: string) => isPickedFolder(key, folder)
      const workingDir = wanted.folder ? await resolveTaskFolder(wanted.folder, lead, isPicked) : (lead ?? '')
      const { reach } = passOn('plugin', await rightsFor(wanted.cause, workingDir))
      if (!owner.isCurrent()) throw new PluginTaskError('CANCELLED', 'The data owner has changed.')
      const { title, isHidden } = wanted
      await records.createSession(
        {
          ...{ ...route, id, title, workingDir, permissionMode: modeOfReach(reach) },
          workspaceKind: workingDir ? 'project' : 'dialogue',
        },
        'plugin',
        { isHidden },
      )
      return id
    },
    /** Puts the plug-in's words into a session's queue. `end` answers once, when all that comes of them is over. */
    async say(
      { key: pluginId, manifest: { name } }: InstalledGhost,
      sessionId: string,
      { text, clientId, cause }: { readonly text: string; readonly clientId: string; readonly cause: TaskCause | null },
    ): Promise<{ readonly end: Promise<InputEnd> }> {
      const createOpts: SessionCreateOptions | null = await inputRecords.readCreateOptions(sessionId)
      if (!createOpts) throw new PluginTaskError('SESSION_NOT_FOUND', 'This session no longer exists.')
      if (!createOpts.model) throw new PluginTaskError('ROUTE_UNAVAILABLE', '任务模型不可用，请重新选择')
      const rights = cause?.rights ?? rightsOfMode(createOpts.permissionMode)
      await coordinator.ensureQueueRestored(sessionId)
      if (!owner.isCurrent()) throw new PluginTaskError('CANCELLED', 'The data owner has changed.')
      coordinator.enqueue(
        sessionId,
        createAppInput({
          // The user has not asked for it in these words, and what he wanted before was meant for other work.
          authority: passOn('plugin', { ...rights, isUnasked: true }),
          ...{ clientId, createOpts, text, kept: text, sourcePlugin: { pluginId, name } },
          origin: { kind: 'plugin', label: name },
        }),
      )
      const end = coordinator.follow(sessionId, clientId)
      await coordinator.whenStored(sessionId)
      return { end }
    },
    /** False when nothing has changed. */
    async setHidden(sessionId: string, isHidden: boolean): Promise<boolean> {
      const now = Date.now()
      const { changes } = isHidden
        ? await owner.db.exec(
            "UPDATE sessions SET hidden_at = ? WHERE id = ? AND source = 'plugin' AND hidden_at IS NULL AND status <> 'deleted'",
            [now, sessionId],
          )
        : await owner.db.exec(
            "UPDATE sessions SET hidden_at = NULL, updated_at = ? WHERE id = ? AND source = 'plugin' AND hidden_at IS NOT NULL AND status <> 'deleted'",
            [now, sessionId],
          )
      const row = changes ? await readSession(sessionId) : null
      const { onCreated, onPatched } = sessionChannels.localDb.sessionsPush
      if (row && isHidden) owner.push(onPatched, { sessionId, patch: { hiddenAt: row.hiddenAt ?? null } })
      else if (row) owner.push(onCreated, { sessionId, session: row })
      return changes > 0
    },
  }
}
