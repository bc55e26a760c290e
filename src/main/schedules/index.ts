import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type ScheduleNews, scheduleChannels } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import type { PreRunHook, ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { ProjectAutomationLoader } from './project'
import { type RunScheduleDeps, runSchedule } from './runSchedule'
import { ScheduleNotFoundError, Scheduler } from './scheduler'
import { ScheduleStore } from './store'

export type { Scheduler } from './scheduler'

export interface SchedulesOptions extends Omit<RunScheduleDeps, 'store'> {
  readonly router: Pick<Router, 'serve' | 'onPush'>
  readonly captureOwner: CaptureOwner
}

export interface Schedules {
  readonly scheduler: Scheduler
  readonly store: ScheduleStore
  update(id: string, input: ScheduleInput): Promise<ScheduleRecord>
  remove(id: string, exemptRunId?: string): Promise<void>
  /** The agent of a run that tells nothing by itself has something for the user. */
  callUser(schedule: ScheduleRecord, sessionId: string): void
  /** The run that works in this session has nothing for the user when it ends well. */
  silence(sessionId: string): void
  dispose(): Promise<void>
}

/** Work that starts by itself. */
export async function createSchedules({ router, captureOwner, ...deps }: SchedulesOptions): Promise<Schedules> {
  const store = new ScheduleStore(captureOwner)
  const tell = ({ id: scheduleId, name }: ScheduleRecord, kind: ScheduleNews['kind'], sessionId: string | null) =>
    captureOwner().push(scheduleChannels.schedules.onNews, { scheduleId, name, kind, sessionId })
  const silenced = new Set<string>()
  const scheduler = new Scheduler({
    store,
    log: createLogger('schedules'),
    run: (schedule, context) => runSchedule({ ...deps, router, store }, schedule, context),
    onEnded(schedule, { status, isLast }, sessionId) {
      const isSilenced = sessionId !== null && silenced.delete(sessionId)
      if (!schedule.notifyDesktop) return
      if (status === 'failed' || isLast) tell(schedule, 'failed', sessionId)
      else if (status === 'success' && sessionId && !schedule.silentWhenIdle && !isSilenced)
        tell(schedule, 'done', sessionId)
    },
    onChanged: (scheduleId) => captureOwner().push(scheduleChannels.schedules.onChanged, { scheduleId }),
  })
  const projects = new ProjectAutomationLoader({ captureOwner, store, scheduler, log: createLogger('schedules') })
  // A start that fails leaves nothing behind: the next request tries again.
  await scheduler.start()
  const update = (id: string, input: ScheduleInput): Promise<ScheduleRecord> =>
    projects.inOrder(async () => {
      const schedule = await scheduler.update(id, input)
      await projects.write(schedule)
      return schedule
    })
  const remove = (id: string, exemptRunId?: string): Promise<void> =>
    projects.inOrder(async () => {
      const schedule = await store.get(id)
      // First in its project: it would come back.
      if (schedule) await projects.remove(schedule)
      await scheduler.delete(id, exemptRunId)
    })
  const idOf = (value: unknown) => requireString(value, 'id')
  const stopServing = router.serve(scheduleChannels, {
    schedules: {
      async list() {
        await projects.refresh()
        return store.list()
      },
      create: (_, input) => rewrap(scheduler.create(parseSchedule(input))),
      update: (_, id, input) => rewrap(update(idOf(id), parseSchedule(input))),
      delete: (_, id) => rewrap(remove(idOf(id))),
      async share(_, id) {
        const schedule = await store.get(idOf(id))
        if (!schedule) return throwIpcError('NOT_FOUND', `Schedule not found: ${id}`)
        await projects.share(schedule)
        captureOwner().push(scheduleChannels.schedules.onChanged, { scheduleId: schedule.id })
      },
      pause: (_, id) => rewrap(scheduler.pause(idOf(id))),
      resume: (_, id) => rewrap(scheduler.resume(idOf(id))),
      runNow: (_, id) => rewrap(scheduler.runNow(idOf(id))),
      listRuns: (_, id, limit) =>
        store.listRuns(
          idOf(id),
          limit === undefined ? undefined : requireInteger(limit, 'limit', { min: 1, max: 500 }),
        ),
    },
  })
  return {
    scheduler,
    store,
    update,
    remove,
    silence: (sessionId) => void silenced.add(sessionId),
    callUser: (schedule, sessionId) => tell(schedule, 'asks', sessionId),
    async dispose() {
      stopServing()
      await scheduler.stop()
    },
  }
}

async function rewrap<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (isIpcError(error)) throw error
    if (error instanceof ScheduleNotFoundError) throwIpcError('NOT_FOUND', error.message)
    throw throwIpcError('INVALID_PARAMS', errorText(error))
  }
}

const MIN_INTERVAL_MS = 60_000

export function parseSchedule(value: unknown): ScheduleInput {
  const given = requireObject(value, 'schedule')
  const text = (name: string) => requireString(given[name] ?? '', name, { allowEmpty: true, maxLength: 100_000 })
  const flag = (name: string) => given[name] !== undefined && requireBoolean(given[name], name)
  const timezone = requireString(given.timezone, 'timezone')
  try {
    new Intl.DateTimeFormat('en', { timeZone: timezone })
  } catch {
    throwIpcError('INVALID_PARAMS', `there is no time zone ${timezone}`)
  }
  return {
    name: text('name'),
    prompt: text('prompt'),
    cronExpr: text('cronExpr') || '0 9 * * *',
    timezone,
    recurring: given.recurring === undefined || requireBoolean(given.recurring, 'recurring'),
    manual: flag('manual'),
    intervalMs:
      given.intervalMs == null ? null : requireInteger(given.intervalMs, 'intervalMs', { min: MIN_INTERVAL_MS }),
    agentKind: requireEnum(given.agentKind, AGENT_KINDS, 'agentKind'),
    model: text('model') || null,
    providerId: text('providerId') || null,
    effort: text('effort') || null,
    fastMode: flag('fastMode'),
    workspaceKind: requireEnum(given.workspaceKind, ['project', 'dialogue'], 'workspaceKind'),
    workingDir: text('workingDir') || null,
    useWorktree: flag('useWorktree'),
    targetSessionId: text('targetSessionId') || null,
    persistentSession: flag('persistentSession'),
    preRunHook: readCommand(given.preRunHook),
    notifyDesktop: given.notifyDesktop === undefined || requireBoolean(given.notifyDesktop, 'notifyDesktop'),
    silentWhenIdle: flag('silentWhenIdle'),
    executionMode: requireEnum(given.executionMode ?? 'agent', ['agent', 'script'], 'executionMode'),
    scriptConfig: readCommand(given.scriptConfig),
  }
}

function readCommand(value: unknown): PreRunHook | null {
  if (!isRecord(value) || typeof value.command !== 'string' || !value.command.trim()) return null
  const { command, timeoutMs } = value
  return { command, ...(timeoutMs !== undefined && { timeoutMs: requireInteger(timeoutMs, 'timeoutMs', { min: 1 }) }) }
}
