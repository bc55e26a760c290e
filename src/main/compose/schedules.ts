import os from 'node:os'
import { scheduleChannels } from '@marnu/maker-shared/channels'
import { markedProcessName } from '../agents/processes'
import { readLastAnswer } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** Schedules load once the window is shown; who has none needs nothing of it. */
export function connectSchedules(
  core: Core,
  { captureOwner }: Data,
  { agents, records, coordinator, tools }: Sessions,
): void {
  const { router, readySteps } = core
  const schedules = createOnDemand(core)('schedules', scheduleChannels, async () => {
    const { createSchedules } = await import('../schedules')
    return createSchedules({
      router,
      captureOwner,
      coordinator,
      records,
      inputRecords: records.inputRecords,
      homeFolder: os.homedir(),
      environment: agents.userEnvironment,
      processName: (scheduleId) => markedProcessName('sh', scheduleId),
      readLastAnswer: (sessionId) => readLastAnswer(captureOwner().db, sessionId),
    })
  })
  readySteps.add('schedules', async () => {
    if (await captureOwner().db.queryOne('SELECT 1 FROM schedules LIMIT 1')) await schedules()
  })
  const schedulerTools = loadOnce(async () => {
    const { createSchedulerTools } = await import('../tools/scheduler')
    return createSchedulerTools({ captureOwner, schedules, questions: records.questions })
  })
  tools.addSource(async () => [await schedulerTools()])
}
