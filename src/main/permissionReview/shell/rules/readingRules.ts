import fs from 'node:fs'
import path from 'node:path'
import { credentialRiskOf, isSensitiveCredentialPath } from '../credentials/credentialPaths'
import type { ShellWord } from '../reading/types'
import { askAbout, type Scene, type ShellVerdict } from '../types'
import {
  asWritten,
  isInside,
  locate,
  nameFromWorkspace,
  realPlaceWithin,
  resolveDestructiveTargetPath,
} from './commandPlaces'

/** Outside of the workspace, what everybody may read. */
const PUBLIC_PLACES =
  /^\/(?:usr|tmp|private\/tmp|opt\/homebrew)\/|^\/(?:etc\/(?:os-release|hosts|issue)|proc\/(?:cpuinfo|meminfo|version|loadavg))$/

/** What it means that a command shows the content of this file. */
export function judgeFileRead(file: ShellWord, outer: Scene): ShellVerdict {
  const scene = asWritten(file, outer)
  if (file.text === '-') return 'auto-approve'
  const place = locate(file.text, scene)
  const risk = credentialRiskOf(place === undefined ? file : { ...file, text: nameFromWorkspace(place, scene) })
  if (risk === 'names') return 'ask'
  if (risk === 'may' || place === undefined) return 'review'
  const root = scene.roots.find((one) => isInside(one, place, scene))
  const isPattern = file.isPattern && /[*?[{]/.test(file.text)
  const followsLinks = scene.options.destructivePathResolution === 'host'
  if (root === undefined) {
    const real = followsLinks ? resolveDestructiveTargetPath(file.text, scene) : place
    if (real && isSensitivePlace(real, scene)) return 'ask'
    return real && !isPattern && PUBLIC_PLACES.test(real) ? 'auto-approve' : 'review'
  }
  if (!followsLinks) return 'auto-approve'
  if (isPattern) return judgeMatches(file.text, place, root, scene)
  const real = realPlaceWithin(file.text, root, scene)
  if (real === undefined) return askAbout(scene, 'elsewhere')
  return isSensitivePlace(real, scene) ? 'ask' : 'auto-approve'
}

/** Whether keys, passwords or tokens lie in this place, by its name. */
export const isSensitivePlace = (place: string, scene: Scene): boolean =>
  isSensitiveCredentialPath(nameFromWorkspace(place, scene))

/** A pattern may find links: it is as harmless as its folder is free of them. */
function judgeMatches(pattern: string, place: string, root: string, scene: Scene): ShellVerdict {
  const folder = path.dirname(place)
  const isPlain = !/[*?[{]/.test(folder) && realPlaceWithin(path.dirname(pattern), root, scene) !== undefined
  return isPlain && !hasLinks(folder) ? 'auto-approve' : 'review'
}

function hasLinks(folder: string): boolean {
  try {
    return fs.readdirSync(folder, { withFileTypes: true }).some((entry) => entry.isSymbolicLink())
  } catch {
    return false // Then there is nothing to be found.
  }
}
