import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type CatalogModel, REASONING_EFFORTS, type ReasoningEffort } from '@marnu/maker-shared/modelCatalog'
import { resolveModelEffort } from '@marnu/maker-shared/modelEffort'

const AGENT_EFFORTS: Readonly<Record<AgentKind, readonly ReasoningEffort[]>> = {
  'claude-code': ['low', 'medium', 'high', 'xhigh', 'max'],
  codex: REASONING_EFFORTS,
  pi: ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'],
}

/** Those that the agent can ask for. */
export function effortsForAgent(agent: AgentKind, efforts: readonly ReasoningEffort[]): ReasoningEffort[] {
  return efforts.filter((effort) => AGENT_EFFORTS[agent].includes(effort))
}

/** What the model takes of a wish. */
export function modelConfig(agent: AgentKind, model: CatalogModel | undefined, effort: string | null, fast: boolean) {
  const efforts = effortsForAgent(agent, model?.efforts ?? [])
  return {
    effort: resolveModelEffort({ requested: effort, model: model && { ...model, efforts } }),
    fastMode: model?.supportsFastMode === true && fast,
  }
}
