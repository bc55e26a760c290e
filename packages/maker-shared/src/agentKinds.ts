// The kinds of agent that can run a session. All code speaks of AgentKind; only the session and message tables, and the
// records read straight from them, hold the older short form.

export const AGENT_KINDS = ['claude-code', 'codex', 'pi'] as const
export type AgentKind = (typeof AGENT_KINDS)[number]

export const STORED_AGENT_KINDS = ['cc', 'codex', 'pi'] as const
export type StoredAgentKind = (typeof STORED_AGENT_KINDS)[number]

export function toStoredAgentKind(kind: AgentKind): StoredAgentKind {
  return kind === 'claude-code' ? 'cc' : kind
}

export function fromStoredAgentKind(stored: StoredAgentKind): AgentKind {
  return stored === 'cc' ? 'claude-code' : stored
}

export function isAgentKind(value: unknown): value is AgentKind {
  return AGENT_KINDS.some((kind) => kind === value)
}

export function isStoredAgentKind(value: unknown): value is StoredAgentKind {
  return STORED_AGENT_KINDS.some((kind) => kind === value)
}

/** Reads either spelling: older rows and peers send both. Null for anything else. */
export function parseAgentKind(value: unknown): AgentKind | null {
  if (isAgentKind(value)) return value
  return isStoredAgentKind(value) ? fromStoredAgentKind(value) : null
}
