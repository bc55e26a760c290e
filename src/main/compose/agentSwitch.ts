import { createAgentSwitch } from '../sessions/agentSwitch'
import { createCodexPlans } from '../sessions/codexPlans'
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
  const plans = createCodexPlans(captureOwner)
  sessionHost.onSession((session) => session.onEvent((event) => plans.noteEvent(session.id, event)))
  coordinator.hooks.tellBeforeInput.set(async (sessionId) => {
    const told = [await agentSwitch.tellBeforeInput(sessionId), await plans.tellBeforeInput(sessionId)]
    return told.filter(Boolean).join('\n\n') || null
  })
  quit.onQuit('agent switch', agentSwitch.dispose)
  return agentSwitch
}
