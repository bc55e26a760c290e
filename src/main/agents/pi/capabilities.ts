import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { offeredModes } from '../shared/offeredModes'

const supported = { supported: true } as const

/** pi asks nothing by itself: the modes say when our extension leaves a tool to the user. */
export const piCapabilities = (
  hasReviewer: boolean,
  availableModels: AgentCapabilities['availableModels'],
): AgentCapabilities => ({
  permissionModes: offeredModes(hasReviewer),
  availableModels,
  setPermissionModeMidSession: supported,
  planMode: supported,
  manualCompact: supported,
  sessionHtmlExport: supported,
  writableDirs: supported,
  sameTurnSteer: supported,
})
