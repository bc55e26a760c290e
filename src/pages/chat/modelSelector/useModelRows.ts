import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { useEffect, useMemo } from 'react'
import { agentsOf, useAgents } from '../../stores/agents'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { modelVisibility } from '../../stores/modelVisibility'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useStore } from '../../ui/useStore'
import { listModelRows, type ModelChoice, type ModelRowGroup } from './modelRows'

/** The models that these agents can run now. */
export function useModelRows(
  agents: readonly AgentKind[],
  selected: ModelChoice | undefined,
  query = '',
): readonly ModelRowGroup[] {
  const { snapshot } = useProviderCatalog()
  const computer = useComputerInView()
  const own = useStore(modelVisibility)
  const overrides = computer === undefined ? own : snapshot?.modelVisibilityOverrides
  const { agent, providerId, modelId } = selected ?? {}
  const { status } = useAgents()
  useEffect(() => agents.forEach(agentsOf(computer).need), [computer, agents])
  return useMemo(
    () =>
      listModelRows({
        providers: snapshot?.providers ?? [],
        agents,
        installed: agents.filter((kind) => (status[kind] ? status[kind].binaryReady : kind === 'claude-code')),
        query,
        selected: agent && modelId ? { agent, providerId: providerId ?? null, modelId } : undefined,
        isShown: (provider, forAgent, model) => isModelShown(overrides ?? {}, provider, forAgent, model),
      }),
    [snapshot, overrides, agents, status, query, agent, providerId, modelId],
  )
}
