/*
 * Names every agent kind; the type rejects one left out.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'

export const AGENT_NAMES: Readonly<Record<AgentKind, string>> = {
  'claude-code': 'Claude Code',
  codex: 'Codex',
  pi: 'pi',
}
