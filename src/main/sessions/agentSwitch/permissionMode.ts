import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'

/** The agent's mode that comes nearest to the one in force and allows no more than it. */
export function fitPermissionMode(
  mode: string,
  { permissionModes }: Pick<AgentCapabilities, 'permissionModes'>,
): string {
  if (permissionModes.some(({ id }) => id === mode)) return mode
  const offered = PERMISSION_MODES.filter((known) => permissionModes.some(({ id }) => id === known))
  const allowed = PERMISSION_MODES.findIndex((known) => known === mode)
  return offered.findLast((known) => PERMISSION_MODES.indexOf(known) <= allowed) ?? offered[0] ?? mode
}
