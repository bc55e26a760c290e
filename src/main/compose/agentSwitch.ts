import { createAgentSwitch } from '../sessions/agentSwitch'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import type { Sessions } from './sessions'

/** Sessions that go on with another agent. */
export function connectAgentSwitch(core: Core, { captureOwner }: Data, { providers }: Models, sessions: Sessions) {
  const { coordinator, records, sessionHost } = sessions
  const { router, userDataDir, texts, quit } = core
  const agentSwitch = createAgentSwitch({
    captureOwner,
    router,
    host: sessionHost,
    coordinator,
    questions: records.questions,
    contextWindowOf: (agentKind, model, providerId) =>
      providerId ? providers.catalog.getCatalogModelContextWindow(providerId, agentKind, model) : undefined,
    userDataDir,
    text: texts.t,
  })
  coordinator.hooks.tellBeforeInput.set(agentSwitch.tellBeforeInput)
  quit.onQuit('agent switch', agentSwitch.dispose)
  return agentSwitch
}
