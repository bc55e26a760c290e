/*
 * Joins the store, the scheduler and the projects' files, so that one call changes a schedule
 * together with its entry, its check and its session. `update` and `remove` take their turn in
 * `projects.inOrder` and touch the project's file before the store: if that can't be written, the
 * schedule stays as it was. Before an update is stored, `settlePlace` fits the hook to where the
 * schedule now belongs; afterwards `passOnModel` brings a lasting session in line.
 */
import path from 'node:path'
import type { CheckRequest, InstallCheck, WrittenCheck } from '@marnu/maker-shared/channels'
import { type ScheduleInput, type ScheduleRecord, validateSchedule } from '@marnu/maker-shared/schedules'
import type { InputRecords } from '../engine'
import type { RequestText } from '../providers'
import type { SessionRecords } from '../sessions'
import { stabilizeHookCommand, withPortableHook } from './checks/hookCommand'
import { installHookScript, removeCheck } from './checks/installCheck'
import { writeCheck } from './checks/writeCheck'
import type { ProjectAutomationLoader } from './project'
import type { Scheduler } from './scheduler'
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

  /** `writtenFor`: from where its command names its script. */
  async function withStableHook(schedule: ScheduleInput, writtenFor = schedule): Promise<ScheduleInput> {
    const { preRunHook } = schedule
    if (!preRunHook) return schedule
    const command = await stabilizeHookCommand(preRunHook.command, await store.workingDirOf(writtenFor))
    // The input itself is not changed: a new object is made only if the command differs.
    return command === preRunHook.command ? schedule : { ...schedule, preRunHook: { ...preRunHook, command } }
  }

  // Three cases: a schedule of the user's own gets a stable command, one that stays in its project
  // a portable one, and one that moves away is taken out of the project.
  async function settlePlace(before: ScheduleRecord | null, input: ScheduleInput): Promise<ScheduleInput> {
    if (!before?.projectConfigId) return withStableHook(input)
    // Compared as resolved paths, so `/work/app/` and `/work/app` are the same place.
    if (path.resolve(before.workingDir ?? '') === path.resolve(input.workingDir ?? '')) return withPortableHook(input)
    // When a schedule moves from `/a` to `/b` with `node check.mjs` untouched, the script is still
    // the one in `/a`. A command that was rewritten along with the move is read from `/b`.
    const isSameHook = before.preRunHook?.command === input.preRunHook?.command
    const own = await withStableHook(input, isSameHook ? before : input)
    // Before the entry is taken out, since an invalid input must not cost the project its
    // schedule.
    validateSchedule(own)
    // Left in the project, its entry would come back as another schedule.
    await projects.takeOut(before)
    return own
  }

  /** All runs go on in one session: it takes over what the user has chosen for them. */
  async function passOnModel(before: ScheduleRecord | null, after: ScheduleRecord): Promise<void> {
    const { id, agentKind, model, providerId, effort, fastMode, targetSessionId, persistentSession } = after
    if (!before?.persistentSession || !persistentSession || !targetSessionId || !model) return
    // A session can't go on with another kind of agent. With none set, the next run makes one.
    if (before.agentKind !== agentKind) return store.setTargetSession(id, null)
    const isSame = before.model === model && before.providerId === providerId && before.effort === effort
    // A change of the prompt or the time alone leaves the session untouched.
    if (isSame && before.fastMode === fastMode) return
    // One that is gone needs no settings: its successor is made with those of the schedule.
    if (!(await store.isSessionActive(targetSessionId))) return
    await records.changeSettings(targetSessionId, { model, providerId, effort, fastMode })
  }

  // Read anew at each call, and without the schedules that have no hook.
  const commands = async () => (await store.list()).flatMap(({ preRunHook }) => preRunHook?.command ?? [])

  return {
    create: async (input: ScheduleInput): Promise<ScheduleRecord> => scheduler.create(await withStableHook(input)),
    update: (id: string, input: ScheduleInput): Promise<ScheduleRecord> =>
      projects.inOrder(async () => {
        const before = await store.get(id)
        // As it is stored, so that the two don't differ.
        const trimmed = { ...input, name: input.name.trim() }
        const settled = await settlePlace(before, trimmed)
        // Checked before the project's file is written, as the scheduler comes only after that.
        validateSchedule(settled)
        // First in its project: what is stored here alone would be lost to the old file, as if that were news.
        const known = await store.get(id)
        // Read again after `settlePlace`: if the schedule has just left its project, `before`
        // still names its old entry there.
        if (known) await projects.write({ ...known, ...settled })
        const schedule = await scheduler.update(id, settled)
        await passOnModel(before, schedule)
        return schedule
      }),
    remove: (id: string, exemptRunId?: string): Promise<void> =>
      projects.inOrder(async () => {
        // Kept for the end: once the schedule is deleted, its command can't be looked up any more.
        const schedule = await store.get(id)
        // First in its project: it would come back.
        if (schedule) await projects.remove(schedule)
        await scheduler.delete(id, exemptRunId)
        // The commands are listed after the deletion, so this schedule's own is no longer among
        // them and a script found there is in use by another.
        await removeCheck(id, schedule?.preRunHook?.command, { fallbackDir: checksFolder, commands: await commands() })
      }),
    share: (id: string): Promise<void> => projects.share(id),
    async writeCheck({ sessionId, ...request }: CheckRequest): Promise<WrittenCheck> {
      const session = sessionId && (await inputRecords.readCreateOptions(sessionId))
      // A session that is found decides about the agent and the model; without one the request's
      // own are taken.
      const { agentKind, providerId = null, model } = session || request
      return writeCheck(requestText, { ...request, agentKind, providerId, model })
    },
    installCheck: async (check: InstallCheck): Promise<string> =>
      installHookScript(check, { fallbackDir: checksFolder, commands: await commands() }),
  }
}

export type Operations = ReturnType<typeof createOperations>
