import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'

const supported = { supported: true } as const

/** pi asks nothing by itself: the modes say when our extension leaves a tool to the user. */
export const piCapabilities = (
  hasReviewer: boolean,
  availableModels: AgentCapabilities['availableModels'],
): AgentCapabilities => ({
  permissionModes: [
    { id: 'ask' },
    { id: 'acceptEdits' },
    ...(hasReviewer ? [{ id: 'auto' }] : []),
    { id: 'bypassPermissions' },
  ],
  availableModels,
  setPermissionModeMidSession: supported,
  planMode: supported,
  manualCompact: supported,
  sessionHtmlExport: supported,
  writableDirs: supported,
  sameTurnSteer: supported,
})
