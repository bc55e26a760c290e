import path from 'node:path'
import { scheduleChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { type ScheduleInput, type ScheduleRecord, validateSchedule } from '@marnu/maker-shared/schedules'
import { firstFreeName, toSlug } from '@marnu/maker-shared/slugs'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { withPortableHook } from '../checks/hookCommand'
import { ScheduleNotFoundError, type Scheduler } from '../scheduler'
import type { ScheduleStore } from '../scheduleStore'
import {
  changeProjectAutomations,
  idOfEntry,
  readProjectAutomations,
  scheduleConfigToCreateInput,
  toProjectEntry,
  tryParseConfig,
} from './file'

const CACHE_TTL_MS = 3000

interface LoaderOptions {
  readonly captureOwner: () => OwnerWork
  readonly store: ScheduleStore
  readonly scheduler: Scheduler
  readonly log: Logger
}

/**
 * Schedules that projects bring along. Whoever can change a repository can write them, so none runs before the user has
 * let exactly this one go on: a new one, and one that says something else now, is paused.
 */
export class ProjectAutomationLoader {
  readonly #options: LoaderOptions
  #lastRead = 0
  #reading: Promise<void> | undefined
  /**
   * A schedule and its file change together. Who compares them in between would take the older one for news of the
   * project, and pause what the user has just set.
   */
  readonly inOrder = createWorkQueue()

  constructor(options: LoaderOptions) {
    this.#options = options
  }

  /** Brings the schedules in step with the files of all known projects. */
  refresh(): Promise<void> {
    if (Date.now() - this.#lastRead < CACHE_TTL_MS) return this.#reading ?? Promise.resolve()
    this.#lastRead = Date.now()
    const reading = this.#reconcileAll()
      .catch((error) => this.#options.log.warn('the schedules of projects were not read', { error: errorText(error) }))
      .finally(() => {
        if (this.#reading === reading) this.#reading = undefined
      })
    this.#reading = reading
    return reading
  }

  /** The same for one folder. */
  refreshFolder(folder: string): Promise<void> {
    return this.#reconcileAll(folder)
  }

  async #reconcileAll(only?: string): Promise<void> {
    for (const folder of await this.#listKnownWorkingDirs()) {
      if (only && path.resolve(folder) !== path.resolve(only)) continue
      await this.inOrder(() => this.#reconcile(folder)).catch((error) =>
        this.#options.log.warn('the schedules of a project were not read', { folder, error: errorText(error) }),
      )
    }
  }

  async #listKnownWorkingDirs(): Promise<readonly string[]> {
    const rows = await this.#options.captureOwner().db.query<{ folder: string }>(
      `SELECT working_dir AS folder FROM sessions WHERE working_dir <> '' AND workspace_kind = 'project'
         AND remote_host_id IS NULL AND status = 'active'
       UNION SELECT working_dir FROM schedules WHERE source = 'project' AND working_dir <> ''`,
    )
    const folders = new Map(rows.map(({ folder }) => [path.resolve(folder), folder]))
    // Worktrees hold copies of the same file.
    return [...folders.values()].filter((folder) => !managedWorktreePlace(folder))
  }

  async #reconcile(folder: string): Promise<void> {
    const { store, scheduler, log } = this.#options
    const read = await readProjectAutomations(folder)
    if (read.kind === 'unusable') return log.warn('schedules of a project are not used', { reason: read.reason })
    const entries = read.kind === 'loaded' ? read.schedules : []
    const stored = (await store.listOfProjects()).filter(
      ({ projectConfigId, workingDir }) =>
        projectConfigId && workingDir && path.resolve(workingDir) === path.resolve(folder),
    )
    const named = new Set(entries.map(idOfEntry))
    const count = { inserted: 0, updated: 0, deleted: 0 }
    for (const { id, projectConfigId, isAway } of stored) {
      if (isAway || named.has(projectConfigId ?? undefined)) continue
      await scheduler.setAway(id, true)
      count.deleted++
    }
    for (const entry of entries.map(tryParseConfig)) {
      if (!entry) continue
      const input = scheduleConfigToCreateInput(entry, folder)
      const known = stored.find(({ projectConfigId }) => projectConfigId === entry.id)
      try {
        validateSchedule(input)
        if (!known) {
          await scheduler.create(input, entry.id)
          count.inserted++
        } else if (doesOther(known, input)) {
          await scheduler.updateAndPause(known.id, {
            ...input,
            notifyDesktop: known.notifyDesktop,
            notifyFeishu: known.notifyFeishu,
            notifyWecomGroup: known.notifyWecomGroup,
            targetSessionId: input.persistentSession ? known.targetSessionId : null,
          })
          count.updated++
        } else if (known.name !== input.name || known.silentWhenIdle !== input.silentWhenIdle) {
          await scheduler.update(known.id, { ...known, name: input.name, silentWhenIdle: input.silentWhenIdle })
        }
        if (known?.isAway) await scheduler.setAway(known.id, false)
      } catch (error) {
        log.warn('a schedule of a project is not used', { folder, id: entry.id, error: errorText(error) })
      }
    }
    if (!count.inserted && !count.updated && !count.deleted) return
    const news = { workingDir: folder, ...count, isFirstTime: stored.length === 0 }
    this.#options.captureOwner().push(scheduleChannels.schedules.onProjectNews, news)
  }

  /** What the user changes here stands in the project, too. */
  async write(schedule: ScheduleRecord): Promise<void> {
    const { projectConfigId, workingDir } = schedule
    if (!projectConfigId || !workingDir) return
    await changeProjectAutomations(workingDir, projectConfigId, toProjectEntry(schedule))
  }

  async remove({ projectConfigId, workingDir }: ScheduleRecord): Promise<void> {
    if (projectConfigId && workingDir) await changeProjectAutomations(workingDir, projectConfigId, null)
  }

  /** The user takes it elsewhere: there it is his own until he shares it anew. */
  async takeOut(schedule: ScheduleRecord): Promise<void> {
    await this.remove(schedule)
    await this.#options.store.setProjectConfigId(schedule.id, null)
  }

  /** Gives a schedule to its project, where everybody who works on it has it. */
  share(id: string): Promise<void> {
    return this.inOrder(async () => {
      const { store } = this.#options
      // Only now: another window may have changed it just before.
      const schedule = await store.get(id)
      if (!schedule) throw new ScheduleNotFoundError(id)
      const { name, workingDir, executionMode, workspaceKind } = schedule
      if (workspaceKind !== 'project' || !workingDir || executionMode !== 'agent') {
        return throwIpcError('INVALID_PARAMS', 'only an agent in a project folder can be shared through the project')
      }
      const read = await readProjectAutomations(workingDir)
      const named = read.kind === 'loaded' ? read.schedules.map(idOfEntry) : []
      // One that another branch names comes back under its id.
      const known = (await store.listOfProjects()).flatMap((other) =>
        other.projectConfigId && path.resolve(other.workingDir ?? '') === path.resolve(workingDir)
          ? other.projectConfigId
          : [],
      )
      const projectConfigId = firstFreeName(toSlug(name) || 'schedule', [...named, ...known])
      const shared = withPortableHook(schedule)
      await this.write({ ...shared, projectConfigId })
      await store.update(id, shared, Date.now())
      await store.setProjectConfigId(id, projectConfigId)
    })
  }
}

/** Whether a run would do, cost or come at something that the user has not seen. */
function doesOther(known: ScheduleInput, next: ScheduleInput): boolean {
  const essence = (schedule: ScheduleInput) => [
    schedule.prompt,
    schedule.trigger,
    schedule.timezone,
    schedule.recurring,
    schedule.agentKind,
    schedule.model,
    schedule.providerId,
    schedule.effort,
    schedule.fastMode,
    schedule.useWorktree,
    schedule.persistentSession,
    schedule.preRunHook?.command,
    schedule.preRunHook?.timeoutMs,
  ]
  return JSON.stringify(essence(known)) !== JSON.stringify(essence(next))
}
