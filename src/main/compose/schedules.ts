/*
 * Brings the schedules to life when there is a reason for it: a request of a page, a stored
 * schedule of the opened owner, or a session that starts in a project with a schedules file. The
 * agents' scheduler tools are handed the loader, so offering them does not load the schedules.
 * News of runs passes through a list of listeners that exists from the start, and so a listener
 * can be added long before anything is loaded.
 */
import { access } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { type ScheduleNews, scheduleChannels } from '@marnu/maker-shared/channels'
import { AUTOMATIONS_REL_PATH } from '@marnu/maker-shared/projectSchedules'
import { markedProcessName } from '../agents/processes'
import { Listeners } from '../foundation/listeners'
import type { RequestText } from '../providers'
import type { Schedules } from '../schedules'
import { readLastAnswer } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import type { ChatNotices } from './im'
import { createOnDemand, loadOnce, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/** Schedules load once the window is shown; who has none needs nothing of it. Answers who tells of their runs. */
export function connectSchedules(
  core: Core,
  { captureOwner }: Data,
  { agents, records, coordinator, sessionHost, tools, consent }: Sessions,
  requestText: RequestText,
  onMadeOrGone: () => void,
  tellChats: ChatNotices['ofRun'],
): (listener: (news: ScheduleNews) => void) => void {
  const news = new Listeners<[ScheduleNews]>('news of schedules', core.log)
  const { router, accounts, readySteps, userDataDir, quit, log } = core
  // Set only when the load is done. Those who must not cause a load, such as the check on
  // quitting, read this instead of calling the loader.
  let made: Schedules | undefined
  const load = async () => {
    const { createSchedules } = await import('../schedules')
    made = await createSchedules({
      onMadeOrGone,
      tellChats,
      onNews: (told) => news.call(told),
      router,
      captureOwner,
      coordinator,
      records,
      inputRecords: records.inputRecords,
      requestText,
      homeFolder: os.homedir(),
      checksFolder: path.join(userDataDir, 'schedule-hooks'),
      environment: agents.userEnvironment,
      processName: (scheduleId) => markedProcessName('sh', scheduleId),
      readLastAnswer: (sessionId, since) => readLastAnswer(captureOwner().db, sessionId, since),
    })
    return made
  }
  // While nothing is loaded, nothing runs, so the answer is false.
  quit.addActivity('schedules', () => made?.scheduler.isRunning() ?? false)
  const schedules = createOnDemand(core)('schedules', scheduleChannels, load, { ofOwner: true })
  // One row is enough to know; the schedules themselves are not read.
  const isAnyThere = () => captureOwner().db.queryOne('SELECT 1 FROM schedules LIMIT 1')
  // They begin to work as they load.
  const beginSchedules = () => whenThere(isAnyThere, schedules, () => {})
  accounts.onOwnerOpened(() => readySteps.add('schedules', beginSchedules))
  // Who begins to work in a project hears of the schedules that it brings along.
  sessionHost.onSession(({ workDir }) => {
    // The second handler takes only a missing or unreachable file. Errors of the load or the
    // refresh are caught inside the first one, so they are logged and not mistaken for a project
    // without schedules.
    access(path.join(workDir, AUTOMATIONS_REL_PATH)).then(
      () =>
        schedules()
          .then((all) => all.refreshProject(workDir))
          .catch((error) => log.warn('schedules of a project', error)),
      () => undefined, // most projects have none
    )
  })
  const schedulerTools = loadOnce(async () => {
    const { createSchedulerTools } = await import('../tools/scheduler')
    return createSchedulerTools({ schedules, ...consent })
  })
  tools.addSource(async () => [await schedulerTools()])
  return (listener) => void news.add(listener)
}
