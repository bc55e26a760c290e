import type { AgentKind } from '@marnu/maker-shared/agentKinds'

/**
 * The folders below the user data that hold the programs of agents; new ones are installed in the first. By these the host
 * also knows left-over processes for its own.
 */
export const AGENT_FOLDERS: Readonly<Record<AgentKind, readonly [string, ...string[]]>> = {
  'claude-code': ['claude-code', 'agent-runtime/claude-code'],
  codex: ['codex', 'codex-package', 'agent-runtime/codex'],
  pi: ['agent-runtime/pi'],
}
