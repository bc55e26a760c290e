import os from 'node:os'
import { scheduleChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import { readSaid } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Schedules load once the window is shown; who has none needs nothing of it. */
export function connectSchedules(core: Core, { captureOwner }: Data, { records, coordinator, tools }: Sessions): void {
  const { router, readySteps } = core
  const schedules = createOnDemand(core)('schedules', scheduleChannels, async () => {
    const [{ createSchedules }, { createUserEnvironment }] = await Promise.all([
      import('../schedules'),
      import('../agents/environment'),
    ])
    return createSchedules({
      router,
      captureOwner,
      coordinator,
      records,
      inputRecords: records.inputRecords,
      homeFolder: os.homedir(),
      environment: createUserEnvironment({ log: createLogger('schedules') }),
      async readLastAnswer(sessionId) {
        const said = await readSaid(captureOwner().db, sessionId)
        return said.findLast(({ role }) => role === 'assistant')?.text ?? null
      },
    })
  })
  readySteps.add('schedules', async () => {
    if (await captureOwner().db.queryOne('SELECT 1 FROM schedules LIMIT 1')) await schedules()
  })
  tools.addSource(async () => {
    const { createSchedulerTools } = await import('../tools/scheduler')
    return [createSchedulerTools({ captureOwner, schedules, questions: records.questions })]
  })
}
