import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { useEffect, useMemo } from 'react'
import { agentStore, useAgents } from '../../stores/agents'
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
  const overrides = useStore(modelVisibility)
  const { agent, providerId, modelId } = selected ?? {}
  const { status } = useAgents()
  useEffect(() => agents.forEach(agentStore.need), [agents])
  return useMemo(
    () =>
      listModelRows({
        providers: snapshot?.providers ?? [],
        agents,
        installed: agents.filter((kind) => (status[kind] ? status[kind].binaryReady : kind === 'claude-code')),
        query,
        selected: agent && modelId ? { agent, providerId: providerId ?? null, modelId } : undefined,
        isShown: (provider, forAgent, model) => isModelShown(overrides, provider, forAgent, model),
      }),
    [snapshot, overrides, agents, status, query, agent, providerId, modelId],
  )
}
