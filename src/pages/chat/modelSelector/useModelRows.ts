/*
 * Gathers what the model list needs from the provider catalog, the agents' status and the
 * visibility settings, and has listModelRows turn it into groups. The groups of the computer in
 * view come first, then those of elsewhere in their given order. An effect asks for the status of
 * the agents, and its arrival computes the rows anew.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { useEffect, useMemo } from 'react'
import { agentsOf, useAgents } from '../../stores/agents'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { modelVisibility } from '../../stores/modelVisibility'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useStore } from '../../ui/useStore'
import { listModelRows, type ModelChoice, type ModelRowGroup } from './modelRows'
import type { ModelsOfComputer } from './useModelsElsewhere'

/**
 * One shared array, since a new default at each render would defeat the memo below.
 */
const NONE: readonly ModelsOfComputer[] = []

/** The models that these agents can run now; below them those that other computers run for this one. */
export function useModelRows(
  agents: readonly AgentKind[],
  selected: ModelChoice | undefined,
  query = '',
  elsewhere = NONE,
): readonly ModelRowGroup[] {
  const { snapshot } = useProviderCatalog()
  const computer = useComputerInView()
  const own = useStore(modelVisibility)
  const overrides = computer === undefined ? own : snapshot?.modelVisibilityOverrides
  // Taken apart so that the memo compares plain values and survives a new object with the same
  // content.
  const { agent, providerId, modelId, deviceId } = selected ?? {}
  const { status } = useAgents()
  // A caller should keep its agents array between renders: a new one asks and lists again.
  useEffect(() => agents.forEach(agentsOf(computer).need), [computer, agents])
  return useMemo(() => {
    const options = {
      query,
      selected: agent && modelId ? { agent, providerId: providerId ?? null, modelId, deviceId } : undefined,
    }
    // An agent without a status yet counts as installed just for claude-code; codex is left out
    // until its status says binaryReady.
    const here = {
      providers: snapshot?.providers ?? [],
      agents,
      installed: agents.filter((kind) => (status[kind] ? status[kind].binaryReady : kind === 'claude-code')),
      visibility: overrides ?? {},
    }
    return [here, ...elsewhere].flatMap(({ visibility, ...place }) =>
      listModelRows({
        ...options,
        ...place,
        isShown: (provider: string, forAgent: AgentKind, model: CatalogModel) =>
          isModelShown(visibility, provider, forAgent, model),
      }),
    )
  }, [snapshot, overrides, agents, status, query, elsewhere, agent, providerId, modelId, deviceId])
}
