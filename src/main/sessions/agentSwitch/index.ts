import type { AgentSwitchIntent } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { createLogger } from '../../foundation/logger'
import { PlannedSwitches } from './plannedSwitches'
import { SwitchRun } from './switchRun'
import type { AgentSwitchOptions } from './types'

export type { AgentSwitchOptions } from './types'

/** Lets another agent go on with a session. The choice waits until the next input is on its way to the agent. */
export interface AgentSwitch {
  /** Who takes the session over with its next message, when it is another agent. */
  findPlanned(sessionId: string): AgentSwitchIntent | undefined
  plan(sessionId: string, intent: AgentSwitchIntent): Promise<unknown>
  /** The first thing before an input goes to its agent: it may be another one from here on. */
  beforeTurn(sessionId: string, input: QueuedAgentInput): Promise<void>
  /** What the agent has to know before it reads an input that is no command; null when it knows it all. */
  tellBeforeInput(sessionId: string): Promise<string | null>
  /** The agent did not take the input. One that was just chosen gives the session back. */
  noteUndispatched(sessionId: string, reason: string): void
  dispose(): void
}

export function createAgentSwitch(options: AgentSwitchOptions): AgentSwitch {
  const logger = options.logger ?? createLogger('agent-switch')
  const planned = new PlannedSwitches(options)
  const run = new SwitchRun(options, planned, logger)
  const stopListening = options.host.onSession((session) => {
    session.onEvent((event) => run.noteEvent(session.id, event))
  })
  return {
    findPlanned: (sessionId) => planned.get(sessionId),
    plan: (sessionId, intent) => planned.plan(sessionId, intent),
    beforeTurn: (sessionId, input) => run.beforeTurn(sessionId, input),
    tellBeforeInput: (sessionId) => run.tellBeforeInput(sessionId),
    noteUndispatched: (sessionId, reason) => run.noteUndispatched(sessionId, reason),
    dispose() {
      stopListening()
      planned.dispose()
    },
  }
}
