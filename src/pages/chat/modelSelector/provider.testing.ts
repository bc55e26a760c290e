/*
 * Builds a connected built-in provider from a few ids, with plain values for the rest.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'

export const agents: AgentKind[] = ['claude-code', 'codex', 'pi']

export function provider(id: string, models: Partial<Record<AgentKind, readonly string[]>>, marked = ''): ProviderView {
  // A marked model is the default for each agent that lists it: { codex: ['m'], pi: ['m'] } marked
  // 'm' gives ['codex'] and ['pi'].
  const entries = Object.entries(models).map(([agent, ids]) => [
    agent,
    ids.map((model) => ({ id: model, name: model, efforts: [], newSessionDefault: model === marked ? [agent] : [] })),
  ])
  return {
    id,
    name: id,
    source: 'builtin',
    agents: Object.keys(models) as AgentKind[],
    connected: true,
    suspended: false,
    auth: { method: 'apiKey' },
    models: Object.fromEntries(entries),
    routing: {},
  }
}
