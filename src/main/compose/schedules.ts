import { access } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { scheduleChannels } from '@marnu/maker-shared/channels'
import { AUTOMATIONS_REL_PATH } from '@marnu/maker-shared/projectSchedules'
import { markedProcessName } from '../agents/processes'
import type { RequestText } from '../providers'
import { readLastAnswer } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** Schedules load once the window is shown; who has none needs nothing of it. */
export function connectSchedules(
  core: Core,
  { captureOwner }: Data,
  { agents, records, coordinator, sessionHost, tools, rightsOf }: Sessions,
  requestText: RequestText,
  onMadeOrGone: () => void,
): void {
  const { router, accounts, readySteps, userDataDir, log } = core
  const schedules = createOnDemand(core)('schedules', scheduleChannels, async () => {
    const { createSchedules } = await import('../schedules')
    return createSchedules({
      onMadeOrGone,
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
  })
  const beginSchedules = async () => {
    if (await captureOwner().db.queryOne('SELECT 1 FROM schedules LIMIT 1')) await schedules()
  }
  // The window can be ready long before the database is.
  accounts.onStableOwnerPostCommit(() => void readySteps.add('schedules', beginSchedules))
  // Who begins to work in a project hears of the schedules that it brings along.
  sessionHost.onSession(({ workDir }) => {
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
    return createSchedulerTools({ captureOwner, schedules, questions: records.questions, rightsOf })
  })
  tools.addSource(async () => [await schedulerTools()])
}
