/*
 * Tells in the user's language why a session can't run on a chosen host. The agent is checked
 * first, then the routing that the provider has for this agent, so an unsuitable agent hides a
 * problem with the model.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { AGENTS_ON_HOSTS, servesHosts } from '@marnu/maker-shared/remoteHosts/agents'
import { AGENT_NAMES } from '../../common/agentNames'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'

interface Chosen {
  readonly agent: AgentKind
  readonly providerId: string | null
}

/** Why the chosen agent or its model can't work on the host. */
export function useHostProblem(hostId: string | undefined, chosen: Chosen | undefined): string | undefined {
  const t = useText()
  const { snapshot } = useProviderCatalog()
  if (!hostId || !chosen) return undefined
  const { agent, providerId } = chosen
  if (!AGENTS_ON_HOSTS.includes(agent)) return t('sshHosts.otherAgent', { agent: AGENT_NAMES[agent], host: hostId })
  const provider = snapshot?.providers.find(({ id }) => id === providerId)
  // While the catalog isn't loaded, or when it lacks this provider, no problem is reported.
  return provider && !servesHosts(provider.routing[agent])
    ? t('sshHosts.otherModel', { provider: provider.name, host: hostId })
    : undefined
}
