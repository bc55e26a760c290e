import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'

/** The agent that most of the sessions have. */
export function usualAgent(rows: readonly { readonly agentKind: StoredAgentKind }[]): StoredAgentKind | undefined {
  const counts = new Map<StoredAgentKind, number>()
  for (const { agentKind } of rows) counts.set(agentKind, (counts.get(agentKind) ?? 0) + 1)
  return [...counts].sort(([, a], [, b]) => b - a)[0]?.[0]
}
