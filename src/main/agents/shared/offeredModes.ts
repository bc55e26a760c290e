import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { PERMISSION_MODES, rulesOfMode } from '@marnu/maker-shared/permissionModes'

/** Without a reviewer there is no mode in which he decides. */
export const offeredModes = (hasReviewer: boolean): AgentCapabilities['permissionModes'] =>
  PERMISSION_MODES.filter((mode) => hasReviewer || rulesOfMode(mode).decides !== 'reviewer').map((id) => ({ id }))
