/*
 * Builds the list of what Claude Code can do for the user; only the permission modes, which depend
 * on a reviewer, and the models vary.
 */
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { offeredModes } from '../shared/offeredModes'

const supported = { supported: true } as const

export function claudeCodeCapabilities(
  hasReviewer: boolean,
  availableModels: AgentCapabilities['availableModels'],
): AgentCapabilities {
  return {
    permissionModes: offeredModes(hasReviewer),
    availableModels,
    setPermissionModeMidSession: supported,
    planMode: supported,
    rewind: supported,
    manualCompact: supported,
    writableDirs: supported,
  }
}
