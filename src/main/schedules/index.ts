/*
 * Wires one schedule store, one scheduler and one loader for project schedules together, and
 * offers them over the router and as an object to the rest of the main process. A request is
 * parsed first, then handed to the scheduler, the store or the operations. When a run ends, the
 * scheduler calls back here, and the settings of its schedule decide who hears of it. Two sets of
 * session ids carry what happened during a run into that decision, and the end of the run takes
 * its session out of both.
 */
import { type ScheduleNews, scheduleChannels } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { requireInteger, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { RequestText } from '../providers'
import { acceptScripts } from './checks/namedScripts'
import { renderExternalMessage } from './externalMessage'
import { parseCheck, parseCheckRequest, parseSchedule } from './parse'
import { ProjectAutomationLoader } from './project'
import { type RunScheduleDeps, runSchedule } from './runSchedule'
import { createOperations, type Operations, type OperationsDeps } from './scheduleOperations'
import { ScheduleChangedError, ScheduleNotFoundError, Scheduler } from './scheduler'
import { type RunEnd, ScheduleStore } from './scheduleStore'

export { parseSchedule } from './parse'
export type { Scheduler } from './scheduler'

/**
 * The store is left out because createSchedules makes it; the records must serve both the runs and
 * the operations.
 */
export interface SchedulesOptions extends Omit<RunScheduleDeps, 'store' | 'records'> {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly records: RunScheduleDeps['records'] & OperationsDeps['records']
  readonly requestText: RequestText
  /** What the user may want to know while he is elsewhere. */
  readonly onNews: (news: ScheduleNews) => void
  /** What came of a run, for the chats that its schedule names. */
  readonly tellChats: (news: { readonly text: string; readonly feishu: boolean; readonly wecomGroup: boolean }) => void
  /** There may be a first one now, or none any more. */
  readonly onMadeOrGone: () => void
}

export interface Schedules extends Pick<Operations, 'create' | 'update' | 'remove' | 'installCheck'> {
  /** Looks at what projects bring along now. */
  refreshProject(folder: string): Promise<void>
  readonly scheduler: Scheduler
  readonly store: ScheduleStore
  /** The agent of a run that tells nothing by itself has something for the user. */
  callUser(schedule: ScheduleRecord, sessionId: string): void
  /** The run that works in this session has nothing for the user when it ends well. */
  silence(sessionId: string): void
  dispose(): Promise<void>
}

/** Work that starts by itself. */
export async function createSchedules(options: SchedulesOptions): Promise<Schedules> {
  // What remains in deps goes on to runSchedule and to the operations, so an option that either
  // needs must not be picked out here.
  const { router, captureOwner, onMadeOrGone, onNews, tellChats, ...deps } = options
  const store = new ScheduleStore(captureOwner)
  const tell = ({ id: scheduleId, name }: ScheduleRecord, kind: ScheduleNews['kind'], sessionId: string | null) => {
    const news = { scheduleId, name, kind, sessionId }
    captureOwner().push(scheduleChannels.schedules.onNews, news)
    onNews(news)
  }
  const silenced = new Set<string>()
  /** Sessions whose agents have called the user in the run that goes on. */
  const calling = new Set<string>()
  // Decides whether a run that did not succeed is worth telling. The last run always is; otherwise
  // only a failed one whose message the store does not already hold as an unrecovered failure. A
  // skipped or aborted run that is not the last stays quiet.
  async function isNewFailure({ id }: ScheduleRecord, { status, isLast, errorMsg }: RunEnd): Promise<boolean> {
    if (isLast) return true
    // One that runs each minute would tell of the same fault each minute.
    return status === 'failed' && !(await store.hasUnrecoveredMatchingFailure(id, errorMsg ?? null))
  }
  const scheduler = new Scheduler({
    store,
    log: createLogger('schedules'),
    onAccepted: (schedule) => acceptScripts(store, schedule),
    run: (schedule, context) => runSchedule({ ...deps, store }, schedule, context),
    async onEnded(schedule, end, sessionId) {
      // Both marks are taken before the early return below. Otherwise a mark would outlive its run
      // and change the news of the next one in the same session.
      const isSilenced = sessionId !== null && silenced.delete(sessionId)
      const hasCalled = sessionId !== null && calling.delete(sessionId)
      const { notifyDesktop, notifyFeishu: feishu, notifyWecomGroup: wecomGroup, silentWhenIdle } = schedule
      if (!notifyDesktop && !feishu && !wecomGroup) return
      const isWell = end.status === 'success'
      // A good run is news only if it had a session and neither the schedule nor the agent asked
      // for silence. With silentWhenIdle set, a success tells nothing, yet a first failure still
      // does.
      const isNews = isWell ? sessionId !== null && !silentWhenIdle && !isSilenced : await isNewFailure(schedule, end)
      if (isNews && notifyDesktop) tell(schedule, isWell ? 'done' : 'failed', sessionId)
      // What an agent has called the user for is said by now.
      if (!(isNews || (isWell && hasCalled)) || !(feishu || wecomGroup)) return
      // The message is made from the stored record of the newest run, not from the end handed in
      // here; without a record nothing is sent.
      const [run] = await store.listRuns(schedule.id, 1)
      if (run) tellChats({ text: renderExternalMessage(schedule, run), feishu, wecomGroup })
    },
    onChanged(scheduleId) {
      captureOwner().push(scheduleChannels.schedules.onChanged, { scheduleId })
      onMadeOrGone()
    },
  })
  const projects = new ProjectAutomationLoader({ captureOwner, store, scheduler, log: createLogger('schedules') })
  // A start that fails leaves nothing behind: the next request tries again.
  await scheduler.start()
  // Not awaited, so slow project folders don't hold up the start. The loader logs its own
  // failures, so no rejection is left unhandled.
  void projects.refresh()
  const { create, update, remove, share, writeCheck, installCheck } = createOperations({
    ...deps,
    store,
    scheduler,
    projects,
  })
  const idOf = (value: unknown) => requireString(value, 'id')
  const stopServing = router.serve(scheduleChannels, {
    schedules: {
      // The loader skips a refresh within three seconds of the last one, so frequent listing does
      // not read every project file each time. A failed refresh is only logged, and the stored
      // schedules are still returned.
      async list() {
        await projects.refresh()
        return store.list()
      },
      // Parsing happens before rewrap is entered, so its errors go out as they are; rewrap
      // translates only what the work itself rejects with.
      create: (_, input) => rewrap(create(parseSchedule(input))),
      update: (_, id, input) => rewrap(update(idOf(id), parseSchedule(input))),
      delete: (_, id) => rewrap(remove(idOf(id))),
      // The push comes only after sharing has succeeded; a rejection leaves before it.
      async share(_, id) {
        const scheduleId = idOf(id)
        await rewrap(share(scheduleId))
        captureOwner().push(scheduleChannels.schedules.onChanged, { scheduleId })
      },
      pause: (_, id) => rewrap(scheduler.pause(idOf(id))),
      resume: (_, id, seenAt) => rewrap(scheduler.resume(idOf(id), parseTime(seenAt))),
      runNow: (_, id, seenAt) => rewrap(scheduler.runNow(idOf(id), parseTime(seenAt))),
      writeCheck: (_, request) => writeCheck(parseCheckRequest(request)),
      installCheck: (_, check) => installCheck(parseCheck(check)),
      // Without a limit the store applies its own default.
      listRuns: (_, id, limit) =>
        store.listRuns(
          idOf(id),
          limit === undefined ? undefined : requireInteger(limit, 'limit', { min: 1, max: 500 }),
        ),
    },
  })
  return {
    refreshProject: (folder) => projects.refreshFolder(folder),
    scheduler,
    store,
    create,
    update,
    remove,
    installCheck,
    // The mark stays until onEnded takes it for this session, and it has no effect on a run that
    // fails.
    silence: (sessionId) => void silenced.add(sessionId),
    // Tells at once, whatever notifyDesktop says. The mark lets onEnded still write to the chats
    // after a good end, even if that end is no news by itself.
    callUser(schedule, sessionId) {
      deps.records.endQuiet(sessionId)
      calling.add(sessionId)
      tell(schedule, 'asks', sessionId)
    },
    // Requests are cut off first, so none can reach a scheduler that is stopping.
    async dispose() {
      stopServing()
      await scheduler.stop()
    },
  }
}

/**
 * Gives each rejection a code that the caller can act on. An error that already is an IPC error
 * must be checked first, or its own code would be lost to INVALID_PARAMS, which takes whatever is
 * left.
 */
async function rewrap<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (isIpcError(error)) throw error
    if (error instanceof ScheduleNotFoundError) throwIpcError('NOT_FOUND', error.message)
    if (error instanceof ScheduleChangedError) throwIpcError('PRECONDITION_FAILED', error.message)
    throw throwIpcError('INVALID_PARAMS', errorText(error))
  }
}

/**
 * Only undefined counts as not given; null goes to the integer check like other values.
 */
const parseTime = (value: unknown) => (value === undefined ? undefined : requireInteger(value, 'seenAt'))
