import { isSensitiveCredentialPath } from '../credentials/paths'
import type { Scene } from '../types'
import { isInside, locate, realPlaceWithin, writableRoots } from './places'
import { isProtectedSystemPath, isSafeDevice, runsLater } from './protectedPlaces'

const isProtected = (place: string, scene: Scene) => {
  if (runsLater(place) || isSensitiveCredentialPath(place)) return true
  // A workspace may lie in such a folder, as those of containers do.
  return isProtectedSystemPath(place) && !writableRoots(scene).some((root) => isInside(root, place, scene))
}

/** Whether the user has to agree before something is written to this path. */
export function writeTargetNeedsConsent(target: string, scene: Scene): boolean {
  if (isSafeDevice(target)) return false
  if (runsLater(target) || isSensitiveCredentialPath(target)) return true
  // A drive is named the same wherever this runs.
  if (/^[a-z]:/i.test(target) && isProtectedSystemPath(target)) return true
  const resolution = scene.options.destructivePathResolution
  const place = /[{}]/.test(target) ? undefined : locate(target, scene)
  if (place === undefined) return resolution !== undefined || scene.cwd === undefined
  if (isProtected(place, scene)) return true
  const root = writableRoots(scene).find((one) => isInside(one, place, scene))
  if (root === undefined || resolution === undefined) return false
  if (resolution === 'unavailable') return true
  const real = realPlaceWithin(target, root, scene)
  return real === undefined || runsLater(real) || isSensitiveCredentialPath(real)
}
