import type { CheckRequest, InstallCheck, WrittenCheck } from '@marnu/maker-shared/channels'
import type { ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'
import type { InputRecords } from '../engine'
import type { RequestText } from '../providers'
import type { SessionRecords } from '../sessions'
import { stabilizeHookCommand } from './checks/hookCommand'
import { installHookScript, removeCheck } from './checks/installCheck'
import { writeCheck } from './checks/writeCheck'
import type { ProjectAutomationLoader } from './project'
import { ScheduleNotFoundError, type Scheduler } from './scheduler'
import type { ScheduleStore } from './scheduleStore'

export interface OperationsDeps {
  readonly store: ScheduleStore
  readonly scheduler: Scheduler
  readonly projects: ProjectAutomationLoader
  readonly records: Pick<SessionRecords, 'changeSettings'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions'>
  readonly requestText: RequestText
  readonly checksFolder: string
}

/** What the user and agents do with schedules, with all that belongs to them. */
export function createOperations(deps: OperationsDeps) {
  const { store, scheduler, projects, records, inputRecords, requestText, checksFolder } = deps

  async function withStableHook(schedule: ScheduleInput): Promise<ScheduleInput> {
    const { preRunHook } = schedule
    if (!preRunHook) return schedule
    const command = await stabilizeHookCommand(preRunHook.command, await store.workingDirOf(schedule))
    return command === preRunHook.command ? schedule : { ...schedule, preRunHook: { ...preRunHook, command } }
  }

  /** All runs go on in one session: it takes over what the user has chosen for them. */
  async function passOnModel(before: ScheduleRecord | null, after: ScheduleRecord): Promise<void> {
    const { id, agentKind, model, providerId, effort, fastMode, targetSessionId, persistentSession } = after
    if (!before?.persistentSession || !persistentSession || !targetSessionId || !model) return
    if (before.agentKind !== agentKind) return store.setTargetSession(id, null)
    const isSame = before.model === model && before.providerId === providerId && before.effort === effort
    if (isSame && before.fastMode === fastMode) return
    if (!(await store.isSessionActive(targetSessionId))) return
    await records.changeSettings(targetSessionId, { model, providerId, effort, fastMode })
  }

  const commands = async () => (await store.list()).flatMap(({ preRunHook }) => preRunHook?.command ?? [])

  return {
    create: async (input: ScheduleInput): Promise<ScheduleRecord> => scheduler.create(await withStableHook(input)),
    update: (id: string, input: ScheduleInput): Promise<ScheduleRecord> =>
      projects.inOrder(async () => {
        const before = await store.get(id)
        // The file of a project goes to others, who have it elsewhere.
        const schedule = await scheduler.update(id, before?.projectConfigId ? input : await withStableHook(input))
        await passOnModel(before, schedule)
        await projects.write(schedule)
        return schedule
      }),
    remove: (id: string, exemptRunId?: string): Promise<void> =>
      projects.inOrder(async () => {
        const schedule = await store.get(id)
        // First in its project: it would come back.
        if (schedule) await projects.remove(schedule)
        await scheduler.delete(id, exemptRunId)
        await removeCheck(id, schedule?.preRunHook?.command, { fallbackDir: checksFolder, commands: await commands() })
      }),
    async share(id: string): Promise<void> {
      const schedule = await store.get(id)
      if (!schedule) throw new ScheduleNotFoundError(id)
      await projects.share(schedule)
    },
    async writeCheck({ sessionId, ...request }: CheckRequest): Promise<WrittenCheck> {
      const session = sessionId && (await inputRecords.readCreateOptions(sessionId))
      const { agentKind, providerId = null, model } = session || request
      return writeCheck(requestText, { ...request, agentKind, providerId, model })
    },
    installCheck: async (check: InstallCheck): Promise<string> =>
      installHookScript(check, { fallbackDir: checksFolder, commands: await commands() }),
  }
}

export type Operations = ReturnType<typeof createOperations>
