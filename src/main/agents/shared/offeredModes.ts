import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'

/** "auto" asks the reviewer before the user, so without one there is no such mode. */
export const offeredModes = (hasReviewer: boolean): AgentCapabilities['permissionModes'] =>
  PERMISSION_MODES.filter((mode) => mode !== 'auto' || hasReviewer).map((id) => ({ id }))
