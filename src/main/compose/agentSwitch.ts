import { createProjectKnowledge } from '../projects/knowledge'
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
  const knowledge = createProjectKnowledge()
  coordinator.hooks.tellBeforeInput.set(async (sessionId) => {
    const place = await records.inputRecords.readCreateOptions(sessionId)
    const project = await knowledge.tryInjectProjectContext(place?.remoteHostId ? '' : (place?.workingDir ?? ''))
    const told = [
      await agentSwitch.tellBeforeInput(sessionId),
      await plans.tellBeforeInput(sessionId),
      project.injected && project.content,
    ]
    return told.filter(Boolean).join('\n\n') || null
  })
  quit.onQuit('agent switch', agentSwitch.dispose)
  return agentSwitch
}
