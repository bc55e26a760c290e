import type { AgentKind } from '../agentKinds'
import { forDevices, push, request } from './define'

/** Another agent that takes a session over with its next message. */
export interface AgentSwitchIntent {
  readonly targetAgentKind: AgentKind
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
}

export interface AgentSwitchChange {
  readonly sessionId: string
  /** Null when the switch has happened, or will not. */
  readonly intent: AgentSwitchIntent | null
  /** The chosen agent did not start, and the session has its earlier one again. */
  readonly failure?: { readonly agentKind: AgentKind; readonly staysWith: AgentKind }
}

/** A running session that goes on with another agent. */
export const agentSwitchChannels = {
  maker: {
    agentSwitch: {
      get: request<(sessionId: string) => AgentSwitchIntent | null>('maker:agent-switch:get', forDevices),
      /** Null, or the agent that the session has, takes an earlier choice back. The answer is what is planned now. */
      plan: request<(sessionId: string, intent: AgentSwitchIntent | null) => AgentSwitchIntent | null>(
        'maker:agent-switch:plan',
        forDevices,
      ),
      onChanged: push<AgentSwitchChange>('maker:agent-switch:changed', { topics: ['session'] }),
    },
  },
}
