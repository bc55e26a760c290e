import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { REASONING_EFFORTS, type ReasoningEffort } from '@marnu/maker-shared/modelCatalog'

const AGENT_EFFORTS: Readonly<Record<AgentKind, readonly ReasoningEffort[]>> = {
  'claude-code': ['low', 'medium', 'high', 'xhigh', 'max'],
  codex: REASONING_EFFORTS,
  pi: ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'],
}

/** Those that the agent can ask for. */
export function effortsForAgent(agent: AgentKind, efforts: readonly ReasoningEffort[]): ReasoningEffort[] {
  return efforts.filter((effort) => AGENT_EFFORTS[agent].includes(effort))
}
