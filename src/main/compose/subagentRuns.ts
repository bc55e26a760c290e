/*
 * Records what sessions report about their subagents. Each event is sifted here first, and only a
 * task update with an observation loads the code that records it. The same code answers the
 * requests about runs, and it can bring a stored session back to life through wakeSession.
 */
import { subagentChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Who has no subagents needs nothing of it. */
export function connectSubagentRuns(core: Core, { captureOwner }: Data, sessions: Sessions): void {
  const { sessionHost, records, adoptedConversations } = sessions
  const get = createOnDemand(core)('subagent runs', subagentChannels, async () => {
    const { createSubagentRuns } = await import('../sessions/subagentRuns')
    return createSubagentRuns({
      captureOwner,
      router: core.router,
      getSession: (id) => sessionHost.getSession(id),
      whenStored: records.whenStored,
      async wakeSession(id) {
        // Comes before the options are read, so that whatever it changes in them is already
        // included.
        await adoptedConversations.prepare(id)
        const options = await records.inputRecords.readCreateOptions(id)
        // A session without stored options is refused, since there is nothing to start it from.
        return options ? sessionHost.createSession(options) : throwIpcError('NOT_FOUND', 'there is no such session')
      },
    })
  })
  sessionHost.onSession((session) =>
    session.onEvent(({ type, data }) => {
      // This sees each event of each session, so the two tests stand before get() and keep the
      // others from loading anything.
      if (type !== 'agent_task_update') return
      const update: ObservedTask = data
      if (!update.subagentObservation) return
      // A subsystem that doesn't load is tried again with the next news.
      get().then(
        (runs) => runs.observe(session.id, update),
        (error) => core.log.warn('a subagent was not recorded', { sessionId: session.id, error }),
      )
    }),
  )
}
