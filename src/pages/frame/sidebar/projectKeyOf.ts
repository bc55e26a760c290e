import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import {
  deviceProjectKey,
  hostProjectKey,
  normalizeProjectKey,
  projectKeyComparisonKey,
} from '@marnu/maker-shared/projectKeys'
import type { ArrangementState } from './arrangement'

type Known = Pick<ArrangementState, 'linkedProjects' | 'aliases' | 'pinnedOrder' | 'manualProjectOrder'>

/**
 * Under which key the project of this folder stands in the sidebar. When links lead to it, it has several: the one by which
 * the user has arranged it counts, else a link, as he knows no other way there. `deviceId`: where the folder lies, if not
 * here; `hostId`: the same for an SSH host.
 */
export function projectKeyOf(folder: string, known: Known, deviceId?: string, hostId?: string): string | null {
  // Two computers can call different hosts the same.
  if (hostId) return hostProjectKey(deviceId ? `${deviceId} ${hostId}` : hostId, folder)
  if (deviceId) return deviceProjectKey(deviceId, projectFolderOf(folder))
  const key = normalizeProjectKey(projectFolderOf(folder))
  const identity = key && projectKeyComparisonKey(key)
  const keys = known.linkedProjects.find((all) => all.some((one) => projectKeyComparisonKey(one) === identity))
  if (!keys) return key
  const { aliases, pinnedOrder, manualProjectOrder } = known
  const arranged = new Set([...pinnedOrder, ...manualProjectOrder].map(projectKeyComparisonKey))
  const isArranged = (one: string) => [arranged, aliases].some((all) => all.has(projectKeyComparisonKey(one)))
  return keys.find(isArranged) ?? keys[0] ?? key
}
