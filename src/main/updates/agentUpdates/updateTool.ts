/*
 * Registers the tool with which an agent proposes an update, and turns the service's answer into a
 * payload the agent can act on. Acceptance yields the version and a request to end the turn; other
 * answers become an error code with a sentence.
 */
import { errorPayload, okPayload } from '../../tools/framework'
import type { HelperRegistry } from '../../tools/helper'
import { type AgentAppUpdateService, UPDATE_TOOL } from './index'

/**
 * Keyed by the kinds of answer other than 'accepted'. A kind without an entry would make the
 * handler throw where it takes the pair apart.
 */
const REFUSALS = {
  refused: ['USER_REFUSED', 'The user does not want this now. Do not propose it again in this session.'],
  'in-progress': ['IN_PROGRESS', 'An update was proposed already.'],
  'not-ready': ['NOT_AVAILABLE', 'No newer version of Marnu is ready to be installed.'],
} as const

/** By which an agent proposes to install the version that is ready. */
export function addUpdateTool(registry: HelperRegistry, service: AgentAppUpdateService): void {
  registry.register({
    name: UPDATE_TOOL,
    category: 'marnu',
    description:
      'Proposes to install the new version of Marnu, the app that you run in. The user is asked. Marnu restarts once your turn has ended, and a message tells you then how it went: so end your turn.',
    inputShape: {},
    async handler(_, { sessionId }) {
      if (!sessionId)
        return errorPayload('NO_SESSION_CONTEXT', 'It is not known in which session the user would be asked.')
      const proposal = await service.propose(sessionId)
      if (proposal.kind === 'accepted') {
        return okPayload({ version: proposal.version, note: 'Marnu restarts when your turn has ended. End it now.' })
      }
      const [code, message] = REFUSALS[proposal.kind]
      return errorPayload(code, message)
    },
  })
}
