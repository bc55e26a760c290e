import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'

const supported = { supported: true } as const

/** "auto" asks the reviewer before the user; "bypassPermissions" asks nobody. */
export const CLAUDE_CODE_CAPABILITIES: AgentCapabilities = {
  permissionModes: [{ id: 'ask' }, { id: 'acceptEdits' }, { id: 'auto' }, { id: 'bypassPermissions' }],
  availableModels: [],
  setPermissionModeMidSession: supported,
  planMode: supported,
  rewind: supported,
  manualCompact: supported,
  writableDirs: supported,
}
