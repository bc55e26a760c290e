import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import semver from 'semver'
import type { ModelDetails } from './ollamaClient'

/** Since when the server speaks the agent's protocol. */
const SINCE = { 'claude-code': '0.14.0', codex: '0.13.3' } as const

/** Which agents can work with a model on a server of this version. */
export function resolveManagedOllamaAgents(details: ModelDetails, version: string | undefined): readonly AgentKind[] {
  const { capabilities = [], requires } = details
  // Models that only compare texts answer nobody.
  if (capabilities.length && !capabilities.includes('completion')) return []
  const running = semver.coerce(version)
  const isSince = (wanted: string) => {
    const least = semver.coerce(wanted)
    return !running || !least || semver.gte(running, least)
  }
  if ((requires && !isSince(requires)) || !capabilities.includes('tools')) return ['pi']
  return ['pi', ...(['claude-code', 'codex'] as const).filter((agent) => isSince(SINCE[agent]))]
}
