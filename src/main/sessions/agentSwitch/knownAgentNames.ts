import type { AgentKind } from '@marnu/maker-shared/agentKinds'

/** As agents and users are told them. */
export const AGENT_NAMES: Readonly<Record<AgentKind, string>> = {
  'claude-code': 'Claude Code',
  codex: 'Codex',
  pi: 'pi',
}
