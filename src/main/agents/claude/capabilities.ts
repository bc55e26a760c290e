import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'

const supported = { supported: true } as const

/** "auto" asks the reviewer before the user, so without one there is no such mode; "bypassPermissions" asks nobody. */
export function claudeCodeCapabilities(
  hasReviewer: boolean,
  availableModels: AgentCapabilities['availableModels'],
): AgentCapabilities {
  return {
    permissionModes: [
      { id: 'ask' },
      { id: 'acceptEdits' },
      ...(hasReviewer ? [{ id: 'auto' }] : []),
      { id: 'bypassPermissions' },
    ],
    availableModels,
    setPermissionModeMidSession: supported,
    planMode: supported,
    rewind: supported,
    manualCompact: supported,
    writableDirs: supported,
  }
}
