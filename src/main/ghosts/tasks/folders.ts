import path from 'node:path'
import { isFolder, isNetworkPath, isWithin, realPath } from '@marnu/host-files/places'
import { PluginTaskError } from './taskError'

/**
 * Where a session of a plug-in may work: in the folder of the session that has called it, or below that, or in one that
 * the user has picked for it. A link that leads out of there is refused.
 */
export async function resolveTaskFolder(
  requested: string,
  lead: string | undefined,
  isPicked: (folder: string) => boolean,
): Promise<string> {
  const isPlace = path.isAbsolute(requested) && !isNetworkPath(requested)
  const folder = isPlace ? path.resolve(requested) : undefined
  const real = folder && (await isFolder(folder)) ? realPath(folder) : undefined
  const isOfLead = real !== undefined && lead !== undefined && isWithin(realPath(lead), real)
  if (real === undefined || !(isOfLead || isPicked(real))) {
    throw new PluginTaskError('PERMISSION_DENIED', 'Worker directory is outside the plugin task scope')
  }
  return real
}
